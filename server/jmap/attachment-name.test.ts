/*
 * Checks that names from messages and titles become valid file names of at most 180 characters,
 * and that huge input doesn't slow this down.
 */
import { expect, test } from 'vitest'
import { attachmentName, titleToFileName } from './attachment-name.ts'

test.each([
  ['../../etc/passwd', 'passwd'],
  ['C:\\mail\\a?.txt', 'a_.txt'],
  ['C:/mail/a.txt', 'a.txt'],
  ['Invoice 12/2026.pdf', 'Invoice 12_2026.pdf'],
  ['COM1.txt', '_COM1.txt'],
  ['con', '_con'],
  ['console', 'console'],
  ['', 'Attachment'],
  [' ... ', 'Attachment'],
  ['invoice\u202egpj.exe', 'invoice_gpj.exe'],
  ['\u{1f4ce}'.repeat(200), '\u{1f4ce}'.repeat(180)],
  [`${'a'.repeat(213)}.txt`, `${'a'.repeat(176)}.txt`],
  [`${'a'.repeat(213)}. The last sentence of a title`, `${'a'.repeat(180)}`],
])('%j becomes %j', (name, safeName) => {
  expect(attachmentName(name)).toBe(safeName)
})

// Taken as a path, this title would shrink to "26)". Its slashes become underscores first, and
// then the leading dot is dropped.
test('keeps all of a title with slashes', () => {
  expect(titleToFileName('./. Meyer (12 O 345/26)')).toBe('_. Meyer (12 O 345_26)')
})

test('handles a name of 20 MB quickly', () => {
  const start = performance.now()
  // Only the last 10,000 characters are processed; 176 underscores and ".txt" make 180.
  expect(attachmentName(`${'"'.repeat(20_000_000)}.txt`)).toBe(`${'_'.repeat(176)}.txt`)
  expect(performance.now() - start).toBeLessThan(500)
})
