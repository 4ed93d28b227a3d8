import type { IncomingMessage } from 'node:http'
import { expect, test } from 'vitest'
import { clientAddress, proxyList } from './client-address.ts'

test.each([
  ['a client that speaks for itself', '203.0.113.9', '198.51.100.1', '203.0.113.9'],
  ['a proxy on this machine', '::ffff:127.0.0.1', '198.51.100.1', '198.51.100.1'],
  ['a client that adds names of its own', '10.1.2.3', '192.0.2.1, 198.51.100.1', '198.51.100.1'],
  ['a proxy that names nobody', '10.1.2.3', undefined, '10.1.2.3'],
  ['a proxy that writes something else', '10.1.2.3', 'unknown', '10.1.2.3'],
])('%s', (_, remoteAddress, forwarded, expected) => {
  const request = { socket: { remoteAddress }, headers: { 'x-forwarded-for': forwarded } } as unknown as IncomingMessage
  expect(clientAddress(request, proxyList(['127.0.0.0/8', '10.0.0.0/8']))).toBe(expected)
})
