import { logCause } from '../lib/log.ts'
import { CLOSED, errorCode, type Fetcher } from './protocol.ts'

const REASONS: Record<string, string> = {
  ECONNREFUSED: 'refuses connections',
  ENOTFOUND: 'has a name that cannot be found',
  EAI_AGAIN: 'has a name that cannot be looked up now',
  TimeoutError: 'does not answer in time',
  UND_ERR_CONNECT_TIMEOUT: 'does not answer in time',
  UND_ERR_HEADERS_TIMEOUT: 'does not answer in time',
  CERT_HAS_EXPIRED: 'has a certificate that has expired',
  ERR_TLS_CERT_ALTNAME_INVALID: 'has a certificate for another name',
}
/** A kept connection may close at any time, and a request whose asker has left is ended on purpose. */
const USUAL = [...CLOSED, 'AbortError']
const UNKNOWN_AUTHORITY = /SELF_SIGNED|UNABLE_TO_(GET_ISSUER|VERIFY)/

/** Tells whoever looks after this server why a mail server gives no answers; people only read that it does not. */
export function reportedFetcher(fetcher: Fetcher): Fetcher {
  return async (url, init) => {
    const { origin } = new URL(url)
    try {
      const response = await fetcher(url, init)
      if (response.status >= 500) report(origin, `answers with status ${response.status}`)
      return response
    } catch (error) {
      const code = errorCode(error)
      if (!USUAL.includes(code)) report(origin, reason(code))
      throw error
    }
  }
}

function report(origin: string, trouble: string): void {
  logCause(`${origin} ${trouble}`, `The mail server at ${origin} ${trouble}.`)
}

function reason(code: string): string {
  if (UNKNOWN_AUTHORITY.test(code))
    return `has a certificate of an authority that is not known here (${code}): start Tavro with NODE_USE_SYSTEM_CA=1 if this machine knows it`
  return REASONS[code] ?? `cannot be reached (${code})`
}
