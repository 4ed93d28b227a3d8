import type { ServerEntry } from './config-types.ts'
import type { JmapDiscovery } from './jmap/discovery.ts'

/**
 * The server's record of one sign-in, which the local API calls a connection. The page holds only its id, in a cookie.
 */
export interface SignInSession {
  server: ServerEntry
  jmap: JmapDiscovery
  auth: SessionAuth
  csrf: string
  /** When the sign-in expires, in milliseconds. */
  expires: number
  remember: boolean
  /** When the browser last sent a request, accurate to a day. Missing in sign-ins that earlier versions have stored. */
  usedAt?: number
  /** The user wanted to stay signed in, but the sign-in could not be stored. */
  notRemembered?: true
  /** "default", or the 22-character selector of an added sign-in. */
  connectionId: string
  /** Missing in sign-ins that earlier versions have stored. Their cookie is still called `SECURE_COOKIE`. */
  hasHostCookie?: true
  /** Open reminder streams and feed refreshes. This member and those below are never stored. */
  calendarStreams?: Set<AbortController>
  /** Set when the session has ended. A document editor may still have something to save. */
  ended?: { at: number; reason: SessionEnd }
  /** The token refresh in progress, shared by all requests that wait for it. */
  refreshing?: Promise<void>
}

/** Why a session has ended: by the user, because the mail server no longer accepts it, or for another reason. */
export type SessionEnd = 'signed-out' | 'refused' | 'over'

/** The sign-in that a request is for. */
export interface SelectedSignIn {
  /** The session id from the cookie. */
  id: string
  /** "default", or the 22-character selector of an added sign-in. */
  selector: string
  session: SignInSession
}

export type SessionAuth = PasswordCredential | OAuthCredential

interface PasswordCredential {
  kind: 'password'
  /** The complete value of the `Authorization` header. */
  value: string
}

export interface OAuthCredential {
  kind: 'oauth'
  access: string
  refresh?: string
  /** When the access token expires, in milliseconds. */
  expires: number
  /** Only for sign-ins of the desktop app through the system's browser. */
  desktopOAuth?: DesktopOAuth
}

/** The OAuth client that the desktop app has registered for itself. */
interface DesktopOAuth {
  issuer: string
  metadataUrl: string
  clientId: string
  scope: string
}
