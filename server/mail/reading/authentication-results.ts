import { isObject } from '../../../shared/lib/json.ts'
import type {
  AuthenticationCheck,
  AuthenticationSummary,
  AuthenticationVerdict,
} from '../../../shared/mail/authentication.ts'

/**
 * The raw header. The `asText` form would decode encoded words, so that senders could hide results in their address.
 */
export const AUTH_HEADER = 'header:Authentication-Results:all'

const MAX_HEADER_LENGTH = 8192
const MAX_CHECKS = 12
const MAX_VISIBLE_CHECKS = 6

type Method = AuthenticationCheck['method']
/** In display order, with the properties that can contain the domain. */
const METHODS = new Map<string, string[]>([
  ['dmarc', ['header.from']],
  ['dkim', ['header.d', 'header.i']],
  ['spf', ['smtp.mailfrom', 'smtp.helo']],
])
const RESULTS = new Map<string, AuthenticationCheck['result']>([
  ...(['pass', 'fail', 'softfail', 'neutral', 'none', 'temperror', 'permerror', 'policy'] as const).map(
    (result) => [result, result] as const,
  ),
  ['hardfail', 'fail'],
])

const RESULT = /^([a-z\d-]+)(?:\/\d+)?\s*=\s*([a-z]+)\b(.*)$/is
/**
 * Matches a property with its value, of which a part may be quoted, as in
 * `smtp.mailfrom="ada@shop.example"@other.example`. Skips all other quoted strings, since senders control their
 * contents. The look-behind is only there to keep long runs of letters fast.
 */
const PROPERTY = /"(?:\\.|[^"\\])*"?|(?<![a-z])([a-z]+\.[a-z\d_-]+)\s*=\s*((?:"(?:\\.|[^"\\])*"?|[^\s;"])+)/gis
const SECTION = /(?:"(?:\\.|[^"\\])*"?|[^";])+/gs
const DOMAIN = /^(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i

/**
 * Returns what the receiving mail server has found out about the sender of a message.
 * Only the topmost header counts, since the others may come from the sender. So may that one, if the receiving server
 * adds none. Therefore only a header of `trustedServer` can verify a sender. Without a `trustedServer`, only failures
 * are returned.
 */
export function authenticationSummary(email: object, trustedServer?: string): AuthenticationSummary | undefined {
  const { [AUTH_HEADER]: headers, from } = email as { [AUTH_HEADER]?: unknown; from?: unknown }
  const topmost = [headers].flat().find((header) => typeof header === 'string' && header.trim())
  const parsed = parseAuthenticationResults(topmost)
  if (!parsed) return undefined
  const sender: unknown = Array.isArray(from) ? from[0] : undefined
  const fromDomain = cleanDomain(isObject(sender) ? sender.email : undefined)
  const senderVerdict = verdict(parsed.checks, fromDomain)
  if (!trustedServer && senderVerdict !== 'failed') return undefined
  const order = [...METHODS.keys()]
  return {
    verdict: senderVerdict === 'verified' && parsed.server !== trustedServer ? 'unverified' : senderVerdict,
    server: parsed.server,
    ...(fromDomain && { fromDomain }),
    checks: parsed.checks
      .toSorted((a, b) => order.indexOf(a.method) - order.indexOf(b.method))
      .slice(0, MAX_VISIBLE_CHECKS),
  }
}

function verdict(checks: AuthenticationCheck[], fromDomain: string): AuthenticationVerdict {
  const dmarc = new Set(checks.filter(({ method }) => method === 'dmarc').map(({ result }) => result))
  if (dmarc.has('fail')) return 'failed'
  // Contradictory results belong to several From addresses, of which the reader only shows one.
  if (dmarc.size > 1) return 'unverified'
  // `aligned` returns false for invalid domains, even if they look like the verified one.
  if (checks.some(({ result, domain = '' }) => result === 'pass' && aligned(domain, fromDomain))) return 'verified'
  // For DMARC, `permerror` only means that the domain has an invalid policy.
  const hasFailed = checks.some(
    ({ method, result }) => method !== 'dmarc' && (result === 'fail' || result === 'permerror'),
  )
  return hasFailed && !checks.some(({ result }) => result === 'pass') ? 'failed' : 'unverified'
}

/** Parses an Authentication-Results header (RFC 8601). */
function parseAuthenticationResults(header: unknown): { server: string; checks: AuthenticationCheck[] } | undefined {
  if (typeof header !== 'string' || header.length > MAX_HEADER_LENGTH) return undefined
  const [serverSection = '', ...resultSections] = splitHeader(header)
  const server = cleanDomain(serverSection.split(/\s/, 1)[0])
  const checks = resultSections.flatMap((result) => parseCheck(result) ?? []).slice(0, MAX_CHECKS)
  return server && checks.length ? { server, checks } : undefined
}

function splitHeader(header: string): string[] {
  const unfolded = header.replace(/\r?\n[ \t]*/g, ' ')
  return (withoutComments(unfolded)?.match(SECTION) ?? []).map((section) => section.trim()).filter(Boolean)
}

/**
 * Removes comments, which can be nested. Returns undefined if a comment or a quoted string isn't closed, since a part
 * of the sender's address could then pass for a result of the server.
 */
function withoutComments(header: string): string | undefined {
  let result = ''
  let depth = 0
  let isQuoted = false
  for (let index = 0; index < header.length; index++) {
    const character = header[index]!
    const isEscape = character === '\\' && (isQuoted || depth > 0)
    if (depth === 0)
      result += character === '(' && !isQuoted ? ' ' : header.slice(index, isEscape ? index + 2 : index + 1)
    if (isEscape) index++
    else if (character === '"' && depth === 0) isQuoted = !isQuoted
    else if (character === '(' && !isQuoted) depth++
    else if (character === ')' && !isQuoted && --depth < 0) return undefined
  }
  return depth === 0 && !isQuoted ? result : undefined
}

function parseCheck(section: string): AuthenticationCheck | undefined {
  const [, methodName = '', resultName = '', rest = ''] = RESULT.exec(section) ?? []
  const method = methodName.toLowerCase()
  const result = RESULTS.get(resultName.toLowerCase())
  const domainProperties = METHODS.get(method)
  if (!result || !domainProperties) return undefined
  const properties = new Map(Array.from(rest.matchAll(PROPERTY), ([, name = '', value]) => [name.toLowerCase(), value]))
  const domainProperty = domainProperties.find((name) => properties.has(name))
  const domain = cleanDomain(domainProperty && properties.get(domainProperty))
  return { method: method as Method, result, ...(domain && { domain }) }
}

/** Returns the domain of a host name or address in lower case, or an empty string if it is invalid. */
function cleanDomain(value: unknown): string {
  if (typeof value !== 'string') return ''
  const trimmed = value.trim()
  const unquoted = /^".*"$/s.test(trimmed) ? trimmed.slice(1, -1).replace(/\\(.)/gs, '$1') : trimmed
  const domain = unquoted.slice(unquoted.lastIndexOf('@') + 1).replace(/\.$/, '')
  return domain.length <= 253 && DOMAIN.test(domain) ? domain.toLowerCase() : ''
}

/** Whether two domains are the same or one is a subdomain of the other. */
function aligned(a: string, b: string): boolean {
  return a !== '' && b !== '' && (a === b || a.endsWith(`.${b}`) || b.endsWith(`.${a}`))
}
