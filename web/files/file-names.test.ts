import { expect, test } from 'vitest'
import type { FileItem, FileSort } from '../../shared/files/files.ts'
import { compareFiles, isUsualName, nameKey, nextCopyName } from './file-names.ts'

test.each([
  ['report.txt', ['report.txt', 'REPORT (copy).txt'], {}, 'report (copy 2).txt'],
  ['free.txt', [], {}, 'free.txt'],
  ['.env', [], { force: true }, '.env (copy)'],
  ['archive.tar.gz', [], { force: true }, 'archive.tar (copy).gz'],
  ['photos.2024', [], { force: true, whole: true }, 'photos.2024 (copy)'],
  ['Été', ['E\u0301te\u0301'], {}, 'Été (copy)'],
])('a copy of %s beside %j is %s', (name, names, options, chosen) => {
  const taken = new Set(names.map(nameKey))
  expect(nextCopyName(name, taken, options)).toBe(chosen)
  expect(taken).toContain(nameKey(chosen))
})

const item = (name: string, size: number | null) => ({ id: name, name, size }) as FileItem
const items = [item('file10', 5), item('b', null), item('file9', 5), item('C', 1)]

test.each<[FileSort, boolean, string]>([
  ['name', false, 'b C file9 file10'],
  ['name', true, 'file10 file9 C b'],
  ['size', false, 'b C file9 file10'],
  ['size', true, 'file9 file10 C b'],
])('by %s, descending %s, it is %s', (sort, descending, names) => {
  const sorted = items.toSorted((one, other) => compareFiles(one, other, sort, descending))
  expect(sorted.map(({ name }) => name).join(' ')).toBe(names)
})

test.each([
  ['a'.repeat(255), true],
  ['é'.repeat(128), false],
  ['..', false],
  ['a/b', false],
  ['a\\b', false],
  ['a\x7f', false],
  ['...', true],
])('whether %j can be a name is %s', (name, usual) => {
  expect(isUsualName(name)).toBe(usual)
})
