/*
 * Checks which address counts as the client, and which limits two clients have in common. The fake
 * requests carry just a socket address and headers. The first table trusts two IPv4 blocks as
 * proxies. The second trusts none, so the socket address decides there.
 */
import type { IncomingMessage } from 'node:http'
import { expect, test } from 'vitest'
import { clientAddress, limitsPerAddress, parseProxies } from './client-address.ts'

test.each([
  ['a client without a trusted proxy', '203.0.113.9', '198.51.100.1', '203.0.113.9'],
  ['a proxy on this machine', '::ffff:127.0.0.1', '198.51.100.1', '198.51.100.1'],
  ['a client that forges the header', '10.1.2.3', '192.0.2.1, 198.51.100.1', '198.51.100.1'],
  ['a proxy that adds the port', '10.1.2.3', '192.0.2.1:80, 198.51.100.1:4100', '198.51.100.1'],
  ['a proxy that adds the port to IPv6', '10.1.2.3', '[2001:db8::1]:4100', '2001:db8::1'],
  ['a proxy that reports no address', '10.1.2.3', undefined, '10.1.2.3'],
  ['a proxy that reports something else', '10.1.2.3', 'unknown', '10.1.2.3'],
])('%s', (_, remoteAddress, forwarded, expected) => {
  const request = { socket: { remoteAddress }, headers: { 'x-forwarded-for': forwarded } } as unknown as IncomingMessage
  expect(clientAddress(request, parseProxies(['127.0.0.0/8', '10.0.0.0/8']))).toBe(expected)
})

// In these rows, IPv6 addresses that agree in their first four groups are one network, and those
// that agree in the first three are one site.
test.each([
  ['two addresses of one network', '2001:db8:1:2::1', '2001:db8:1:2:ffff:9::5', 'one'],
  ['two networks', '2001:db8:1:2::1', '2001:db8:9:2::1', 'two'],
  ['two networks of one site', '2001:db8:1:2::1', '2001:db8:1:3::1', 'two, with a limit for both'],
  ['both forms of an IPv4 address', '203.0.113.9', '::ffff:203.0.113.9', 'one'],
  ['two IPv4 addresses', '::ffff:203.0.113.9', '::ffff:203.0.113.10', 'two'],
])('%s', (_, one, other, count) => {
  const from = (remoteAddress: string) => ({ socket: { remoteAddress }, headers: {} }) as unknown as IncomingMessage
  const [first, second] = [one, other].map((address) => limitsPerAddress(from(address), parseProxies([]), 'guesses', 5))
  const shared = Object.entries({ ...first }).flatMap(([key, limit]) => (second![key] === limit ? [limit] : []))
  // A shared key with limit 5 means the same network, and one with 5 × 5 = 25 the same site. The 5
  // must be looked for first, because clients of one network can share the site's limit as well.
  expect(shared.includes(5) ? 'one' : shared.includes(25) ? 'two, with a limit for both' : 'two').toBe(count)
})
