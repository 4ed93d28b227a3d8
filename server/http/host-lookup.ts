import { lookup, Resolver } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

export interface HostAddress {
  address: string
  family: number
}

/** Returns all IP addresses of a host name. */
export type HostLookup = (name: string) => Promise<HostAddress[]>

/**
 * How long to wait for a new lookup before cached addresses are used. The second value applies once they are a minute
 * old, since this computer may have moved to another network.
 */
const [TIMEOUT_MS, LONG_TIMEOUT_MS] = [300, 2000]
const RECENT_MS = 60_000
/**
 * After this time, the system's resolver is probably busy with names that don't respond, which takes ten seconds each.
 */
const SYSTEM_TIMEOUT_MS = 2000

/** Creates a resolver that gives up after about six seconds. */
export function createResolver(): Resolver {
  // A new resolver reads the current network settings.
  return new Resolver({ timeout: 2000, tries: 2 })
}

/**
 * Looks up names that users can choose. Node runs only two of the system's own lookups at the same time, and a domain
 * that doesn't respond takes ten seconds. Two of them would block all connections to mail servers.
 */
export const publicLookup: HostLookup = async (name) => {
  const resolver = createResolver()
  const results = await Promise.allSettled([resolver.resolve4(name), resolver.resolve6(name)])
  const addresses = results.flatMap((result) => (result.status === 'fulfilled' ? result.value : []))
  // An alias (CNAME) may lead to a name without addresses. Sockets need at least one.
  if (addresses.length === 0) throw toSystemError(name, results)
  return addresses.map((address) => ({ address, family: isIP(address) }))
}

/** Returns the error that the system's own lookup would throw. */
function toSystemError(name: string, results: PromiseSettledResult<unknown>[]): Error {
  const codes = results.flatMap((result) => (result.status === 'rejected' ? result.reason.code : []))
  const isUnknown = codes.every((code) => code === 'ENOTFOUND' || code === 'ENODATA')
  return Object.assign(new Error(`No address was found for ${name}`), { code: isUnknown ? 'ENOTFOUND' : 'EAI_AGAIN' })
}

/** Also finds the names of this computer and the local network. */
export const systemLookup: HostLookup = (name) => lookup(name, { all: true, order: 'verbatim' })

/**
 * Caches addresses, and looks up each name only once at the same time. Entries are never removed, so use it only for
 * names from the configuration.
 */
export function cachedLookup(lookUp: HostLookup): HostLookup {
  const cache = new Map<string, { addresses: HostAddress[]; time: number }>()
  const running = new Map<string, Promise<HostAddress[]>>()
  const update = async (name: string) => {
    try {
      const addresses = await lookUp(name)
      cache.set(name, { addresses, time: Date.now() })
      return addresses
    } finally {
      running.delete(name)
    }
  }
  return (name) => {
    const cached = cache.get(name)
    const current = running.getOrInsertComputed(name, update)
    if (!cached) return current
    const { addresses, time } = cached
    // Unlike other clocks, this one includes the time that the computer was asleep.
    const timeoutMs = Date.now() - time < RECENT_MS ? TIMEOUT_MS : LONG_TIMEOUT_MS
    const fallback = new Promise<HostAddress[]>((resolve) => setTimeout(resolve, timeoutMs, addresses))
    return Promise.race([current.catch(() => addresses), fallback])
  }
}

/** Uses the system's resolver, which knows the local network. If that takes too long, DNS servers are asked as well. */
export function lookupWithFallback(system: HostLookup, fallback: HostLookup): HostLookup {
  return async (name) => {
    const addresses = system(name)
    const isSlow = await Promise.race([addresses.then(() => false), sleep(SYSTEM_TIMEOUT_MS, true, { ref: false })])
    return isSlow ? Promise.race([addresses, fallback(name).catch(() => addresses)]) : addresses
  }
}

/** For the names in the configuration. */
export const configuredLookup = cachedLookup(lookupWithFallback(systemLookup, publicLookup))

/** Converts a lookup to the form that sockets expect. */
export function toSocketLookup(lookUp: HostLookup): LookupFunction {
  return (name, { all }, callback) => {
    lookUp(name).then(
      (addresses) => (all ? callback(null, addresses) : callback(null, addresses[0]!.address, addresses[0]!.family)),
      (error) => callback(error, ''),
    )
  }
}
