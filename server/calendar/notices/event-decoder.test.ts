/*
 * Feeds text chunks to a decoder and compares the completed events with the expected ones, first
 * for valid streams and then for input just beyond each limit.
 */
import { expect, test } from 'vitest'
import { EventDecoder } from './event-decoder.ts'

/**
 * Uses a new decoder for each call, so that only chunks of the same call can continue a line or an
 * event.
 */
function read(...chunks: string[]): string[] {
  const events = new EventDecoder()
  return chunks.flatMap((chunk) => events.push(chunk)).map(({ event, data }) => `${event}: ${data}`)
}

test.each<[string, string[], string[]]>([
  ['all kinds of line breaks', ['event: a\rdata: 1\n\r\ndata:2\r\r'], ['a: 1', 'message: 2']],
  ['a line break in two chunks', ['data: 1\r', '\ndata: 2\r', '\n\r', '\n'], ['message: 1\n2']],
  ['a line in two chunks', ['da', 'ta: 1\n', '\n'], ['message: 1']],
  ['a field without a value, and a value that starts with a space', ['data\ndata:  x\n\n'], ['message: \n x']],
  [
    'events between comments, other fields and events without data',
    [': hi\nid: 1\nevent: a\n\ndata: 1\n\n'],
    ['message: 1'],
  ],
  ['no incomplete event', ['data: 1\n'], []],
])('reads %s', (_, chunks, expected) => {
  expect(read(...chunks)).toEqual(expected)
})

// One character over 32,768, two allowed lines that make 64,002 together, and 1001 events against
// 1000.
test.each([
  ['line', 'x'.repeat(32_769)],
  ['event', `data: ${'x'.repeat(32_000)}\n`.repeat(2)],
  ['one chunk', 'data\n\n'.repeat(1001)],
])('throws if there is too much for one %s', (bound, chunk) => {
  expect(() => read(chunk)).toThrow(bound)
})
