/*
 * Runs the body readers on in-memory streams in place of HTTP requests. The slow uploads are
 * written piece by piece under a fake clock, and end in a length or a failure code. The large
 * files use real time, since their content goes through a temporary file.
 */
import type { IncomingMessage } from 'node:http'
import { PassThrough } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readFileBody, receiveFile } from './body.ts'
import type { SignedInExchange } from './route.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

const SECOND = 1000
const MEGABYTE = 1_048_576

// Time runs out 30 s after the last data, or 30 s after the time the bytes would take at 8192 per
// second, if that is earlier. Pieces of 1000 bytes add about 122 ms each, so that upload fails
// soon after 30 s. Pieces of 256 KiB add 32 s but arrive every 10 s.
test.each([
  ['accepts a photo over 200 kbit/s', 10 * SECOND, 32, MEGABYTE / 4, 8 * MEGABYTE],
  ['closes a stalled connection', 60 * SECOND, 2, MEGABYTE, 'BODY_TIMEOUT'],
  ['closes a connection that delivers almost nothing', 10 * SECOND, 100, 1000, 'BODY_TIMEOUT'],
])('%s', async (_, pause, pieces, pieceSize, expected) => {
  const request = Object.assign(new PassThrough({ highWaterMark: MEGABYTE }), { headers: {} })
  const read = readFileBody(request as unknown as IncomingMessage, 16 * MEGABYTE, () => new Error() as never).then(
    ({ length }) => length,
    ({ code }) => code,
  )
  for (let piece = 0; piece < pieces; piece++) {
    request.write(Buffer.alloc(pieceSize))
    await vi.advanceTimersByTimeAsync(pause)
  }
  request.end()
  expect(await read).toBe(expected)
})

test('returns a large file unchanged, and rejects one that is too large or incomplete', async () => {
  vi.useRealTimers()
  const session = { server: { id: 'home' }, jmap: { username: 'anna' } }
  const file = Buffer.from(Array.from({ length: 5 * MEGABYTE }, (_, index) => (index * 7919) >> 5))
  // Without a declared length, `receiveFile` takes the limit as the size. Both limits are above
  // `SMALL_FILE_SIZE`, so the content goes to disk.
  const send = (limit: number, finish: (request: PassThrough) => void) => {
    const request = Object.assign(new PassThrough(), { headers: {} })
    const exchange = { session, request } as unknown as SignedInExchange
    request.on('error', () => {}).write(file)
    finish(request)
    return receiveFile(exchange, limit, () => new Error('too large') as never)
  }
  expect((await send(6 * MEGABYTE, (request) => request.end())).equals(file)).toBe(true)
  await expect(send(4 * MEGABYTE, (request) => request.end())).rejects.toThrow('too large')
  // The stream is already destroyed when reading begins, so the check of `request.destroyed`
  // rejects it.
  await expect(send(6 * MEGABYTE, (request) => request.destroy())).rejects.toMatchObject({ code: 'INVALID_BODY' })
})
