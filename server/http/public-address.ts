import { isIPv4, isIPv6 } from 'node:net'

export type AddressClass =
  'public' | 'private' | 'loopback' | 'link-local' | 'multicast' | 'reserved' | 'unspecified' | 'invalid'

type Rule = AddressClass | ((address: Uint8Array) => AddressClass)

/** The first range that contains an address applies. */
const RANGES = (
  [
    ['0.0.0.0/8', 'unspecified'],
    ['127.0.0.0/8', 'loopback'],
    ['10.0.0.0/8', 'private'],
    ['172.16.0.0/12', 'private'],
    ['192.168.0.0/16', 'private'],
    ['100.64.0.0/10', 'private'],
    ['169.254.0.0/16', 'link-local'],
    ['224.0.0.0/4', 'multicast'],
    ['240.0.0.0/4', 'reserved'],
    ['192.0.0.0/24', 'reserved'],
    ['192.0.2.0/24', 'reserved'],
    ['198.18.0.0/15', 'reserved'],
    ['198.51.100.0/24', 'reserved'],
    ['203.0.113.0/24', 'reserved'],
    ['192.88.99.0/24', 'reserved'],
    ['0.0.0.0/0', 'public'],

    ['::/128', 'unspecified'],
    ['::1/128', 'loopback'],
    ['::ffff:0:0/96', embedded(12)],
    ['::/96', compatible],
    ['64:ff9b::/96', embedded(12)],
    ['64:ff9b::/32', 'reserved'],
    ['2002::/16', embedded(2)],
    ['2001::/32', 'reserved'],
    ['2001:db8::/32', 'reserved'],
    ['fc00::/7', 'private'],
    ['fe80::/10', 'link-local'],
    ['fec0::/10', 'private'],
    ['ff00::/8', 'multicast'],
    ['2000::/3', 'public'],
    ['::/0', 'reserved'],
  ] satisfies [string, Rule][]
).map(([range, rule]) => ({ ...parsedRange(range), rule }))

const MAPPED = parsedRange('::ffff:0:0/96')
const GLOBAL_UNICAST = parsedRange('2000::/3')
/** Within the global unicast prefix, but reserved for protocols, 6to4 and documentation. */
const SPECIAL_PURPOSE = ['2001::/23', '2002::/16', '3fff::/20'].map(parsedRange)

/** The type of network that an IP address belongs to, or "invalid" for any other text. */
export function addressClass(address: string): AddressClass {
  const bytes = addressBytes(address)
  return bytes ? classOf(bytes) : 'invalid'
}

/** Whether it is safe to fetch a feed from an address that a user has specified: a public one that isn't a tunnel. */
export function publicFeedAddress(address: string): boolean {
  const bytes = addressBytes(address)
  if (!bytes || classOf(bytes) !== 'public') return false
  if (bytes.length === 4) return true
  // Mapped and translated IPv4 addresses have the class of that address, but aren't allowed here.
  return within(bytes, GLOBAL_UNICAST) && !SPECIAL_PURPOSE.some((range) => within(bytes, range))
}

/** Whether two texts mean the same IP address. An IPv4 address equals its IPv4-mapped IPv6 address. */
export function sameAddress(one: string, other: string): boolean {
  const [first, second] = [one, other].map(plainBytes)
  return first !== undefined && second !== undefined && Buffer.compare(first, second) === 0
}

/**
 * Identifies the network of a client. `own` is an IPv4 address, or the first 64 bits of an IPv6 address, which every
 * home and server has for itself. `site` is the first 48 bits, since an attacker may have all 65,536 networks below
 * them.
 */
export function networksOf(address: string): { own: string; site?: string } {
  const bytes = plainBytes(address.split('%')[0]!)
  if (!bytes) return { own: address }
  const own = Buffer.from(bytes.subarray(0, 8)).toString('hex')
  return bytes.length === 4 ? { own } : { own, site: own.slice(0, 12) }
}

/** The bytes of an IP address. An IPv4-mapped IPv6 address becomes 4 bytes. */
function plainBytes(address: string): Uint8Array | undefined {
  const bytes = addressBytes(address)
  return bytes && within(bytes, MAPPED) ? bytes.subarray(12) : bytes
}

/** The 4 or 16 bytes of an IP address, or undefined for any other text. */
function addressBytes(address: string): Uint8Array | undefined {
  if (isIPv4(address)) return Uint8Array.from(address.split('.'), Number)
  if (!isIPv6(address) || address.includes('%')) return undefined
  const [head = '', tail] = address.split('::')
  const start = groupBytes(head)
  const end = groupBytes(tail ?? '')
  return Uint8Array.from([...start, ...Array<number>(16 - start.length - end.length).fill(0), ...end])
}

function groupBytes(groups: string): number[] {
  if (!groups) return []
  return groups.split(':').flatMap((group) => {
    if (group.includes('.')) return group.split('.').map(Number)
    const value = Number.parseInt(group, 16)
    return [value >> 8, value & 255]
  })
}

interface Range {
  prefix: Uint8Array
  bits: number
}

function parsedRange(range: string): Range {
  const [prefix = '', bits] = range.split('/')
  return { prefix: addressBytes(prefix)!, bits: Number(bits) }
}

function within(address: Uint8Array, { prefix, bits }: Range): boolean {
  return (
    address.length === prefix.length &&
    address.every((byte, index) => {
      const free = Math.min(8, Math.max(0, 8 * (index + 1) - bits))
      return byte >> free === prefix[index]! >> free
    })
  )
}

function classOf(address: Uint8Array): AddressClass {
  const { rule } = RANGES.find((range) => within(address, range))!
  return typeof rule === 'function' ? rule(address) : rule
}

/** The class of the IPv4 address inside an IPv6 address. */
function embedded(offset: number) {
  return (address: Uint8Array) => classOf(address.subarray(offset, offset + 4))
}

function compatible(address: Uint8Array): AddressClass {
  const inner = embedded(12)(address)
  return inner === 'public' ? 'reserved' : inner
}
