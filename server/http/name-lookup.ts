import { lookup, Resolver } from 'node:dns/promises'
import type { LookupFunction } from 'node:net'

export interface HostAddress {
  address: string
  family: number
}

/** Every address of a name. */
export type NameLookup = (name: string) => Promise<HostAddress[]>

/** How long a host that is known already waits for news of its address. */
const PATIENCE = 300

/** A domain whose servers say nothing is given up after some six seconds. */
export function nameServers(): Resolver {
  // A new one for each search, so that it follows changes of the network.
  return new Resolver({ timeout: 2000, tries: 2 })
}

/**
 * For names that anybody may choose. Of the system's own lookups Node runs two at once for the whole process, and one
 * silent domain takes ten seconds: two of those would keep everybody from the mail server.
 */
export const publicLookup: NameLookup = async (name) => {
  const resolver = nameServers()
  const [ipv4, ipv6] = await Promise.allSettled([resolver.resolve4(name), resolver.resolve6(name)])
  if (ipv4.status === 'rejected' && ipv6.status === 'rejected') throw asSystemError([ipv4.reason, ipv6.reason])
  const found = (answer: PromiseSettledResult<string[]>, family: number) =>
    answer.status === 'fulfilled' ? answer.value.map((address) => ({ address, family })) : []
  return [...found(ipv4, 4), ...found(ipv6, 6)]
}

/** What the system's own lookup would say. */
function asSystemError(reasons: NodeJS.ErrnoException[]): Error {
  const isUnknown = reasons.every(({ code }) => code === 'ENOTFOUND' || code === 'ENODATA')
  return Object.assign(reasons[0]!, { code: isUnknown ? 'ENOTFOUND' : 'EAI_AGAIN' })
}

/** Knows the names of this computer and its own network, too. */
export const systemLookup: NameLookup = (name) => lookup(name, { all: true, order: 'verbatim' })

/** For the few names of the configuration: each is asked for once at a time, and one that was found stays known. */
export function remembered(ask: NameLookup): NameLookup {
  const known = new Map<string, HostAddress[]>()
  const asked = new Map<string, Promise<HostAddress[]>>()
  const find = async (name: string) => {
    try {
      const addresses = await ask(name)
      known.set(name, addresses)
      return addresses
    } finally {
      asked.delete(name)
    }
  }
  return (name) => {
    const last = known.get(name)
    const asking = asked.getOrInsertComputed(name, find)
    if (!last) return asking
    const late = new Promise<HostAddress[]>((resolve) => setTimeout(resolve, PATIENCE, last))
    return Promise.race([asking.catch(() => last), late])
  }
}

export const configuredLookup = remembered(systemLookup)

/** The same as sockets want it. */
export function forSockets(find: NameLookup): LookupFunction {
  return (name, { all }, answer) => {
    find(name).then(
      (addresses) => (all ? answer(null, addresses) : answer(null, addresses[0]!.address, addresses[0]!.family)),
      (error) => answer(error, ''),
    )
  }
}
