/*
 * Checks how buildFolderTree orders and normalizes a selection, and which selections make it
 * throw. Only paths matter here, so one empty file serves for each of them.
 */
import { expect, test } from 'vitest'
import { buildFolderTree } from './chosen-folder.ts'

const file = new File([], 'x')
/**
 * A trailing slash marks an entry without a file, so folders and files can be told apart in the
 * result.
 */
const tree = (paths: string[], folders?: string[]) =>
  buildFolderTree(
    paths.map((path) => ({ path, file })),
    folders,
  ).map(({ path, file: found }) => (found ? path : `${path}/`))

test('a chosen folder comes from the top down, with its empty folders and in the letters that mail servers know', () => {
  const chosen = ['E\u0301te\u0301/b/c.txt', 'E\u0301te\u0301/a.txt']
  expect(tree(chosen, ['E\u0301te\u0301', 'E\u0301te\u0301/empty'])).toEqual([
    'Été/',
    'Été/a.txt',
    'Été/b/',
    'Été/empty/',
    'Été/b/c.txt',
  ])
})

// In the last case, the 1,000 files also need their folder a, which makes 1,001 entries.
test.each([
  ['no folder around a file', ['a.txt'], 'including its parent directory'],
  ['two folders', ['a/x', 'b/x'], 'exactly one folder'],
  ['a file twice', ['a/\u00e9', 'a/e\u0301'], 'duplicate paths'],
  ['a file in the place of a folder', ['a/b', 'a/b/c'], 'same path'],
  ['a way out', ['a/../b'], 'unsupported name'],
  ['33 levels', [Array(33).fill('a').join('/')], '32 levels'],
  ['1,001 entries', Array.from({ length: 1000 }, (_, index) => `a/${index}`), 'up to 1,000'],
])('%s is refused', (_, paths, words) => {
  expect(() => tree(paths)).toThrow(words)
})
