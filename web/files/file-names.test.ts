/*
 * Checks copy names, sort order and portable names with tables of cases that call the functions
 * directly.
 */
import { expect, test } from 'vitest'
import type { FileItem, FileSort } from '../../shared/files/files.ts'
import { compareFiles, isPortableName, nameKey, nextCopyName } from './file-names.ts'

test.each([
  ['report.txt', ['report.txt', 'REPORT (copy).txt'], {}, 'report (copy 2).txt'],
  ['free.txt', [], {}, 'free.txt'],
  ['.env', [], { force: true }, '.env (copy)'],
  ['archive.tar.gz', [], { force: true }, 'archive.tar (copy).gz'],
  ['photos.2024', [], { force: true, ignoreExtension: true }, 'photos.2024 (copy)'],
  ['Été', ['E\u0301te\u0301'], {}, 'Été (copy)'],
])('copies %s next to %j as %s', (name, names, options, copyName) => {
  // The set holds keys, not names. "REPORT (copy).txt" becomes "report (copy).txt", so the first
  // case finds copy 1 taken and ends at copy 2.
  const usedKeys = new Set(names.map(nameKey))
  expect(nextCopyName(name, usedKeys, options)).toBe(copyName)
  // The result must be reserved, or two copies made in a row could get the same name.
  expect(usedKeys).toContain(nameKey(copyName))
})

const item = (name: string, size: number | null) => ({ id: name, name, size }) as FileItem
/**
 * Two items have size 5, so their names decide, in ascending order whichever way the sizes are
 * sorted.
 */
const items = [item('file10', 5), item('b', null), item('file9', 5), item('C', 1)]

test.each<[FileSort, boolean, string]>([
  ['name', false, 'b C file9 file10'],
  ['name', true, 'file10 file9 C b'],
  ['size', false, 'b C file9 file10'],
  ['size', true, 'file9 file10 C b'],
])('sorts by %s, descending %s: %s', (sort, descending, names) => {
  const sorted = items.toSorted((one, other) => compareFiles(one, other, sort, descending))
  expect(sorted.map(({ name }) => name).join(' ')).toBe(names)
})

// The limit counts bytes: 128 times "é" is 256 bytes in UTF-8, one too many.
test.each([
  ['a'.repeat(255), true],
  ['é'.repeat(128), false],
  ['..', false],
  ['a/b', false],
  ['a\\b', false],
  ['a\x7f', false],
  ['...', true],
])('allows %j as a name: %s', (name, expected) => {
  expect(isPortableName(name)).toBe(expected)
})
