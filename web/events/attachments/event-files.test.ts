/*
 * Checks the upload limit and the size labels around the values where their results change.
 */
import { expect, test } from 'vitest'
import { attachmentSizeLabel, checkFiles } from './event-files.ts'

test('rejects files that are too large or empty, and accepts the others', () => {
  const file = (name: string, size: number) => ({ name, size }) as File
  // One byte over the limit is rejected, while exactly 26,214,400 bytes (25 × 1,048,576) are
  // accepted.
  const [large, empty, fits] = [file('film', 26_214_401), file('note', 0), file('plan', 26_214_400)]
  expect(checkFiles([empty, large, fits])).toEqual({ accepted: [fits], error: 'film is over 25 MB. note is empty.' })
})

test.each([
  [null, ''],
  [1023, '1023 B'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.0 MB'],
  [10_485_760, '10 MB'],
])('formats %s bytes as "%s"', (bytes, label) => {
  expect(attachmentSizeLabel(bytes)).toBe(label)
})
