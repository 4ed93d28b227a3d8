/*
 * Runs the unsubscribe functions against a local HTTP server that plays the part of the sender.
 * The first group checks which options the headers give, the others which request arrives and
 * which failure code results. `received` is shared by the tests and never emptied, so the test
 * that expects exactly one request has to run before those that add more, and later ones compare
 * counts.
 */
import { createServer, type IncomingMessage, type Server } from 'node:http'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { localTransport, PUBLIC } from '../../http/testing.ts'
import { oneClickUnsubscribe, unsubscribeOptions } from './unsubscribe.ts'

const ONE_CLICK = 'List-Unsubscribe=One-Click'
const email = (urls: string[], post?: string) => ({
  'header:List-Unsubscribe:asURLs': urls,
  'header:List-Unsubscribe-Post:asText': post ?? null,
})

// In the fourth row, each URL fails for another reason: a user name, a space, two @ signs, the
// same signs percent-encoded, and a different scheme. In the last row, eight `tel:` URLs come
// first, so the https one is the ninth and isn't looked at.
test.each([
  [['https://shop.example/u?1'], ` ${ONE_CLICK.toLowerCase()} `, { oneClick: true, host: 'shop.example' }],
  [['https://shop.example/u'], 'yes', { oneClick: false, host: 'shop.example', web: 'https://shop.example/u' }],
  [
    ['http://shop.example/', 'mailto:off@shop.example?subject=x'],
    ONE_CLICK,
    { oneClick: false, mailto: 'mailto:off@shop.example?subject=x' },
  ],
  [
    [
      'https://user@shop.example/',
      'https://shop.example/a b',
      'mailto:a@b@c',
      'mailto:a%40b%40c',
      'javascript:alert(1)',
    ],
    ONE_CLICK,
    undefined,
  ],
  [[...Array(8).fill('tel:1'), 'https://shop.example/'], ONE_CLICK, undefined],
])('the headers %j and %j allow %j', (urls, post, options) => {
  expect(unsubscribeOptions(email(urls, post))).toEqual(options)
})

let sender: Server
const received: { request: IncomingMessage; body: string }[] = []
beforeAll(async () => {
  sender = createServer(async (request, response) => {
    received.push({ request, body: await text(request) })
    // Leaves the request unanswered, so that only the timeout of the caller can end it.
    if (request.url === '/slow') return
    // A client that followed the redirect would add a second entry to `received`.
    response.writeHead(request.url === '/moved' ? 302 : 204, { location: '/elsewhere' }).end()
  })
  await new Promise<void>((listening) => sender.listen(0, '127.0.0.1', listening))
})
afterAll(() => {
  // `close` alone lets connections with a pending request run on.
  sender.closeAllConnections()
  sender.close()
})

const createTransport = (addresses = [PUBLIC], signal?: AbortSignal) => localTransport(sender, addresses, signal)

test('sends one request to the checked address', async () => {
  const { transport, connected } = createTransport()
  const result = await oneClickUnsubscribe(email(['https://shop.example/off'], ONE_CLICK), transport)
  expect(result).toEqual({ status: 'requested', host: 'shop.example' })
  expect(connected).toEqual([PUBLIC])
  expect(received).toHaveLength(1)
  const [{ request, body }] = received as [(typeof received)[0]]
  expect([request.method, request.url, body]).toEqual(['POST', '/off', ONE_CLICK])
  // 26 is the length of the body: 16 for the name, 1 for the equals sign and 9 for the value.
  expect(request.headers).toMatchObject({ 'content-type': 'application/x-www-form-urlencoded', 'content-length': '26' })
})

test.each([
  [
    'a host with a public and a private address',
    'https://shop.example/',
    [PUBLIC, { address: '10.0.0.1', family: 4 }],
    'UNSUBSCRIBE_BLOCKED',
  ],
  ['a host without addresses', 'https://shop.example/', [], 'UNSUBSCRIBE_BLOCKED'],
  ['localhost', 'https://[::1]/', [PUBLIC], 'UNSUBSCRIBE_BLOCKED'],
  ['a redirect', 'https://shop.example/moved', [PUBLIC], 'UNSUBSCRIBE_REJECTED'],
])('rejects %s', async (_, url, addresses, code) => {
  // Only the redirect reaches the server. The other cases have to fail before a request is sent,
  // so the count must not change.
  const requestCount = received.length
  await expect(
    oneClickUnsubscribe(email([url], ONE_CLICK), createTransport(addresses).transport),
  ).rejects.toMatchObject({
    code,
  })
  expect(received.length - requestCount).toBe(code === 'UNSUBSCRIBE_REJECTED' ? 1 : 0)
})

test.each([
  ['sender', { url: 'https://shop.example/slow' }],
  ['name server', { url: 'https://shop.example/', lookup: () => new Promise<never>(() => {}) }],
])('fails after the timeout if the %s does not respond', async (_, { url, ...changes }) => {
  // This signal is combined with the built-in timeout, so the test takes 50 ms instead of 15
  // seconds.
  const { transport } = createTransport([PUBLIC], AbortSignal.timeout(50))
  await expect(oneClickUnsubscribe(email([url], ONE_CLICK), { ...transport, ...changes })).rejects.toMatchObject({
    code: 'UNSUBSCRIBE_TIMEOUT',
  })
})
