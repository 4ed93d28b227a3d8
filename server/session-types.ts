import type { ServerEntry } from './config-types.ts'
import type { JmapDiscovery } from './jmap/discovery.ts'

/** The server's record of one signed-in connection. The page holds only its id, in a cookie. */
export interface SignInSession {
  server: ServerEntry
  jmap: JmapDiscovery
  auth: SessionAuth
  csrf: string
  /** End of the sign-in, in milliseconds. */
  expires: number
  remember: boolean
  /** When its browser asked for something, to the day. Absent in what earlier versions have remembered. */
  usedAt?: number
  /** It should have been remembered, but could not be saved. */
  notRemembered?: true
  /** "default", or the 22-character selector of an added connection. */
  connectionId: string
  /** Absent in what earlier versions have remembered: its cookie still has the `OPEN_COOKIE` name. */
  hasHostCookie?: true
  /** Open reminder streams and feed refreshes. This member and those below live only in memory. */
  calendarStreams?: Set<AbortController>
  /** Set when it is over, for whoever still holds the record: an editor may have something to save. */
  ended?: { at: number; why: SessionEnd }
  /** The token refresh in flight, shared by all who wait for it. */
  refreshing?: Promise<void>
}

/** By its user, by the mail server that no longer accepts it, or in any other way. */
export type SessionEnd = 'signed-out' | 'refused' | 'over'

/** The connection that a request names. */
export interface SelectedConnection {
  /** The session id from the cookie. */
  id: string
  /** "default", or the 22 characters that name an added connection. */
  selector: string
  session: SignInSession
}

export type SessionAuth = PasswordCredential | OAuthCredential

interface PasswordCredential {
  kind: 'password'
  /** The whole Authorization value. */
  value: string
}

export interface OAuthCredential {
  kind: 'oauth'
  access: string
  refresh?: string
  /** End of the access token, in milliseconds. */
  expires: number
  /** Present only for a sign-in through the desktop's system browser. */
  desktopOAuth?: DesktopOAuth
}

/** The client registration that a desktop sign-in made for itself. */
interface DesktopOAuth {
  issuer: string
  metadataUrl: string
  clientId: string
  scope: string
}
