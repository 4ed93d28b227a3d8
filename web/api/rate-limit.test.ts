/*
 * Takes retryAfterRateLimit through an offline period on a test clock, once for each error code
 * that counts as an offline failure.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { TestClock } from '../lib/test-clock.ts'
import { retryAfterRateLimit } from './rate-limit.ts'
import { ApiError } from './request.ts'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['a request', 503, 'CONNECTION_FAILED'],
  ['an upload', 408, 'FILE_UPLOAD_INTERRUPTED'],
])('%s that failed while the device was offline is repeated once it is online', async (_, status, code) => {
  vi.stubGlobal('navigator', { onLine: false })
  const clock = new TestClock()
  const send = vi
    .fn()
    .mockRejectedValueOnce(new ApiError(status, code, code))
    .mockResolvedValue('done')
  const result = retryAfterRateLimit({ stop: new AbortController().signal, clock, setStatus: () => {} }, '', send)
  // While offline, the loop only checks the connection every 2000 ms, so a minute passes without a
  // second request. One more interval is enough to notice the change.
  await clock.advance(60_000)
  expect(send).toHaveBeenCalledOnce()
  vi.stubGlobal('navigator', { onLine: true })
  await clock.advance(2000)
  expect(await result).toBe('done')
})
