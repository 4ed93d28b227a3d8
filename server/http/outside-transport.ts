import { lookup } from 'node:dns/promises'
import type { request } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import { publicFeedAddress } from './public-address.ts'

/** More are no honest answer. */
const MOST_ADDRESSES = 32

export interface HostAddress {
  address: string
  family: number
}

/** The ways to the public internet; tests put their own in place. */
export interface OutsideTransport {
  /** Every address of a name. */
  lookup: (name: string) => Promise<HostAddress[]>
  request: typeof request
  signal?: AbortSignal
}

function allAddresses(name: string): Promise<HostAddress[]> {
  return lookup(name, { all: true, order: 'verbatim' })
}

/**
 * Where a host that anybody may have named really is; nothing for one that may be in a private network. One private
 * address among public ones is enough to refuse.
 */
export function publicAddresses(
  { hostname }: URL,
  resolve: OutsideTransport['lookup'] | undefined,
  signal: AbortSignal,
): Promise<HostAddress[] | undefined> {
  return allowedAddresses(hostname.replace(/^\[|\]$/g, ''), publicFeedAddress, resolve, signal)
}

/** Every address of a host, in the resolver's order; nothing when one of them is not allowed. */
export async function allowedAddresses(
  host: string,
  allows: (address: string) => boolean,
  resolve: OutsideTransport['lookup'] = allAddresses,
  signal: AbortSignal,
): Promise<HostAddress[] | undefined> {
  const family = isIP(host)
  const addresses = family ? [{ address: host, family }] : await unlessAborted(signal, resolve(host))
  const safe = (each: HostAddress) => allows(each.address) && isIP(each.address) === each.family
  return addresses.length > 0 && addresses.length <= MOST_ADDRESSES && addresses.every(safe) ? addresses : undefined
}

/** Resolves a name to the addresses that were checked, and never again. */
export function pinnedTo(addresses: HostAddress[]): LookupFunction {
  return (_, options, answer) => {
    const [first] = addresses
    if (options.all) answer(null, addresses)
    else answer(null, first!.address, first!.family)
  }
}
