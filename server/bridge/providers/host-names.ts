const LABEL = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const DNS_NAME = new RegExp(`^${LABEL}(?:\\.${LABEL})*$`, 'i')
const MAX_NAME_LENGTH = 253

/** Top-level domains that exist only in local networks, or not at all. */
const LOCAL_DOMAINS = [
  'localhost',
  'local',
  'internal',
  'lan',
  'home',
  'corp',
  'invalid',
  'test',
  'example',
  'onion',
  'arpa',
]

/** Whether a value is a valid DNS name. Dotted IPv4 addresses are, too. */
export function isDnsName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_NAME_LENGTH && DNS_NAME.test(value)
}

/** Whether a value is a domain name in lower case with at least two labels. */
export function isDomainName(value: unknown): value is string {
  return isDnsName(value) && value.includes('.') && value === value.toLowerCase()
}

/** Whether a host name can belong to a public host. Never true for an IP address. */
export function isPublicHostName(value: unknown): value is string {
  return isDnsName(value) && /\.[a-z][^.]*$/i.test(value) && !inDomains(value, LOCAL_DOMAINS)
}

/** Whether a name is one of the domains or a subdomain. */
export function inDomains(name: string, domains: readonly string[]): boolean {
  const lower = name.toLowerCase()
  return domains.some((domain) => lower === domain || lower.endsWith(`.${domain}`))
}
