/*
 * Checks which failures `loggingFetcher` reports to the operator and which it passes on silently.
 * Stubs stand in for the real fetcher, and a spy on `console.error` collects the lines written.
 */
import { expect, test, vi } from 'vitest'
import { Failure } from '../lib/failure.ts'
import { loggingFetcher } from './logging-fetcher.ts'

/**
 * Imitates `fetch` in Node.js, which puts the network error into the `cause` of a `TypeError`.
 */
const failing = (cause: object) => async () => {
  throw new TypeError('fetch failed', { cause })
}

test('does not blame the mail server if the file to upload cannot be read', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const damaged = new Failure(503, 'FILE_STAGE_STORAGE', 'Not readable.')
  const send = loggingFetcher(failing(damaged), () => 'The mail server')
  // `toBe` requires the very `Failure` from `cause`, not the `TypeError` around it.
  await expect(send('https://mail.test/upload', {})).rejects.toBe(damaged)
  expect(log).not.toHaveBeenCalled()
  log.mockRestore()
})

test('does not take the rejection of a blocked IP address for a wrong password', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const headers = { authorization: 'Basic eDp5' }
  // The status depends on `init` because a 403 makes `loggingFetcher` ask again without headers.
  // 403 and then 401 means that only this user is refused, so the first response is returned; 403
  // twice counts as a blocked address.
  const send = (respond: (init: RequestInit) => number) =>
    loggingFetcher(
      async (_, init) => new Response('', { status: respond(init) }),
      () => 'The mail server',
    )('https://mail.test/jmap', { headers })
  // The user has no permission to sign in.
  await expect(send((init) => (init.headers ? 403 : 401))).resolves.toMatchObject({ status: 403 })
  expect(log).not.toHaveBeenCalled()
  await expect(send(() => 403)).rejects.toMatchObject({ cause: { code: 'ADDRESS_BLOCKED' } })
  expect(log.mock.calls.flat()).toEqual([expect.stringContaining('has blocked the IP address')])
  log.mockRestore()
})

test('logs each problem once a minute, without the path of the request', async () => {
  vi.useFakeTimers()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const send = async (respond: () => Promise<Response>) =>
    loggingFetcher(respond, () => 'The mail server')('https://mail.test/jmap?token=secret', {}).catch(() => {})

  await send(failing({ code: 'ECONNREFUSED' }))
  await send(failing({ code: 'ECONNREFUSED' }))
  await send(failing({ code: 'ECONNRESET' }))
  // A `port` marks a connection that failed before the request was sent, which is logged whatever
  // the code.
  await send(failing({ code: 'ECONNRESET', port: 443 }))
  await send(failing({ code: 'SELF_SIGNED_CERT_IN_CHAIN' }))
  await send(async () => new Response('', { status: 503 }))
  await send(async () => new Response('', { status: 401 }))
  // A 413 in JSON comes from the mail server itself, so only the HTML one below is put down to a
  // proxy.
  await send(async () => Response.json({ limit: 'maxSizeUpload' }, { status: 413 }))
  await send(async () => new Response('<html>', { status: 413 }))
  // Once the minute is over, the same refusal is logged again, hence the repeated last line below.
  vi.advanceTimersByTime(60_000)
  await send(failing({ code: 'ECONNREFUSED' }))

  expect(log.mock.calls.flat()).toEqual([
    'The mail server at https://mail.test refuses connections.',
    expect.stringContaining('closes connections'),
    expect.stringContaining('NODE_USE_SYSTEM_CA=1'),
    'The mail server at https://mail.test responds with status 503.',
    expect.stringContaining('client_max_body_size'),
    'The mail server at https://mail.test refuses connections.',
  ])
  vi.useRealTimers()
  log.mockRestore()
})
