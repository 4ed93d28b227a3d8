/*
 * Checks what `reportedFetcher` writes to the log when a request fails, and that a local failure
 * passes through silently. The wrapped fetchers are stubs, and `console.error` is replaced by a
 * spy, which is restored at the end of each test.
 */
import { expect, test, vi } from 'vitest'
import { Failure } from '../lib/failure.ts'
import { reportedFetcher } from './reported-fetcher.ts'

/**
 * Imitates `fetch`, which hides the actual reason in the `cause` of a TypeError.
 */
const failing = (cause: object) => async () => {
  throw new TypeError('fetch failed', { cause })
}

test('what cannot be read here is no trouble of the mail server', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  const damaged = new Failure(503, 'FILE_STAGE_STORAGE', 'Not readable.')
  const ask = reportedFetcher(failing(damaged), () => 'The mail server')
  // The caller gets the inner failure itself, not the TypeError around it.
  await expect(ask('https://mail.test/upload', {})).rejects.toBe(damaged)
  expect(told).not.toHaveBeenCalled()
  told.mockRestore()
})

test('each trouble with a mail server is told once a minute, without the address that was asked for', async () => {
  vi.useFakeTimers()
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Each call wraps its fetcher anew, so the limit of one message a minute cannot depend on the
  // wrapper.
  const ask = async (answer: () => Promise<Response>) =>
    reportedFetcher(answer, () => 'The mail server')('https://mail.test/jmap?token=secret', {}).catch(() => {})

  await ask(failing({ code: 'ECONNREFUSED' }))
  await ask(failing({ code: 'ECONNREFUSED' }))
  await ask(failing({ code: 'ECONNRESET' }))
  await ask(failing({ code: 'SELF_SIGNED_CERT_IN_CHAIN' }))
  await ask(async () => new Response('', { status: 503 }))
  await ask(async () => new Response('', { status: 401 }))
  // With the minute over, the same refusal is told again.
  vi.advanceTimersByTime(60_000)
  await ask(failing({ code: 'ECONNREFUSED' }))

  expect(told.mock.calls.flat()).toEqual([
    'The mail server at https://mail.test refuses connections.',
    expect.stringContaining('NODE_USE_SYSTEM_CA=1'),
    'The mail server at https://mail.test answers with status 503.',
    'The mail server at https://mail.test refuses connections.',
  ])
  vi.useRealTimers()
  told.mockRestore()
})
