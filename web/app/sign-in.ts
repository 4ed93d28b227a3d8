import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { apiPostJson } from '../api/request.ts'
import { readInTab, writeInTab } from '../lib/browser-storage.ts'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { isMailboxBusy, needsConfirmation } from '../lib/unsaved-work.ts'
import { type ConnectionState, isExpired, withOpenedSession } from './connection-state.ts'
import type { Connections } from './connections.ts'
import { saveProviderSettings } from './providers/provider-settings.ts'
import { type Credentials, postSignIn, toBridgeError, waitForBrowserSignIn } from './sign-in-requests.ts'
import { finishSignOuts, SIGN_OUT_FAILED } from './sign-out.ts'
import { sameMailboxIdentity } from './startup-mailbox.ts'

export const SESSION_NOT_SAVED =
  'You are signed in, but the server could not save your session. You will have to sign in again after closing the browser, or after 8 hours.'

const SIGN_IN_TAB_KEY = 'tavro:sign-in-tab'

/** Signs in to another mailbox. The other ones stay signed in. */
export function signIn(connections: Connections, credentials: Credentials): Promise<void> {
  return connections.runExclusively('Sign-in failed.', async () => {
    const session = await post(connections, 'login', credentials).catch((error) => {
      throw credentials.provider?.network === 'loopback' ? toBridgeError(error) : error
    })
    saveProviderSettings(session.username, session.customProvider)
    handleSignedIn(connections, session)
    // The new mailbox is already open. If this fails, the list of the others is updated later.
    await connections.refreshConnections().catch(() => {})
  })
}

/** Opens the mail server's sign-in page, which redirects back with the connection in the URL. */
export function signInWithBrowser(
  connections: Connections,
  request: Pick<Credentials, 'serverId' | 'remember'>,
): Promise<void> {
  return connections.runExclusively('Sign-in failed.', async () => {
    const response = await post(connections, 'oauth/start', request)
    if ('external' in response) return completeBrowserSignIn(connections, response.ticket)
    if (!response.url) throw new Error('The server did not provide a sign-in page.')
    // If the sign-in has ended while the user was writing, leaving this page would discard the text. Phones may close a
    // tab in the background anyway.
    const hasUnsavedText = !connections.state.active && needsConfirmation()
    if (hasUnsavedText && !isTouchScreen() && openSignInTab(response.url, connections.state)) return
    location.assign(response.url)
  })
}

/** Returns null if the browser doesn't allow it. */
function openSignInTab(url: string, { suspended, form }: ConnectionState): Window | null {
  // The new tab gets a copy.
  writeInTab(SIGN_IN_TAB_KEY, connectionKey(suspended?.session ?? form))
  const tab = window.open(url)
  writeInTab(SIGN_IN_TAB_KEY, '')
  return tab
}

/**
 * Closes a tab that was only opened for signing in, so that the user returns to the previous one. Somebody else stays,
 * because the previous tab is waiting for its own user.
 */
export function closeSignInTab(session: PublicSession): void {
  const isSignInTab = readInTab(SIGN_IN_TAB_KEY) === connectionKey(session)
  writeInTab(SIGN_IN_TAB_KEY, '')
  if (isSignInTab) window.close()
}

/** Cancels the sign-in that was started in the system's browser. */
export function cancelBrowserSignIn(connections: Connections): void {
  connections.state.browserSignIn?.abort()
}

/** Waits for the sign-in in the system's browser, which the desktop app has opened. */
async function completeBrowserSignIn(connections: Connections, ticket: string | undefined): Promise<void> {
  if (!ticket) throw new Error('Browser sign-in could not start.')
  const controller = new AbortController()
  connections.set({ browserSignIn: controller })
  try {
    handleSignedIn(connections, await waitForBrowserSignIn(ticket, controller.signal))
  } catch (error) {
    apiPostJson('oauth/cancel', { ticket }).catch(() => {})
    throw controller.signal.aborted ? new Error('Browser sign-in cancelled.') : error
  } finally {
    connections.set({ browserSignIn: null })
  }
  await connections.refreshConnections().catch(() => {})
}

function handleSignedIn(connections: Connections, session: PublicSession): void {
  const { active, accountId, sessions, form } = connections.state
  const isRenewed = sessions.some((one) => isExpired(connections.state, one) && sameMailboxIdentity(one, session))
  // Another active mailbox would close what the user is writing.
  if (active && isRenewed && (form.isInterruption || isMailboxBusy()))
    connections.set({ ...withOpenedSession(connections.state, session), active, accountId })
  else connections.activateSession(session)
  const connectionError = session.notRemembered ? SESSION_NOT_SAVED : ''
  connections.set({ connectionError, dialogOpen: connectionError !== '' })
}

async function post<Route extends 'login' | 'oauth/start'>(
  connections: Connections,
  route: Route,
  request: ApiRequests[Route],
): Promise<ApiResponses[Route]> {
  if (!(await finishSignOuts(connections))) throw new Error(SIGN_OUT_FAILED)
  const { active, sessions } = connections.state
  const existing = [...(active ? [active] : []), ...sessions].find((session) => !isExpired(connections.state, session))
  return postSignIn(route, request, existing)
}
