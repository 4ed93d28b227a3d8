import type { PublicSession } from '../../shared/accounts/session.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { groupAccounts } from '../api/group-accounts.ts'
import { createLiveSource } from '../api/live-source.ts'
import type { LiveSource, Peer } from '../api/source.ts'
import { preload } from '../ui/LazyComponent.tsx'
import { distinctName, joinNames } from './connection-labels.ts'
import { type ConnectionState, connectionList, showsAllInboxes } from './connection-state.ts'

const sources = new WeakMap<PublicSession, Map<string, LiveSource>>()

let unified: { parts: LiveSource[]; expiredCount: number; source: LiveSource } | undefined
let createUnifiedSource: typeof import('../api/unified-source.ts').createUnifiedSource | undefined

const importUnifiedSource = () => import('../api/unified-source.ts')
preload(importUnifiedSource)

/**
 * Loads the code for the combined inboxes, which most users don't need. Until it is loaded, a single mailbox is shown.
 */
export async function loadAllInboxes(): Promise<void> {
  ;({ createUnifiedSource } = await importUnifiedSource())
}

/**
 * Returns the source of the mail to show: the selected account or all inboxes combined. The other accounts are
 * available as its `peers`.
 */
export function currentSource(state: ConnectionState): LiveSource | undefined {
  const { active, accountId } = state
  if (!active) return undefined
  const source = sourceOf(active, accountId)
  const sessions = connectionList(state)
  const peers = sessions.flatMap((session) => peersOf(session, sessions))
  source.peers = peers.length > 1 ? peers : undefined
  if (!showsAllInboxes(state) || !createUnifiedSource) return source
  const owner = findOwner(sessions, active, accountId)
  const uniquePeers = sessions.flatMap((session) =>
    peersOf(session, sessions).filter(
      ({ source: { accountId } }) =>
        !findOwner(sessions, session, accountId) && !isListedByAnother(sessions, session, accountId),
    ),
  )
  const mainSource = owner ? sourceOf(owner, accountId) : sourceOf(active, active.primaryAccountId)
  return unifiedSource(mainSource, uniquePeers, state.expiredCount)
}

/**
 * Returns the session of a shared mailbox's owner, if they are signed in as well. The combined inboxes then list the
 * mailbox only once, as the owner's.
 */
function findOwner(sessions: PublicSession[], guest: PublicSession, accountId: string): PublicSession | undefined {
  if (guest.primaryAccountId === accountId) return undefined
  return sessions.find(
    ({ serverId, primaryAccountId }) => serverId === guest.serverId && primaryAccountId === accountId,
  )
}

/** Whether the mailbox of a group is listed for another member who is signed in as well. */
function isListedByAnother(sessions: PublicSession[], member: PublicSession, accountId: string): boolean {
  // Members see the same folders, while people to whom a mailbox is shared may see different ones.
  const isMember = (session: PublicSession) => groupAccounts(session).includes(accountId)
  const others = sessions.filter(({ serverId, username }) => serverId === member.serverId && username < member.username)
  return isMember(member) && others.some(isMember)
}

/** The React key of the workspace. Each mailbox has its own, so that no state carries over to another one. */
export function workspaceKey(state: ConnectionState, source: LiveSource): string {
  if (!source.unified) return source.draftScope
  // Excludes shared accounts, because they can change while the user is writing, as can the order.
  const signIns = connectionList(state).map(connectionKey).sort()
  return JSON.stringify([source.unified.defaultSource.draftScope, signIns])
}

/**
 * Returns a new source if a sign-in has ended, for example in another tab. Otherwise, mail of that mailbox would stay
 * visible.
 */
function unifiedSource(mainSource: LiveSource, peers: Peer[], expiredCount: number): LiveSource {
  const parts = [mainSource, ...peers.map(({ source }) => source)]
  const isSame =
    unified?.expiredCount === expiredCount &&
    unified.parts.length === parts.length &&
    parts.every((part, index) => part === unified?.parts[index])
  if (!unified || !isSame) unified = { parts, expiredCount, source: createUnifiedSource!(peers, mainSource.draftScope) }
  return unified.source
}

function peersOf(session: PublicSession, sessions: PublicSession[]): Peer[] {
  const { accounts, username } = session
  return accounts.map(({ id, name }) => {
    const source = sourceOf(session, id)
    source.accountName = distinctName(name, session, sessions)
    return { key: source.draftScope, name: joinNames(source.accountName, username), username, source }
  })
}

/** Returns the same object for the same session, because a new one would reload all mail. */
function sourceOf(session: PublicSession, accountId: string): LiveSource {
  const accountSources = sources.get(session) ?? new Map<string, LiveSource>()
  sources.set(session, accountSources)
  const source = accountSources.get(accountId) ?? createLiveSource(session, accountId)
  accountSources.set(accountId, source)
  const { primaryAccountId, draftsAvailable } = session
  if (draftsAvailable && accountId !== primaryAccountId) source.ownAccount = sourceOf(session, primaryAccountId)
  return source
}
