import { expect, test } from 'vitest'
import { EventDecoder } from './event-decoder.ts'

function read(...pieces: string[]): string[] {
  const events = new EventDecoder()
  return pieces.flatMap((piece) => events.push(piece)).map(({ event, data }) => `${event}: ${data}`)
}

test.each<[string, string[], string[]]>([
  ['every kind of line end', ['event: a\rdata: 1\n\r\ndata:2\r\r'], ['a: 1', 'message: 2']],
  ['a line end in two pieces', ['data: 1\r', '\ndata: 2\r', '\n\r', '\n'], ['message: 1\n2']],
  ['a line in two pieces', ['da', 'ta: 1\n', '\n'], ['message: 1']],
  ['a field without a value, and one with a space of its own', ['data\ndata:  x\n\n'], ['message: \n x']],
  ['comments, other fields, and events without data', [': hi\nid: 1\nevent: a\n\ndata: 1\n\n'], ['message: 1']],
  ['nothing that is not ended', ['data: 1\n'], []],
])('reads %s', (_, pieces, expected) => {
  expect(read(...pieces)).toEqual(expected)
})

test.each([
  ['line', 'x'.repeat(32_769)],
  ['event', `data: ${'x'.repeat(32_000)}\n`.repeat(2)],
  ['one chunk', 'data\n\n'.repeat(1001)],
])('is bounded: too long for one %s', (bound, piece) => {
  expect(() => read(piece)).toThrow(bound)
})
