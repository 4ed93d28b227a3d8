/*
 * Finds the account that belongs to an Authorization header, and creates the errors for refused
 * and for too frequent requests. Bearer tokens are looked up by a function of the caller, and
 * other schemes go to the check for Basic. Both return undefined on failure, which becomes the
 * same 401 error, so the response doesn't tell an unknown login from a wrong password.
 */
import { RequestError } from '../server/jmap-host/errors.ts'
import type { Account } from './store/account.ts'
import type { Store } from './store/store.ts'

const REALM = 'Stalwart Server'
const CHALLENGES = [
  `Bearer realm="${REALM}", resource_metadata="/.well-known/oauth-protected-resource"`,
  `Basic realm="${REALM}"`,
]

export const unauthorized = () =>
  new RequestError(
    401,
    {
      type: 'about:blank',
      status: 401,
      title: 'Unauthorized',
      detail: 'You have to authenticate first to access this resource.',
    },
    { 'www-authenticate': CHALLENGES },
  )

export const tooManyRequests = (secondsLeft = 60) =>
  new RequestError(
    429,
    { type: 'about:blank', status: 429, title: 'Too Many Requests', detail: 'Your request has been rate limited.' },
    { 'retry-after': String(secondsLeft) },
  )

/**
 * Returns the user of an Authorization header, or undefined without the header. Throws if the credentials are wrong.
 */
export function authenticate(
  header: string | undefined,
  store: Store,
  tokenOwner: (token: string) => Account | undefined,
): Account | undefined {
  if (header === undefined) return undefined
  const [, scheme = '', credentials = ''] = /^(\S+)\s+(.*)$/.exec(header) ?? []
  const user = scheme.toLowerCase() === 'bearer' ? tokenOwner(credentials) : basicUser(scheme, credentials, store)
  if (!user) throw unauthorized()
  return user
}

function basicUser(scheme: string, credentials: string, store: Store): Account | undefined {
  if (scheme.toLowerCase() !== 'basic') return undefined
  // Only the first colon separates, so a password may contain more of them: "ann:a:b" is the login
  // "ann" with the password "a:b".
  const [, login = '', password = ''] = /^([^:]*):(.*)$/s.exec(Buffer.from(credentials, 'base64').toString()) ?? []
  const account = store.findByLogin(login)
  return account?.password === password ? account : undefined
}
