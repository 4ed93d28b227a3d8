import type { PublicSession, SignInRequest } from '../../shared/accounts/session.ts'
import type { ApiResponses, ApiRequests } from '../../shared/api.ts'
import { ApiError, apiPostJson, connectionApi } from '../api/request.ts'
import { pageClock, pause } from '../lib/clock.ts'
import { readConnections } from './connection-requests.ts'

/** A new sign-in with a password. */
export type Credentials = Omit<SignInRequest, 'addConnection'>

const OAUTH_START_TIMEOUT = 60_000
const BROWSER_LIFE = 600_000
const BROWSER_INTERVAL = 800

/** Asks for a new sign-in, beside a known one if there is any. */
export async function postSignIn<Route extends 'login' | 'oauth/start'>(
  route: Route,
  choice: ApiRequests[Route],
  known?: PublicSession,
): Promise<ApiResponses[Route]> {
  const timeoutMs = route === 'oauth/start' ? OAUTH_START_TIMEOUT : undefined
  // Without one to add it to, the new sign-in would end those of other tabs.
  const [beside] = known ? [known] : await readConnections().catch(() => [])
  if (!beside) return apiPostJson<Route>(route, choice, undefined, undefined, timeoutMs)
  const { connectionId, connectionVersion, csrf } = beside
  const body = { ...choice, addConnection: true }
  return connectionApi(connectionId, connectionVersion).post<Route>(route, body, csrf, undefined, timeoutMs)
}

/** The sign-in that the system's browser comes back with. */
export async function browserSession(ticket: string, signal: AbortSignal): Promise<PublicSession> {
  const deadline = Date.now() + BROWSER_LIFE
  while (Date.now() < deadline) {
    const answer = await apiPostJson('oauth/finish', { ticket }, undefined, signal)
    if ('session' in answer) return answer.session
    if (!answer.pending) throw new Error('Browser sign-in could not finish.')
    await pause(pageClock, BROWSER_INTERVAL, signal)
  }
  throw new Error('Browser sign-in timed out. Try again.')
}

const BRIDGE_REFUSALS: Record<string, string> = {
  PROVIDER_UNREACHABLE:
    'Tavro could not connect to the bridge on this computer. Check that Proton Bridge is running, that the ports and security match what Bridge shows, and that the certificate is the one Bridge exported.',
  AUTH_REQUIRED:
    'The bridge did not accept that sign-in. Use the username and the Bridge password that Proton Bridge shows for this account, not your Proton password.',
}

/** The same failure in the words of the bridge. */
export function bridgeFailure(error: unknown): unknown {
  const message = error instanceof ApiError && BRIDGE_REFUSALS[error.code]
  return message ? new Error(message) : error
}
