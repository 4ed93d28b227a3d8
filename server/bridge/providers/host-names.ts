const LABEL = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const DNS_NAME = new RegExp(`^${LABEL}(?:\\.${LABEL})*$`, 'i')
const LONGEST_NAME = 253

/** Names that only mean something inside a network, or nothing at all. */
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

/** Whether a value is a host name by the rules of DNS; a dotted IPv4 address is one too. */
export function isDnsName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= LONGEST_NAME && DNS_NAME.test(value)
}

/** Whether a value is a domain name in lower case, with at least two labels. */
export function isDomainName(value: unknown): value is string {
  return isDnsName(value) && value.includes('.') && value === value.toLowerCase()
}

/** Whether a host name can belong to a host of the public internet; never true of an IP address. */
export function isPublicHostName(value: unknown): value is string {
  return isDnsName(value) && /\.[a-z][^.]*$/i.test(value) && !inDomains(value, LOCAL_DOMAINS)
}

/** Whether a name equals one of the domains or lies under it. */
export function inDomains(name: string, domains: readonly string[]): boolean {
  const lower = name.toLowerCase()
  return domains.some((domain) => lower === domain || lower.endsWith(`.${domain}`))
}
