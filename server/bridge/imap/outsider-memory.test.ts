/*
 * Checks two protections against outsiders' servers: that slow parsing on many streams still lets
 * timers run, and that memory pressure closes just enough connections, largest receivers first.
 */
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import type { ImapFlow } from 'imapflow'
import { expect, test, vi } from 'vitest'
import { limitInput } from './limit-input.ts'
import { freeMemory, watchOutsiderConnection } from './outsider-memory.ts'

test("parsing the input of many outsiders' servers doesn't block other requests", async () => {
  const streams = Array.from({ length: 40 }, () => {
    const streamer = new PassThrough()
    // Stands in for a slow parser by holding the thread for at least 1 ms per chunk. Forty chunks
    // handled without a pause would take 40 ms, in which the interval below could not fire.
    streamer._transform = (_, __, done) => {
      const start = performance.now()
      while (performance.now() - start < 1);
      done()
    }
    limitInput({ streamer } as unknown as ImapFlow, true)()
    return streamer
  })
  let turns = 0
  const others = setInterval(() => turns++, 0)
  await Promise.all(streams.map((stream) => new Promise((resolve) => stream.write(Buffer.alloc(20_480), resolve))))
  clearInterval(others)
  expect(turns).toBeGreaterThan(20)
})

test('closes the connections that have received the most when memory runs low', () => {
  const connections = [10, 500, 300, 20].map((received) =>
    Object.assign(new EventEmitter(), { stats: () => ({ received: received * 1e6, sent: 0 }), close: vi.fn() }),
  )
  for (const connection of connections) watchOutsiderConnection(connection as unknown as ImapFlow)
  const memory = vi.spyOn(process, 'memoryUsage')
  const areClosed = (arrayBuffers: number) => {
    memory.mockReturnValue({ rss: 0, heapTotal: 0, heapUsed: 1e8, external: 0, arrayBuffers })
    freeMemory()
    return connections.map(({ close }) => close.mock.calls.length > 0)
  }
  expect(areClosed(6e8)).toEqual([false, false, false, false])
  // 1.5e9 bytes in use exceed the limit by about 695 MB. Closing the 500 MB connection leaves 195
  // MB, the 300 MB one covers that, and the loop stops.
  expect(areClosed(14e8)).toEqual([false, true, true, false])
  memory.mockRestore()
  // The mocked `close` emits nothing, so the module's shared set is emptied here, which also stops
  // its timer.
  for (const connection of connections) connection.emit('close')
})
