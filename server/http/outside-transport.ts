import type { request } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import { forSockets, type HostAddress, type NameLookup, publicLookup } from './name-lookup.ts'
import { publicFeedAddress } from './public-address.ts'

/** More are no honest answer. */
const MOST_ADDRESSES = 32

/** The ways to the public internet; tests put their own in place. */
export interface OutsideTransport {
  lookup: NameLookup
  request: typeof request
  signal?: AbortSignal
}

/**
 * Where a host that anybody may have named really is; nothing for one that may be in a private network. One private
 * address among public ones is enough to refuse.
 */
export function publicAddresses(
  { hostname }: URL,
  resolve: NameLookup | undefined,
  signal: AbortSignal,
): Promise<HostAddress[] | undefined> {
  return allowedAddresses(hostname.replace(/^\[|\]$/g, ''), publicFeedAddress, resolve, signal)
}

/** Every address of a host, in the resolver's order; nothing when one of them is not allowed. */
export async function allowedAddresses(
  host: string,
  allows: (address: string) => boolean,
  resolve: NameLookup = publicLookup,
  signal: AbortSignal,
): Promise<HostAddress[] | undefined> {
  const family = isIP(host)
  const addresses = family ? [{ address: host, family }] : await unlessAborted(signal, resolve(host))
  const safe = (each: HostAddress) => allows(each.address) && isIP(each.address) === each.family
  return addresses.length > 0 && addresses.length <= MOST_ADDRESSES && addresses.every(safe) ? addresses : undefined
}

/** Resolves a name to the addresses that were checked, and never again. */
export function pinnedTo(addresses: HostAddress[]): LookupFunction {
  return forSockets(async () => addresses)
}
