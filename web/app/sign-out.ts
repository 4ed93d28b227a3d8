/*
 * Ends sessions in two different orders. Signing out of the shown mailbox asks the server first,
 * and clears local data only once that has succeeded. Signing out of all mailboxes clears the page
 * first and leaves the server part to a list of pending sign-outs in the connection state, which
 * is also stored. That list is worked off at once and then at intervals until it is empty, and a
 * new sign-in is refused while entries remain.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { clearPrefetched } from '../api/prefetch.ts'
import { forgetInTabDrafts } from '../compose/in-tab-drafts.ts'
import { isSecurePage } from '../lib/page-url.ts'
import { finishPendingWork } from '../lib/unsaved-work.ts'
import { forgetQuickReplyDrafts } from '../mail/quick-replies.ts'
import { forgetNavigationMemory } from '../ui/navigation-memory.ts'
import { logOut, readConnections } from './connection-requests.ts'
import { allSessions, replacesSession, withoutAllSessions, withoutSession } from './connection-state.ts'
import type { Connections } from './connections.ts'
import { idleChoiceLabel, readIdleMinutes } from './idle-sign-out.ts'
import { readKnownMailboxes, storeKnownMailboxes } from './known-mailboxes.ts'
import {
  isSameConnection,
  otherPendingSignOuts,
  type PendingSignOut,
  removePendingSignOut,
  storePendingSignOuts,
} from './pending-sign-outs.ts'
import { sameMailboxIdentity } from './startup-mailbox.ts'

const RETRY_MS = 15_000

export const SIGNED_OUT = 'Signed out of every mailbox on this device.'
export const SIGN_OUT_FAILED = 'Sign-out could not reach the server. Try again.'

/** Signs out of the mailbox that is shown. */
export async function signOut(connections: Connections): Promise<void> {
  const session = connections.state.active
  if (!session) return
  await connections.runExclusively(SIGN_OUT_FAILED, async () => {
    await logOut(session).catch(() => {
      throw new Error(SIGN_OUT_FAILED)
    })
    forgetNavigationMemory(session.serverId, session.username)
    storeKnownMailboxes(readKnownMailboxes().filter((known) => !replacesSession(known, session)))
    clearPrefetched()
    discardUnsentText(session)
    const { startupMailbox } = connections.state
    if (startupMailbox && sameMailboxIdentity(startupMailbox, session)) connections.chooseStartupMailbox(null)
    const newState = withoutSession(connections.state, session)
    connections.set({ ...newState, dialogOpen: newState.sessions.length > 0 || isSecurePage() })
  })
}

/** Signs out of all mailboxes on this device, either manually or after the configured time without activity. */
export async function signOutAll(connections: Connections, isManual = false): Promise<void> {
  const sessions = allSessions(connections.state)
  if (!sessions.length) return
  if (isManual && !(await finishPendingWork())) return
  clearPrefetched()
  storeKnownMailboxes([])
  const minutes = isManual ? 0 : readIdleMinutes()
  for (const { serverId, username } of sessions) {
    forgetNavigationMemory(serverId, username)
    // After an automatic sign-out, unsaved text is kept for the next sign-in.
    if (isManual) discardUnsentText({ serverId, username })
  }
  connections.set({
    ...withoutAllSessions(connections.state),
    idleNotice: minutes ? idleNoticeText(minutes) : SIGNED_OUT,
  })
  storePendingSignOuts(connections.state.pendingSignOuts)
  // Passing the sessions taken before the state was cleared spares a request for the list and
  // limits this run to the sign-outs of this state.
  await finishSignOuts(connections, sessions)
}

/** Retries the sign-outs that the server hasn't confirmed. Returns true if none is left. */
export async function finishSignOuts(connections: Connections, sessions?: PublicSession[]): Promise<boolean> {
  const ownSignOuts = connections.state.pendingSignOuts
  const pendingSignOuts = sessions ? ownSignOuts : [...ownSignOuts, ...otherPendingSignOuts(ownSignOuts)]
  if (!pendingSignOuts.length) return true
  clearTimeout(connections.signOutRetry)
  connections.set({ connectionError: '', pendingSignOuts })
  // Null means the list could not be read, and nothing is removed then. An empty list would
  // instead count each pending sign-out as done.
  const currentSessions = sessions ?? (await readConnections().catch(() => null))
  if (currentSessions)
    await Promise.all(pendingSignOuts.map((pending) => finishSignOut(connections, pending, currentSessions)))
  // Counted in the state, where finishSignOut removes entries. With two pending and one failed
  // logOut, one is left, so the result is false and a retry follows in 15 seconds.
  const isDone = connections.state.pendingSignOuts.length === 0
  connections.set({ connectionError: isDone ? '' : SIGN_OUT_FAILED })
  // The retry passes no sessions, so it reads the list again. When all is done, a listed session
  // that wasn't pending is still signed in, and openFirstLater is called if defined.
  if (!isDone) connections.signOutRetry = setTimeout(() => finishSignOuts(connections), RETRY_MS)
  else if (currentSessions?.some((session) => !pendingSignOuts.some((one) => isSameConnection(one, session))))
    await connections.openFirstLater?.()
  return isDone
}

/**
 * A failed logOut only leaves its entry pending, so the other sign-outs in the same Promise.all
 * carry on.
 */
async function finishSignOut(
  connections: Connections,
  pending: PendingSignOut,
  currentSessions: PublicSession[],
): Promise<void> {
  const session = currentSessions.find((one) => isSameConnection(pending, one))
  try {
    if (session) await logOut(session)
  } catch {
    return
  }
  // Filters the current state rather than a copy from before the request, because parallel calls
  // would otherwise bring back entries that others have removed.
  connections.set({
    pendingSignOuts: connections.state.pendingSignOuts.filter((one) => !isSameConnection(pending, one)),
  })
  removePendingSignOut(pending)
}

function idleNoticeText(minutes: number): string {
  return `You were signed out ${idleChoiceLabel(minutes).toLowerCase()} without activity. Sign in again to continue.`
}

/** Discards unsent text, so that the next user of this browser can't see it. */
function discardUnsentText(mailbox: Pick<PublicSession, 'serverId' | 'username'>): void {
  forgetInTabDrafts(mailbox.serverId, mailbox.username)
  forgetQuickReplyDrafts(connectionKey(mailbox))
}
