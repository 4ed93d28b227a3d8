import type { IncomingMessage } from 'node:http'
import { BlockList, isIP } from 'node:net'
import { networksOf } from './public-address.ts'

/** The addresses of the operator's own proxies, each an address or a block such as "10.0.0.0/8". */
export function proxyList(addresses: readonly string[]): BlockList {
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

/** A site with thousands of networks may do this many times what one of them may. */
const SITE_SHARE = 5

/** How often a sender may do something in a minute, for `Attempts`: whoever has many addresses counts as one. */
export function senderLimits(
  request: IncomingMessage,
  proxies: BlockList,
  what: string,
  most: number,
): Record<string, number> {
  const { own, site } = networksOf(clientAddress(request, proxies))
  return { [`${own} ${what}`]: most, ...(site && { [`${site} ${what}`]: SITE_SHARE * most }) }
}

/** The neighbour on the network, or whom a trusted proxy names as its own neighbour. */
export function clientAddress({ headers, socket }: IncomingMessage, proxies: BlockList): string {
  const neighbour = socket.remoteAddress ?? ''
  const family = isIP(neighbour) === 6 ? 'ipv6' : 'ipv4'
  if (!isIP(neighbour) || !proxies.check(neighbour, family)) return neighbour
  // Whatever stands before the last one was sent by the client, who may claim anything.
  const last = [headers['x-forwarded-for'] ?? []].flat().join(',').split(',').at(-1)?.trim() ?? ''
  // Some proxies add the port, a new one with each connection.
  const named = last.replace(/^([\d.]+):\d+$|^\[(.+)\](?::\d+)?$/, '$1$2')
  return isIP(named) ? named : neighbour
}
