import type { FoundProvider, PublicConfig, PublicSession, SignInRequest } from './session.ts'

export interface AccountAnswers {
  config: PublicConfig
  login: PublicSession
  'provider-discover': FoundProvider
  /** The mail server's sign-in page; the desktop application opens it itself, and tells what to ask for. */
  'oauth/start': { url: string } | { external: true; ticket: string; resumed?: true }
  'oauth/finish': { pending: true } | { session: PublicSession }
  'oauth/cancel': { cancelled: true }
  /** Leads back to the page. */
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
