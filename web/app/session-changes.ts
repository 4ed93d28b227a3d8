import { type HealthNotice, isForSession } from '../api/connection-health.ts'
import { hasInTabDraft } from '../compose/in-tab-drafts.ts'
import { isMailboxBusy } from '../lib/unsaved-work.ts'
import { forgetNavigationMemory } from '../ui/navigation-memory.ts'
import { readConnections } from './connection-requests.ts'
import {
  allSessions,
  findSessionToJoin,
  isExpired,
  showsAllInboxes,
  withHealthNotice,
  withListedSessions,
} from './connection-state.ts'
import type { Connections } from './connections.ts'
import { idlePhase, readIdleMinutes, readLastActivity } from './idle-sign-out.ts'
import { signOutAll } from './sign-out.ts'

/** Notices when a session ends or can't reach its mail server, and when the user signs in from another tab. */
export function followSessions(connections: Connections): void {
  const signal = connections.lifetime
  const onHealthNotice = (event: Event) =>
    handleHealthNotice(connections, (event as CustomEvent<HealthNotice | null>).detail)
  window.addEventListener('tavro-connection-health', onHealthNotice, { signal })
  window.addEventListener('tavro-session-expired', onHealthNotice, { signal })
  window.addEventListener('focus', () => joinSession(connections), { signal })
  document.addEventListener('visibilitychange', () => document.hidden || joinSession(connections), { signal })
}

function handleHealthNotice(connections: Connections, notice: HealthNotice | null): void {
  if (!notice) return
  // Another tab has already signed out because of inactivity.
  const isIdle = idlePhase(Date.now(), readLastActivity(), readIdleMinutes()).name === 'expired'
  if (!notice.status && isIdle && connections.state.sessions.length) return void signOutAll(connections)
  const expiredSessions = notice.status
    ? []
    : allSessions(connections.state).filter((session) => isForSession(notice, session))
  for (const { serverId, username } of expiredSessions) forgetNavigationMemory(serverId, username)
  const state = withHealthNotice(connections.state, notice, isMailboxBusy(), hasInTabDraft)
  const hasChanged = state !== connections.state
  connections.set(state)
  // Not immediately: the composer is hidden while it is sending, and would reopen above the form to show the error.
  if (notice.isWrite && isMailboxBusy()) setTimeout(() => askToSignInAgain(connections, notice))
  if (hasChanged && !notice.status) joinSession(connections)
}

/** The user may be writing in another mailbox than the active one, which stays open meanwhile. */
function askToSignInAgain(connections: Connections, notice: HealthNotice): void {
  const session = connections.state.active && allSessions(connections.state).find((one) => isForSession(notice, one))
  if (!session) return
  connections.add('connections', { ...session, isInterruption: true })
  connections.set({ connectionError: `Sign in again to save your changes in ${session.username}.` })
}

/** Joins a session that was signed in from another tab. Suspended work continues with it. */
async function joinSession(connections: Connections): Promise<void> {
  if (connections.state.active) return joinRenewedSessions(connections)
  const canJoin = () => {
    const { active, busy, starting, pendingSignOuts } = connections.state
    return !active && !busy && !starting && pendingSignOuts.length === 0
  }
  if (!canJoin()) return
  const items = await readConnections().catch(() => [])
  if (!canJoin()) return
  const session = findSessionToJoin(connections.state, items)
  if (!session) return
  connections.activateSession(session)
  connections.set({ ...withListedSessions(connections.state, items), dialogOpen: false })
}

/** Replaces expired sessions by those that were signed in from another tab, while all inboxes are shown. */
async function joinRenewedSessions(connections: Connections): Promise<void> {
  const { busy, starting } = connections.state
  const hasExpired = allSessions(connections.state).some((one) => isExpired(connections.state, one))
  if (busy || starting || !showsAllInboxes(connections.state) || !hasExpired) return
  await connections.refreshConnections().catch(() => {})
}
