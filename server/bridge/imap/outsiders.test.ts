/*
 * Simulates many busy lines and then a full memory, to see that other work gets its turns and that
 * cutting lines stops as soon as enough is freed.
 */
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import type { ImapFlow } from 'imapflow'
import { expect, test, vi } from 'vitest'
import { boundInput } from './bounded-input.ts'
import { makeRoom, watchOutsider } from './outsiders.ts'

test('however many servers people have named, reading what they say leaves turns to everybody else', async () => {
  const lines = Array.from({ length: 40 }, () => {
    const streamer = new PassThrough()
    streamer._transform = (_, __, done) => {
      const start = performance.now()
      while (performance.now() - start < 1);
      done()
    }
    boundInput({ streamer } as unknown as ImapFlow, true)()
    return streamer
  })
  let turns = 0
  // Counts how often the event loop gets round to timers while the writes are pending; it would
  // hardly rise if all chunks were worked off in a row.
  const others = setInterval(() => turns++, 0)
  await Promise.all(lines.map((line) => new Promise((resolve) => line.write(Buffer.alloc(20_480), resolve))))
  clearInterval(others)
  expect(turns).toBeGreaterThan(20)
})

test('when the memory fills, those lines are cut that have brought most', () => {
  const lines = [10, 500, 300, 20].map((received) =>
    Object.assign(new EventEmitter(), { stats: () => ({ received: received * 1e6, sent: 0 }), close: vi.fn() }),
  )
  for (const line of lines) watchOutsider(line as unknown as ImapFlow)
  const memory = vi.spyOn(process, 'memoryUsage')
  const isCut = (arrayBuffers: number) => {
    // Only `heapUsed` and `arrayBuffers` count towards the limit. With 6e8 the sum is 7e8, below
    // 805,306,368, so nothing is cut.
    memory.mockReturnValue({ rss: 0, heapTotal: 0, heapUsed: 1e8, external: 0, arrayBuffers })
    makeRoom()
    // Calls add up over both rounds, so the first must cut nothing for the second result to be its
    // own.
    return lines.map(({ close }) => close.mock.calls.length > 0)
  }
  expect(isCut(6e8)).toEqual([false, false, false, false])
  expect(isCut(14e8)).toEqual([false, true, true, false])
  memory.mockRestore()
  for (const line of lines) line.emit('close')
})
