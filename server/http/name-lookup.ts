import { lookup, Resolver } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

export interface HostAddress {
  address: string
  family: number
}

/** Every address of a name. */
export type NameLookup = (name: string) => Promise<HostAddress[]>

/** How long a host that is known already waits for news of its address: longer where this computer may have moved. */
const [PATIENCE, LONG_PATIENCE] = [300, 2000]
const FRESH = 60_000
/** After this long the system is taken to wait for other names, which it does for ten seconds each. */
const STUCK = 2000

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
  const answers = await Promise.allSettled([resolver.resolve4(name), resolver.resolve6(name)])
  const addresses = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []))
  // A name can lead to another one that has none: sockets count on one address at least.
  if (addresses.length === 0) throw asSystemError(name, answers)
  return addresses.map((address) => ({ address, family: isIP(address) }))
}

/** What the system's own lookup would say. */
function asSystemError(name: string, answers: PromiseSettledResult<unknown>[]): Error {
  const codes = answers.flatMap((answer) => (answer.status === 'rejected' ? answer.reason.code : []))
  const isUnknown = codes.every((code) => code === 'ENOTFOUND' || code === 'ENODATA')
  return Object.assign(new Error(`No address of ${name} was found`), { code: isUnknown ? 'ENOTFOUND' : 'EAI_AGAIN' })
}

/** Knows the names of this computer and its own network, too. */
export const systemLookup: NameLookup = (name) => lookup(name, { all: true, order: 'verbatim' })

/** For the few names of the configuration: each is asked for once at a time, and one that was found stays known. */
export function remembered(ask: NameLookup): NameLookup {
  const known = new Map<string, { addresses: HostAddress[]; since: number }>()
  const asked = new Map<string, Promise<HostAddress[]>>()
  const find = async (name: string) => {
    try {
      const addresses = await ask(name)
      known.set(name, { addresses, since: Date.now() })
      return addresses
    } finally {
      asked.delete(name)
    }
  }
  return (name) => {
    const last = known.get(name)
    const asking = asked.getOrInsertComputed(name, find)
    if (!last) return asking
    const { addresses, since } = last
    // By this clock also the time counts that a closed computer has slept.
    const patience = Date.now() - since < FRESH ? PATIENCE : LONG_PATIENCE
    const late = new Promise<HostAddress[]>((resolve) => setTimeout(resolve, patience, addresses))
    return Promise.race([asking.catch(() => addresses), late])
  }
}

/** Only the system knows the names of the own network, but it may be waiting for silent ones. */
export function unlessStuck(system: NameLookup, servers: NameLookup): NameLookup {
  return async (name) => {
    const asked = system(name)
    const isStuck = await Promise.race([asked.then(() => false), sleep(STUCK, true, { ref: false })])
    return isStuck ? Promise.race([asked, servers(name).catch(() => asked)]) : asked
  }
}

export const configuredLookup = remembered(unlessStuck(systemLookup, publicLookup))

/** The same as sockets want it. */
export function forSockets(find: NameLookup): LookupFunction {
  return (name, { all }, answer) => {
    find(name).then(
      (addresses) => (all ? answer(null, addresses) : answer(null, addresses[0]!.address, addresses[0]!.family)),
      (error) => answer(error, ''),
    )
  }
}
