import { describe, expect, test } from 'vitest'
import type { ServerEntry } from '../config-types.ts'
import { type Fetcher, fetchBytes, fetchJson, trustedUrl } from './protocol.ts'

const server: ServerEntry = {
  id: 'mail',
  sessionUrl: 'https://mail.test/session',
  allowedOrigins: ['https://mail.test', 'http://127.0.0.1:8080'],
  allowLoopbackHttp: true,
}

/** Answers in order and keeps what was asked. */
function answers(...responses: (Response | (() => Response))[]) {
  const asked: string[] = []
  const fetcher: Fetcher = async (url) => {
    asked.push(url)
    const next = responses.length > 1 ? responses.shift()! : responses[0]!
    return typeof next === 'function' ? next() : next
  }
  return { fetcher, asked }
}

const redirect = (location?: string) => () =>
  new Response(null, { status: 307, headers: location === undefined ? {} : { location } })

describe('trusted addresses', () => {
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

  test('plain http needs the switch of its server', () => {
    expect(() => trustedUrl({ ...server, allowLoopbackHttp: false }, 'http://127.0.0.1:8080/')).toThrow()
  })
})

describe('requests', () => {
  test('follow four redirects inside the trusted origins, not five', async () => {
    const { fetcher, asked } = answers(
      redirect('/b'),
      redirect('c'),
      redirect('/d'),
      redirect('/e'),
      new Response('done'),
    )
    expect(String(await fetchBytes(server, 'https://mail.test/a/', {}, fetcher))).toBe('done')
    expect(asked.at(-1)).toBe('https://mail.test/e')
    await expect(fetchBytes(server, 'https://mail.test/', {}, answers(redirect('/')).fetcher)).rejects.toMatchObject({
      code: 'REDIRECT_LOOP',
    })
  })

  test('never carry their credentials to another host', async () => {
    const { fetcher, asked } = answers(redirect('https://elsewhere.test/'))
    await expect(fetchBytes(server, 'https://mail.test/', {}, fetcher)).rejects.toMatchObject({
      code: 'UNTRUSTED_ENDPOINT',
    })
    expect(asked).toHaveLength(1)
  })

  test('are not repeated when a write is redirected', async () => {
    const { fetcher, asked } = answers(redirect('/'))
    await expect(fetchBytes(server, 'https://mail.test/', { method: 'POST' }, fetcher)).rejects.toMatchObject({
      code: 'POST_REDIRECT',
    })
    expect(asked).toHaveLength(1)
  })

  test.each([
    [402, { status: 401, code: 'AUTH_REQUIRED' }],
    [403, { status: 401, code: 'AUTH_REQUIRED' }],
    [429, { status: 429, code: 'RATE_LIMITED' }],
    [404, { status: 502, code: 'UPSTREAM_ERROR', upstreamStatus: 404 }],
    [304, { status: 502, code: 'UPSTREAM_ERROR', upstreamStatus: 304 }],
  ])('an answer %i', async (status, failure) => {
    const { fetcher } = answers(new Response(null, { status }))
    await expect(fetchBytes(server, 'https://mail.test/', {}, fetcher)).rejects.toMatchObject(failure)
  })

  test('take an answer of exactly the limit', async () => {
    const body = (size: number) => answers(new Response(Buffer.alloc(size))).fetcher
    expect(await fetchBytes(server, 'https://mail.test/', {}, body(10_485_760))).toHaveLength(10_485_760)
    await expect(fetchBytes(server, 'https://mail.test/', {}, body(10_485_761))).rejects.toMatchObject({
      code: 'RESPONSE_TOO_LARGE',
    })
  })

  test('refuse JSON behind a byte-order mark', async () => {
    await expect(
      fetchJson(server, 'https://mail.test/', {}, answers(new Response('\ufeff{}')).fetcher),
    ).rejects.toMatchObject({ code: 'INVALID_RESPONSE' })
  })
})
