import type { PublicSession } from '../../shared/accounts/session.ts'
import { createLiveSource } from '../api/live-source.ts'
import type { LiveSource, Peer } from '../api/source.ts'
import { type ConnectionState, connectionList, showsAllInboxes } from './connection-state.ts'
import { bothNames } from './connection-words.ts'

const sources = new WeakMap<PublicSession, Map<string, LiveSource>>()

let combined: { parts: LiveSource[]; source: LiveSource } | undefined
let createUnifiedSource: typeof import('../api/unified-source.ts').createUnifiedSource | undefined

/** What shows all mailboxes as one is fetched for those who want that; until it is there, one mailbox is shown. */
export async function loadAllInboxes(): Promise<void> {
  ;({ createUnifiedSource } = await import('../api/unified-source.ts'))
}

/** The mail to show: of one account, which knows all other signed-in ones, or of all together. */
export function shownSource(state: ConnectionState): LiveSource | undefined {
  const { active, accountId } = state
  if (!active) return undefined
  const source = sourceOf(active, accountId)
  const sessions = connectionList(state)
  const peers = sessions.flatMap(peersOf)
  source.peers = peers.length > 1 ? peers : undefined
  if (!showsAllInboxes(state) || !createUnifiedSource) return source
  const owner = ownerAmong(sessions, active, accountId)
  const eachOnce = sessions.flatMap((session) =>
    peersOf(session).filter(({ source }) => !ownerAmong(sessions, session, source.accountId)),
  )
  return combinedSource(owner ? sourceOf(owner, accountId) : source, eachOnce)
}

/** Of the mailbox whose unsaved work waits for a new sign-in. */
export function waitingSource({ active, waiting }: ConnectionState): LiveSource | undefined {
  return active || !waiting ? undefined : sourceOf(waiting.session, waiting.accountId)
}

/** Who owns a mailbox that is shared with this sign-in, when signed in too: together it is listed once, as the owner's. */
function ownerAmong(sessions: PublicSession[], guest: PublicSession, accountId: string): PublicSession | undefined {
  if (guest.primaryAccountId === accountId) return undefined
  return sessions.find(
    ({ serverId, primaryAccountId }) => serverId === guest.serverId && primaryAccountId === accountId,
  )
}

/** Nothing of one mailbox's view may reach another's: with another key the workspace begins anew. */
export function workspaceKey(state: ConnectionState, source: LiveSource): string {
  if (!source.unified) return source.draftScope
  const signIns = connectionList(state).map(({ connectionId, connectionVersion }) => [connectionId, connectionVersion])
  // What others share with these sign-ins comes and goes while somebody writes.
  return JSON.stringify([source.unified.defaultSource.draftScope, signIns])
}

function combinedSource(main: LiveSource, peers: Peer[]): LiveSource {
  const parts = [main, ...peers.map(({ source }) => source)]
  const same = combined?.parts.length === parts.length && parts.every((part, index) => part === combined?.parts[index])
  if (!combined || !same) combined = { parts, source: createUnifiedSource!(peers, main.draftScope) }
  return combined.source
}

function peersOf(session: PublicSession): Peer[] {
  const { accounts, username } = session
  return accounts.map(({ id, name }) => {
    const source = sourceOf(session, id)
    return { key: source.draftScope, name: bothNames(name, username), username, source }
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
