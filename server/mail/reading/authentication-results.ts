import { isObject } from '../../../shared/lib/json.ts'
import type {
  AuthenticationCheck,
  AuthenticationSummary,
  AuthenticationVerdict,
} from '../../../shared/mail/authentication.ts'

/** As it was written: read as text, encoded words would be decoded, and senders could write results into their address. */
export const AUTH_HEADER = 'header:Authentication-Results:all'

const LONGEST_HEADER = 8192
const MOST_READ = 12
const MOST_SHOWN = 6

type Method = AuthenticationCheck['method']
/** In the order in which they are shown, each with the properties that can name its domain. */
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
 * Quoted text is part of a value, as in `smtp.mailfrom="ada@shop.example"@other.example`, or passed over:
 * senders choose what stands in it. The look-behind only spares a long run of letters from being tried at each.
 */
const PROPERTY = /"(?:\\.|[^"\\])*"?|(?<![a-z])([a-z]+\.[a-z\d_-]+)\s*=\s*((?:"(?:\\.|[^"\\])*"?|[^\s;"])+)/gis
const PIECE = /(?:"(?:\\.|[^"\\])*"?|[^";])+/gs
const DOMAIN = /^(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i

/**
 * What the receiving server found about a message's sender.
 * It writes its header above all others; those below may come from anybody, the sender included.
 * Where it writes none, the topmost is the sender's own: only the server named by `believed` can verify anybody.
 * Without that nobody can be verified, and only failures say anything.
 */
export function authenticationSummary(email: object, believed?: string): AuthenticationSummary | undefined {
  const { [AUTH_HEADER]: headers, from } = email as { [AUTH_HEADER]?: unknown; from?: unknown }
  const topmost = [headers].flat().find((header) => typeof header === 'string' && header.trim())
  const parsed = parseAuthenticationResults(topmost)
  if (!parsed) return undefined
  const sender: unknown = Array.isArray(from) ? from[0] : undefined
  const fromDomain = cleanDomain(isObject(sender) ? sender.email : undefined)
  const found = verdict(parsed.checks, fromDomain)
  if (!believed && found !== 'failed') return undefined
  const order = [...METHODS.keys()]
  return {
    verdict: found === 'verified' && parsed.server !== believed ? 'unverified' : found,
    server: parsed.server,
    ...(fromDomain && { fromDomain }),
    checks: parsed.checks.toSorted((a, b) => order.indexOf(a.method) - order.indexOf(b.method)).slice(0, MOST_SHOWN),
  }
}

function verdict(checks: AuthenticationCheck[], fromDomain: string): AuthenticationVerdict {
  const dmarc = new Set(checks.filter(({ method }) => method === 'dmarc').map(({ result }) => result))
  if (dmarc.has('fail')) return 'failed'
  // Results that contradict each other are those of several senders, of whom the reader sees one.
  if (dmarc.size > 1) return 'unverified'
  // A sender whose domain cannot be read is not the one that passed, however much it looks like it.
  if (checks.some(({ result, domain = '' }) => result === 'pass' && aligned(domain, fromDomain))) return 'verified'
  // A DMARC policy that cannot be read says nothing of the sender.
  const failed = checks.some(
    ({ method, result }) => method !== 'dmarc' && (result === 'fail' || result === 'permerror'),
  )
  return failed && !checks.some(({ result }) => result === 'pass') ? 'failed' : 'unverified'
}

/** Reads one Authentication-Results header (RFC 8601). */
function parseAuthenticationResults(header: unknown): { server: string; checks: AuthenticationCheck[] } | undefined {
  if (typeof header !== 'string' || header.length > LONGEST_HEADER) return undefined
  const [first = '', ...results] = pieces(header)
  const server = cleanDomain(first.split(/\s/, 1)[0])
  const checks = results.flatMap((result) => check(result) ?? []).slice(0, MOST_READ)
  return server && checks.length ? { server, checks } : undefined
}

function pieces(header: string): string[] {
  const unfolded = header.replace(/\r?\n[ \t]*/g, ' ')
  return (withoutComments(unfolded)?.match(PIECE) ?? []).map((piece) => piece.trim()).filter(Boolean)
}

/**
 * Comments nest, and a quoted string can hold what looks like one.
 * Gives nothing when one does not end: part of the sender's address would count as the server's own words.
 */
function withoutComments(header: string): string | undefined {
  let kept = ''
  let depth = 0
  let quoted = false
  for (let at = 0; at < header.length; at++) {
    const character = header[at]!
    const escaping = character === '\\' && (quoted || depth > 0)
    if (depth === 0) kept += character === '(' && !quoted ? ' ' : header.slice(at, escaping ? at + 2 : at + 1)
    if (escaping) at++
    else if (character === '"' && depth === 0) quoted = !quoted
    else if (character === '(' && !quoted) depth++
    else if (character === ')' && !quoted && --depth < 0) return undefined
  }
  return depth === 0 && !quoted ? kept : undefined
}

function check(piece: string): AuthenticationCheck | undefined {
  const [, methodName = '', resultName = '', rest = ''] = RESULT.exec(piece) ?? []
  const method = methodName.toLowerCase()
  const result = RESULTS.get(resultName.toLowerCase())
  const domainProperties = METHODS.get(method)
  if (!result || !domainProperties) return undefined
  const properties = new Map(Array.from(rest.matchAll(PROPERTY), ([, name = '', value]) => [name.toLowerCase(), value]))
  const naming = domainProperties.find((name) => properties.has(name))
  const domain = cleanDomain(naming && properties.get(naming))
  return { method: method as Method, result, ...(domain && { domain }) }
}

/** The domain of a host name or an address in lower case, or the empty text. */
function cleanDomain(value: unknown): string {
  if (typeof value !== 'string') return ''
  const trimmed = value.trim()
  const plain = /^".*"$/s.test(trimmed) ? trimmed.slice(1, -1).replace(/\\(.)/gs, '$1') : trimmed
  const domain = plain.slice(plain.lastIndexOf('@') + 1).replace(/\.$/, '')
  return domain.length <= 253 && DOMAIN.test(domain) ? domain.toLowerCase() : ''
}

/** Whether two domains are the same or one lies inside the other. */
function aligned(a: string, b: string): boolean {
  return a !== '' && b !== '' && (a === b || a.endsWith(`.${b}`) || b.endsWith(`.${a}`))
}
