/*
 * Turns the code or name of a connection error into the rest of a sentence about a mail server. A
 * pattern for certificates of unknown issuers is tried first, then a table of fixed texts. A code
 * found in neither is quoted in a general text.
 */
import { BLOCKED_CODE } from './protocol.ts'

const CLOSED = 'closes connections: check whether it has too many, or has blocked the IP address of this computer'

/** By the code or name of the error. */
const DESCRIPTIONS: Record<string, string> = {
  [BLOCKED_CODE]:
    'has blocked the IP address of this computer: remove it from the blocked addresses there, add it to the allowed ones, and restart the mail server',
  ECONNRESET: CLOSED,
  ClosedAfterConnectText: CLOSED,
  ClosedAfterConnectTLS: CLOSED,
  ECONNREFUSED: 'refuses connections',
  ENOTFOUND: 'has a host name that does not exist',
  EAI_AGAIN: 'has a host name that cannot be looked up at the moment',
  TimeoutError: 'does not respond in time',
  ABORT_ERR: 'does not respond in time',
  UND_ERR_CONNECT_TIMEOUT: 'does not respond in time',
  UND_ERR_HEADERS_TIMEOUT: 'does not respond in time',
  CERT_HAS_EXPIRED: 'has an expired certificate',
  ERR_TLS_CERT_ALTNAME_INVALID: 'has a certificate for another host name',
  ERR_SSL_WRONG_VERSION_NUMBER: 'does not support TLS on this port',
  GREETING_TIMEOUT:
    'does not respond like a mail server: check the port and the type of encryption, and whether it has too many connections',
  ETIMEDOUT: 'does not respond in time',
  ECONNECTION: 'closes connections',
  ETLS: 'does not support STARTTLS',
  EPROTOCOL: 'does not respond like a mail server',
  // IMAP servers keep connections open after the password was changed.
  EAUTH: 'rejects a user who is signed in to the IMAP server: their password may have changed, or it needs another one',
}
/**
 * Not anchored, so it covers whole families of OpenSSL codes, such as DEPTH_ZERO_SELF_SIGNED_CERT,
 * SELF_SIGNED_CERT_IN_CHAIN and UNABLE_TO_VERIFY_LEAF_SIGNATURE, which the table would have to
 * list one by one.
 */
const UNKNOWN_AUTHORITY = /SELF_SIGNED|UNABLE_TO_(GET_ISSUER|VERIFY)/

/** Completes a log message that begins with the name of a server: "… refuses connections". */
export function describeConnectionError(code: string): string {
  if (UNKNOWN_AUTHORITY.test(code))
    return `has a certificate from an unknown authority (${code}): make sure that it also sends the intermediate certificates, as in fullchain.pem. If the authority is your own, let this computer trust it, then restart Tavro with NODE_USE_SYSTEM_CA=1`
  // A code without an entry stays visible in the log: EHOSTUNREACH gives "cannot be reached
  // (EHOSTUNREACH)".
  return DESCRIPTIONS[code] ?? `cannot be reached (${code})`
}
