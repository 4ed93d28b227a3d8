import type { PublicSession, SignInRequest } from '../../shared/accounts/session.ts'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import { ApiError, apiPostJson, connectionApi } from '../api/request.ts'
import { pageClock, pause } from '../lib/clock.ts'
import { readConnections } from './connection-requests.ts'

/** The data for signing in with a password. */
export type Credentials = Omit<SignInRequest, 'addConnection'>

const OAUTH_START_TIMEOUT_MS = 60_000
const BROWSER_SIGN_IN_TIMEOUT_MS = 600_000
const BROWSER_POLL_INTERVAL_MS = 800

/** Sends a sign-in request. If there is an existing session, the new one is added to it. */
export async function postSignIn<Route extends 'login' | 'oauth/start'>(
  route: Route,
  request: ApiRequests[Route],
  knownSession?: PublicSession,
): Promise<ApiResponses[Route]> {
  const timeoutMs = route === 'oauth/start' ? OAUTH_START_TIMEOUT_MS : undefined
  // Otherwise, the new sign-in would replace the sessions of other tabs.
  const [existing] = knownSession ? [knownSession] : await readConnections().catch(() => [])
  if (!existing) return apiPostJson<Route>(route, request, undefined, undefined, timeoutMs)
  const { connectionId, connectionVersion, csrf } = existing
  const body = { ...request, addConnection: true }
  return connectionApi(connectionId, connectionVersion).post<Route>(route, body, csrf, undefined, timeoutMs)
}

/** Polls for the result of a sign-in in the system's browser. */
export async function waitForBrowserSignIn(ticket: string, signal: AbortSignal): Promise<PublicSession> {
  const deadline = Date.now() + BROWSER_SIGN_IN_TIMEOUT_MS
  while (Date.now() < deadline) {
    const response = await apiPostJson('oauth/finish', { ticket }, undefined, signal)
    if ('session' in response) return response.session
    if (!response.pending) throw new Error('Browser sign-in could not finish.')
    await pause(pageClock, BROWSER_POLL_INTERVAL_MS, signal)
  }
  throw new Error('Browser sign-in timed out. Try again.')
}

const BRIDGE_ERRORS: Record<string, string> = {
  PROVIDER_UNREACHABLE:
    'Tavro could not connect to the bridge on this computer. Check that Proton Bridge is running, that the ports and security match what Bridge shows, and that the certificate is the one Bridge exported.',
  AUTH_REQUIRED:
    'The bridge did not accept that sign-in. Use the username and the Bridge password that Proton Bridge shows for this account, not your Proton password.',
}

/** Replaces the message of errors that need different advice when using a mail bridge. */
export function toBridgeError(error: unknown): unknown {
  const message = error instanceof ApiError && BRIDGE_ERRORS[error.code]
  return message ? new Error(message) : error
}
