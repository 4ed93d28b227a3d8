import type { FoundProvider, PublicConfig, PublicSession, SignInRequest } from './session.ts'

export interface AccountResponses {
  config: PublicConfig
  login: PublicSession
  'provider-discover': FoundProvider
  /**
   * The mail server's sign-in page. The desktop app opens it itself, so the page gets a ticket for `oauth/finish`
   * instead.
   */
  'oauth/start': { url: string } | { external: true; ticket: string; resumed?: true }
  'oauth/finish': { pending: true } | { session: PublicSession }
  'oauth/cancel': { cancelled: true }
  /** Redirects to the page. */
  'oauth/callback': undefined
  session: PublicSession
  connections: { items: PublicSession[] }
  logout: { signedOut: true }
}

export interface AccountRequests {
  login: SignInRequest
  'provider-discover': { email: string }
  'oauth/start': Pick<SignInRequest, 'serverId' | 'remember' | 'addConnection'>
  'oauth/finish': { ticket: string }
  'oauth/cancel': { ticket: string }
  logout: object
}
