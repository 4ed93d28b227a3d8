import type { IncomingMessage } from 'node:http'
import { PassThrough } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readFileBody } from './body.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

const SECOND = 1000
const MEGABYTE = 1_048_576

test.each([
  ['a slow line takes its time', 10 * SECOND, 10, 10 * MEGABYTE],
  ['a line that stands still is given up', 60 * SECOND, 2, 'BODY_TIMEOUT'],
])('%s', async (_, pause, pieces, expected) => {
  const request = Object.assign(new PassThrough({ highWaterMark: MEGABYTE }), { headers: {} })
  const read = readFileBody(request as unknown as IncomingMessage, 16 * MEGABYTE, () => new Error() as never).then(
    ({ length }) => length,
    ({ code }) => code,
  )
  for (let piece = 0; piece < pieces; piece++) {
    request.write(Buffer.alloc(MEGABYTE))
    await vi.advanceTimersByTimeAsync(pause)
  }
  request.end()
  expect(await read).toBe(expected)
})
