/*
 * Checks the order, the normalized names and the refusals of buildFolderTree. It works on paths
 * alone, with one empty file as the content of each.
 */
import { expect, test } from 'vitest'
import { buildFolderTree } from './folder-tree.ts'

const file = new File([], 'x')
const tree = (paths: string[], folders?: string[]) =>
  buildFolderTree(
    paths.map((path) => ({ path, file })),
    folders,
  ).map(({ path, file: child }) => (child ? path : `${path}/`))

test('builds a tree with empty folders and normalized names, starting with the root', () => {
  // Here each accent is a character of its own, while the expected names have composed letters.
  const paths = ['E\u0301te\u0301/b/c.txt', 'E\u0301te\u0301/a.txt']
  expect(tree(paths, ['E\u0301te\u0301', 'E\u0301te\u0301/empty'])).toEqual([
    'Été/',
    'Été/a.txt',
    'Été/b/',
    'Été/empty/',
    'Été/b/c.txt',
  ])
})

// The two spellings of a/é differ until they are normalized, and then collide. In the next case
// a/b is already a file when a/b/c needs it as a folder.
test.each([
  ['a file without a folder', ['a.txt'], 'including its parent directory'],
  ['two folders', ['a/x', 'b/x'], 'exactly one folder'],
  ['the same file twice', ['a/\u00e9', 'a/e\u0301'], 'duplicate paths'],
  ['a file and a folder with the same path', ['a/b', 'a/b/c'], 'same path'],
  ['a path outside the folder', ['a/../b'], 'unsupported name'],
  ['33 levels', [Array(33).fill('a').join('/')], '32 levels'],
  ['1,001 entries', Array.from({ length: 1000 }, (_, index) => `a/${index}`), 'up to 1,000'],
])('rejects %s', (_, paths, message) => {
  expect(() => tree(paths)).toThrow(message)
})
