import type { request } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import { type HostAddress, type HostLookup, publicLookup, toSocketLookup } from './host-lookup.ts'
import { publicFeedAddress } from './public-address.ts'

/** Hosts with more addresses are rejected. */
const MAX_ADDRESSES = 32

/** How to reach hosts on the internet. Tests replace it. */
export interface InternetTransport {
  lookup: HostLookup
  request: typeof request
  signal?: AbortSignal
}

/**
 * Looks up a host that a user has specified. Returns undefined if any of its addresses may belong to a private network.
 */
export function resolvePublicAddresses(
  { hostname }: URL,
  lookup: HostLookup | undefined,
  signal: AbortSignal,
): Promise<HostAddress[] | undefined> {
  return resolveAllowedAddresses(hostname.replace(/^\[|\]$/g, ''), publicFeedAddress, lookup, signal)
}

/** Looks up a host. Returns undefined if any of its addresses isn't allowed. */
export async function resolveAllowedAddresses(
  host: string,
  isAllowed: (address: string) => boolean,
  lookup: HostLookup = publicLookup,
  signal: AbortSignal,
): Promise<HostAddress[] | undefined> {
  const family = isIP(host)
  const addresses = family ? [{ address: host, family }] : await unlessAborted(signal, lookup(host))
  const isValid = ({ address, family }: HostAddress) => isAllowed(address) && isIP(address) === family
  return addresses.length > 0 && addresses.length <= MAX_ADDRESSES && addresses.every(isValid) ? addresses : undefined
}

/** Makes sockets connect to addresses that were checked. With a second lookup, an attacker could return others. */
export function pinnedLookup(addresses: HostAddress[]): LookupFunction {
  return toSocketLookup(async () => addresses)
}
