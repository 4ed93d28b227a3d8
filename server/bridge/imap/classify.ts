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
/** What providers without response codes say when a sign-in has failed for a temporary reason. */
const TEMPORARY_FAILURE =
  /too many|try again|temporar|not connected|unavailable|(system|server|internal) error|exceeded|throttl/i

/** What providers without response codes say when the mailbox is full, such as Courier's "You exceeded your mail quota." */
const FULL_MAILBOX = /quota/i

/**
 * What Dovecot says with SERVERBUG if the user may not delete the messages of a colleague that they move. The second text
 * is that of an earlier error, which it repeats after the user has searched, for example.
 */
const DOVECOT_REFUSAL = /^(BUG: Unknown internal error|Mail field not cached)/

interface ImapFailure {
  code?: string
  serverResponseCode?: string
  /** The server's response. ImapFlow may have converted it to text. */
  response?: ImapResponse | string
  responseStatus?: string
  responseText?: string
  /** Set by ImapFlow after every refused sign-in, whatever the reason. */
  authenticationFailed?: boolean
  mailboxMissing?: boolean
}

/**
 * Converts any failure of IMAP work to a `BridgeError`. The response code comes first, as only that reliably identifies
 * a wrong password.
 */
export function classify(error: unknown): BridgeError {
  return error instanceof BridgeError ? error : new BridgeError(kindOf(error as ImapFailure))
}

/** Whether the server has rejected a command. After any other failure, it may have been carried out. */
export function isRefusal(error: unknown): boolean {
  const { responseStatus } = error as { responseStatus?: string }
  return responseStatus === 'NO' || responseStatus === 'BAD'
}

/** Ignores a refusal. After a lost connection, the next one tries again. */
export function ignoreRefusal(error: unknown): void {
  if (!isRefusal(error) && !(error instanceof BridgeError)) throw error
}

function kindOf(failure: ImapFailure): FailureKind {
  const { response, responseText = response, authenticationFailed, mailboxMissing, responseStatus } = failure
  const kind = KINDS[failure.serverResponseCode || getStatusCode(response) || '']
  if (authenticationFailed) {
    if (kind && kind !== 'auth') return 'busy'
    return !kind && typeof responseText === 'string' && TEMPORARY_FAILURE.test(responseText) ? 'busy' : 'auth'
  }
  // Gmail uses the same code for a full mailbox and for too many requests.
  if (kind === 'limit' && typeof responseText === 'string' && /bandwidth/i.test(responseText)) return 'busy'
  if (typeof responseText === 'string' && DOVECOT_REFUSAL.test(responseText)) return 'rejected'
  if (kind) return kind
  if (mailboxMissing) return 'missing'
  if (failure.code === 'ETHROTTLE') return 'busy'
  if (responseStatus === 'NO' && typeof responseText === 'string' && FULL_MAILBOX.test(responseText)) return 'limit'
  return responseStatus === 'NO' || responseStatus === 'BAD' ? 'rejected' : 'unavailable'
}
