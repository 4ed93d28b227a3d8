/** By the platform's code or name for it. */
const REASONS: Record<string, string> = {
  ECONNREFUSED: 'refuses connections',
  ENOTFOUND: 'has a name that cannot be found',
  EAI_AGAIN: 'has a name that cannot be looked up now',
  TimeoutError: 'does not answer in time',
  ABORT_ERR: 'does not answer in time',
  UND_ERR_CONNECT_TIMEOUT: 'does not answer in time',
  UND_ERR_HEADERS_TIMEOUT: 'does not answer in time',
  CERT_HAS_EXPIRED: 'has a certificate that has expired',
  ERR_TLS_CERT_ALTNAME_INVALID: 'has a certificate for another name',
  ERR_SSL_WRONG_VERSION_NUMBER: 'speaks no TLS on this port',
  GREETING_TIMEOUT: 'does not greet as a mail server does: the port or its security may be another one',
  ETIMEDOUT: 'does not answer in time',
  ECONNECTION: 'breaks connections off',
  ETLS: 'does not encrypt its connections by STARTTLS',
  EPROTOCOL: 'does not answer as a mail server does',
  EAUTH: 'refuses people whom their IMAP server lets in',
}
const UNKNOWN_AUTHORITY = /SELF_SIGNED|UNABLE_TO_(GET_ISSUER|VERIFY)/

/** What is the matter with a server that gives no answers, for whoever looks after this one: it "refuses connections". */
export function connectionTrouble(code: string): string {
  if (UNKNOWN_AUTHORITY.test(code))
    return `has a certificate of an authority that is not known here (${code}): start Tavro with NODE_USE_SYSTEM_CA=1 if this machine knows it`
  return REASONS[code] ?? `cannot be reached (${code})`
}
