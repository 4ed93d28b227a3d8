/*
 * Types the account routes by name, with answers in one interface and posted bodies in another
 * under the same keys. Both are erased at compile time, so they check nothing at run time.
 */
import type { FoundProvider, PublicConfig, PublicSession, SignInRequest } from './session.ts'

export interface AccountAnswers {
  config: PublicConfig
  login: PublicSession
  'provider-discover': FoundProvider
  /** The mail server's sign-in page. */
  'oauth/start': { url: string }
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
  logout: object
}
