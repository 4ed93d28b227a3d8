/*
 * Checks which URLs are trusted, and what requests do with redirects, error statuses, large bodies
 * and malformed JSON. The URL tests call `trustedUrl` directly. The others go through `fetchBytes`
 * or `fetchJson` with a canned fetcher, so nothing reaches the network. They share one `server`
 * entry, whose origins decide what passes.
 */
import { describe, expect, test } from 'vitest'
import type { ServerEntry } from '../config-types.ts'
import { type Fetcher, fetchBytes, fetchJson, trustedUrl } from './protocol.ts'

const server: ServerEntry = {
  id: 'mail',
  sessionUrl: 'https://mail.test/session',
  allowedOrigins: ['https://mail.test', 'http://127.0.0.1:8080'],
  allowLoopbackHttp: true,
}

/** A fetcher that returns the responses in order, the last one again and again. */
function respondWith(...responses: (Response | (() => Response))[]) {
  const urls: string[] = []
  const fetcher: Fetcher = async (url) => {
    urls.push(url)
    // The last entry stays in the list. A body can be read only once, so an entry that has to
    // serve several requests with a body must be a function.
    const next = responses.length > 1 ? responses.shift()! : responses[0]!
    return typeof next === 'function' ? next() : next
  }
  return { fetcher, urls }
}

const redirect = (location?: string) => () =>
  new Response(null, { status: 307, headers: location === undefined ? {} : { location } })

describe('trusted URLs', () => {
  // An undefined code means that the URL comes back unchanged. Origins include the port, so 8443
  // fails, as does loopback without 8080. "/relative" has no base here and cannot be parsed.
  test.each([
    ['https://mail.test/api?x=1', undefined],
    ['http://127.0.0.1:8080/api', undefined],
    ['https://user@mail.test/', 'UNTRUSTED_ENDPOINT'],
    ['https://mail.test/#part', 'UNTRUSTED_ENDPOINT'],
    ['https://mail.test:8443/', 'UNTRUSTED_ENDPOINT'],
    ['http://127.0.0.1/', 'UNTRUSTED_ENDPOINT'],
    ['/relative', 'INVALID_ENDPOINT'],
  ])('%s', (url, code) => {
    const check = () => trustedUrl(server, url)
    if (code) expect(check).toThrow(expect.objectContaining({ code }))
    else expect(check()).toBe(url)
  })

  // Both have the same code, but the advice depends on the scheme: HTTPS is only missing from the
  // list, while plain HTTP to a host other than loopback cannot be allowed there.
  test.each([
    ['https://jmap.mail.test/', 'add it to allowedOrigins'],
    ['http://mail.test/', 'Tavro needs https://'],
  ])('the log says how to correct %s', (url, advice) => {
    const logMessage = expect.stringContaining(advice)
    expect(() => trustedUrl(server, url)).toThrow(expect.objectContaining({ logMessage }))
  })

  test('plain HTTP has to be allowed in the settings of the server', () => {
    // The origin is still in `allowedOrigins`, so the setting alone causes the failure.
    expect(() => trustedUrl({ ...server, allowLoopbackHttp: false }, 'http://127.0.0.1:8080/')).toThrow()
  })
})

describe('requests', () => {
  test('follow four redirects to trusted origins, but not five', async () => {
    // Locations are resolved against the address that sent them: "c" from /b becomes /c. The fifth
    // request, to /e, is the last one permitted.
    const { fetcher, urls } = respondWith(
      redirect('/b'),
      redirect('c'),
      redirect('/d'),
      redirect('/e'),
      new Response('done'),
    )
    expect(String(await fetchBytes(server, 'https://mail.test/a/', {}, fetcher))).toBe('done')
    expect(urls.at(-1)).toBe('https://mail.test/e')
    // The same redirect is returned to all five requests, which uses up the loop.
    await expect(
      fetchBytes(server, 'https://mail.test/', {}, respondWith(redirect('/')).fetcher),
    ).rejects.toMatchObject({
      code: 'REDIRECT_LOOP',
    })
  })

  test('never send their credentials to another host', async () => {
    const { fetcher, urls } = respondWith(redirect('https://elsewhere.test/'))
    await expect(fetchBytes(server, 'https://mail.test/', {}, fetcher)).rejects.toMatchObject({
      code: 'UNTRUSTED_ENDPOINT',
    })
    // The new address is checked before anything is sent to it.
    expect(urls).toHaveLength(1)
  })

  test('are not redirected if they write', async () => {
    // The target is a trusted origin, so it is the method that matters.
    const { fetcher, urls } = respondWith(redirect('/'))
    await expect(fetchBytes(server, 'https://mail.test/', { method: 'POST' }, fetcher)).rejects.toMatchObject({
      code: 'POST_REDIRECT',
      logMessage: expect.stringContaining('Correct its public address'),
    })
    expect(urls).toHaveLength(1)
  })

  // 304 is not among the redirect statuses, so it ends as an ordinary upstream error.
  test.each([
    [402, { status: 401, code: 'AUTH_REQUIRED' }],
    [403, { status: 401, code: 'AUTH_REQUIRED' }],
    [429, { status: 429, code: 'RATE_LIMITED' }],
    [404, { status: 502, code: 'UPSTREAM_ERROR', upstreamStatus: 404 }],
    [304, { status: 502, code: 'UPSTREAM_ERROR', upstreamStatus: 304 }],
  ])('fail with status %i', async (status, failure) => {
    const { fetcher } = respondWith(new Response(null, { status }))
    await expect(fetchBytes(server, 'https://mail.test/', {}, fetcher)).rejects.toMatchObject(failure)
  })

  test('accept a response of exactly the maximum size', async () => {
    const body = (size: number) => respondWith(new Response(Buffer.alloc(size))).fetcher
    // This is the default limit, 10 × 1024 × 1024 bytes. One byte more fails while the body is
    // read.
    expect(await fetchBytes(server, 'https://mail.test/', {}, body(10_485_760))).toHaveLength(10_485_760)
    await expect(fetchBytes(server, 'https://mail.test/', {}, body(10_485_761))).rejects.toMatchObject({
      code: 'RESPONSE_TOO_LARGE',
    })
  })

  // Decoding the buffer keeps the mark, and `JSON.parse` does not accept it as white space.
  test('reject JSON after a byte order mark', async () => {
    await expect(
      fetchJson(server, 'https://mail.test/', {}, respondWith(new Response('\ufeff{}')).fetcher),
    ).rejects.toMatchObject({ code: 'INVALID_RESPONSE' })
  })
})
