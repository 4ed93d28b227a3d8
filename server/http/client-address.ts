import type { IncomingMessage } from 'node:http'
import { BlockList, isIP } from 'node:net'
import { networksOf } from './public-address.ts'

/** Parses the addresses of trusted proxies. Each is an IP address or a block such as "10.0.0.0/8". */
export function parseProxies(addresses: readonly string[]): BlockList {
  const list = new BlockList()
  for (const entry of addresses) {
    const [address = '', length] = entry.split('/')
    const family = isIP(address) === 6 ? 'ipv6' : 'ipv4'
    const widest = family === 'ipv6' ? 128 : 32
    if (!isIP(address) || !/^\d{1,3}$/.test(length ?? '0') || Number(length ?? 0) > widest)
      throw new Error('proxies must contain IP addresses or blocks of them')
    if (length === undefined) list.addAddress(address, family)
    else list.addSubnet(address, Number(length), family)
  }
  return list
}

/** How much higher the limit is for a whole site, which may have thousands of networks. */
const SITE_FACTOR = 5

/**
 * Returns limits for the `AttemptLimiter`, by the network of the client. Many addresses of the same network count as
 * one client. `action` distinguishes limits for different things.
 */
export function limitsPerAddress(
  request: IncomingMessage,
  proxies: BlockList,
  action: string,
  max: number,
): Record<string, number> {
  const { own, site } = networksOf(clientAddress(request, proxies))
  return { [`${own} ${action}`]: max, ...(site && { [`${site} ${action}`]: SITE_FACTOR * max }) }
}

/** The IP address of the client, or if the request comes from a trusted proxy, the address that it reports. */
export function clientAddress({ headers, socket }: IncomingMessage, proxies: BlockList): string {
  const peer = socket.remoteAddress ?? ''
  const family = isIP(peer) === 6 ? 'ipv6' : 'ipv4'
  if (!isIP(peer) || !proxies.check(peer, family)) return peer
  // The proxy appends the address, so earlier ones come from the client and may be forged.
  const last = [headers['x-forwarded-for'] ?? []].flat().join(',').split(',').at(-1)?.trim() ?? ''
  // Some proxies add the port, which differs for each connection.
  const address = last.replace(/^([\d.]+):\d+$|^\[(.+)\](?::\d+)?$/, '$1$2')
  return isIP(address) ? address : peer
}
