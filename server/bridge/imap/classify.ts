import type { ImapResponse } from 'imapflow'
import { getStatusCode } from 'imapflow/lib/tools.js'
import { BridgeError, type FailureKind } from '../bridge-error.ts'

const KINDS: Record<string, FailureKind> = {
  AUTHENTICATIONFAILED: 'auth',
  AUTHORIZATIONFAILED: 'auth',
  EXPIRED: 'auth',
  NONEXISTENT: 'missing',
  TRYCREATE: 'missing',
  ALREADYEXISTS: 'exists',
  OVERQUOTA: 'limit',
  LIMIT: 'limit',
  TOOBIG: 'limit',
  APPENDLIMIT: 'limit',
  INUSE: 'busy',
  UNAVAILABLE: 'busy',
  SERVERBUG: 'busy',
  CONTACTADMIN: 'busy',
}
/** What providers without response codes say to a sign-in that is only too early. */
const PASSING = /too many|try again|temporar|not connected|unavailable|(system|server|internal) error|exceeded|throttl/i

interface ImapFailure {
  code?: string
  serverResponseCode?: string
  /** What the server said; only text once the library has looked at it. */
  response?: ImapResponse | string
  responseStatus?: string
  responseText?: string
  /** The library's own conclusion, which it draws from every refused sign-in. */
  authenticationFailed?: boolean
  mailboxMissing?: boolean
}

/** Makes any failure of IMAP work one of ours. The response code comes first: only it tells a wrong password for sure. */
export function classify(error: unknown): BridgeError {
  return error instanceof BridgeError ? error : new BridgeError(kindOf(error as ImapFailure))
}

/** Whether the server has understood a command and said no; anything else leaves its outcome open. */
export function isRefusal(error: unknown): boolean {
  const { responseStatus } = error as { responseStatus?: string }
  return responseStatus === 'NO' || responseStatus === 'BAD'
}

function kindOf(failure: ImapFailure): FailureKind {
  const { response, responseText = response, authenticationFailed, mailboxMissing, responseStatus } = failure
  const known = KINDS[failure.serverResponseCode || getStatusCode(response) || '']
  if (authenticationFailed) {
    if (known && known !== 'auth') return 'busy'
    return !known && typeof responseText === 'string' && PASSING.test(responseText) ? 'busy' : 'auth'
  }
  // A full mailbox has the same code at Gmail as one of which too much was asked.
  if (known === 'limit' && typeof responseText === 'string' && /bandwidth/i.test(responseText)) return 'busy'
  if (known) return known
  if (mailboxMissing) return 'missing'
  if (failure.code === 'ETHROTTLE') return 'busy'
  return responseStatus === 'NO' || responseStatus === 'BAD' ? 'rejected' : 'unavailable'
}
