/*
 * Checks the three outcomes of downloadRange: inclusive offsets, undefined where the whole file is
 * sent, and a thrown 416.
 */
import { expect, test } from 'vitest'
import { downloadRange } from './download-ranges.ts'

// The pair ending in 993 and 992 needs BigInt: as plain numbers both become 9007199254740992, so
// the reversed order would go unnoticed and end in a 416. The 250 ones make a header of 257
// characters, one over the limit.
test.each([
  ['bytes=0-', [0, 99]],
  ['bytes=10-19', [10, 19]],
  ['bytes=90-200', [90, 99]],
  ['bytes=-10', [90, 99]],
  ['bytes=-500', [0, 99]],
  [`bytes=0-${'9'.repeat(240)}`, [0, 99]],
  ['bytes=20-10', undefined],
  ['bytes=9007199254740993-9007199254740992', undefined],
  ['bytes=0-1,5-6', undefined],
  ['lines=0-1', undefined],
  ['bytes=-', undefined],
  [`bytes=${'1'.repeat(250)}-`, undefined],
])('%s of 100 bytes', (range, expected) => {
  const part = downloadRange({ range }, 100, 'r1')
  expect(part && [part.start, part.end]).toEqual(expected)
})

test.each([
  ['bytes=-0', 100],
  ['bytes=100-', 100],
  ['bytes=0-', 0],
])('%s is outside a file of %i bytes', (range, size) => {
  expect(() => downloadRange({ range }, size, 'r1')).toThrow(
    expect.objectContaining({ status: 416, code: 'RANGE_NOT_SATISFIABLE', size }),
  )
})

test('the whole file is sent if the client has a part of an earlier revision', () => {
  expect(downloadRange({ range: 'bytes=10-', ifRange: '"r0"' }, 100, 'r1')).toBeUndefined()
  expect(downloadRange({ range: 'bytes=10-', ifRange: '"r1"' }, 100, 'r1')).toEqual({ start: 10, end: 99 })
})
