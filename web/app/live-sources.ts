import type { PublicSession } from '../../shared/session.ts'
import { createLiveSource } from '../api/live-source.ts'
import type { LiveSource, Peer } from '../api/source.ts'
import { type ConnectionState, connectionList } from './connection-state.ts'

const sources = new WeakMap<PublicSession, Map<string, LiveSource>>()

/** The mail to show, which knows all other signed-in accounts. */
export function shownSource(state: ConnectionState): LiveSource | undefined {
  const { active, accountId } = state
  if (!active) return undefined
  const source = sourceOf(active, accountId)
  const peers = connectionList(state).flatMap(peersOf)
  source.peers = peers.length > 1 ? peers : undefined
  return source
}

function peersOf(session: PublicSession): Peer[] {
  return session.accounts.map(({ id, name }) => {
    const source = sourceOf(session, id)
    return { key: source.draftScope, name: `${name} · ${session.username}`, username: session.username, source }
  })
}

/** One object as long as the session stays the same: another one would load all mail again. */
function sourceOf(session: PublicSession, accountId: string): LiveSource {
  const known = sources.get(session) ?? new Map<string, LiveSource>()
  sources.set(session, known)
  const source = known.get(accountId) ?? createLiveSource(session, accountId)
  known.set(accountId, source)
  return source
}
