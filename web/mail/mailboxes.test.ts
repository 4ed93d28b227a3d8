/*
 * Checks how a flat list of folders becomes an ordered tree with labels, collapsed branches and
 * menu entries. The folders come from a helper that uses the name as the id, so a parent is given
 * by its name. Trees are compared as outlines in which each leading dash stands for one level.
 */
import { expect, test } from 'vitest'
import type { MailFolder } from '../api/source.ts'
import {
  flattenMailboxTree,
  mailboxDescendants,
  mailboxMenuItems,
  otherLabels,
  visibleMailboxRows,
} from './mailboxes.ts'

/**
 * Renaming and deleting are allowed for every folder made here, so a missing menu entry has a
 * reason other than these rights.
 */
function folder(name: string, parentId: string | null = null, role: string | null = null, originKey?: string) {
  return { id: name, name, parentId, role, originKey, myRights: { mayRename: true, mayDelete: true } } as MailFolder
}
const outline = (rows: { box: MailFolder; depth: number }[]) =>
  rows.map(({ box, depth }) => '-'.repeat(depth) + box.name)

test.each([
  [
    'special folders first, then by name in natural order',
    [
      folder('Trash', null, 'trash'),
      folder('b'),
      folder('Important', null, 'important'),
      folder('A 10'),
      folder('a 2'),
      folder('Inbox', null, 'inbox'),
    ],
    ['Inbox', 'Trash', 'Important', 'a 2', 'A 10', 'b'],
  ],
  [
    'folders with a missing parent are at the top level, and circular ones are listed once',
    [folder('x', 'gone'), folder('loop 2', 'loop 1'), folder('loop 1', 'loop 2'), folder('y', 'x')],
    ['x', '-y', 'loop 1', '-loop 2'],
  ],
  [
    'grouped by account',
    [folder('All', null, 'inbox'), folder('z', null, null, 'one'), folder('Inbox', null, 'inbox', 'two')],
    ['All', 'z', 'Inbox'],
  ],
])('%s', (_, folders, expected) => {
  // In the circular case each folder is the parent of the other. The outline starts with "loop 1",
  // although it comes second in the input.
  expect(outline(flattenMailboxTree(folders))).toEqual(expected)
})

test('folders with the same name are labeled with their parent', () => {
  // With the name alone as the id, the two folders called "Court" would be the same one, so the id
  // includes the parent.
  const subfolder = (name: string, parentId: string) => ({ ...folder(name, parentId), id: `${parentId}/${name}` })
  const folders = [
    folder('Ito'),
    folder('Weiss'),
    subfolder('Court', 'Ito'),
    subfolder('Court', 'Weiss'),
    folder('Tax'),
  ]
  const labels = flattenMailboxTree([...folders, subfolder('Fees', 'Ito')]).map(({ label }) => label)
  // Only the repeated name gets its parent in parentheses. "Fees" is a subfolder as well but stays
  // as it is.
  expect(labels).toEqual(['Ito', 'Court (Ito)', 'Fees', 'Tax', 'Weiss', 'Court (Weiss)'])
})

test('a collapsed folder hides its subfolders and shows that it has some', () => {
  const folders = [folder('a'), folder('b', 'a'), folder('c', 'b'), folder('d')]
  // Collapsing "a" hides "b" and also "c", which is two levels down. "d" is in the set too, but
  // has no subfolders to report.
  const rows = visibleMailboxRows(folders, new Set(['a', 'd']))
  expect(rows.map(({ box, hasChildren }) => [box.name, hasChildren])).toEqual([
    ['a', true],
    ['d', false],
  ])
  // The folder itself is part of the result.
  expect([...mailboxDescendants(folders, 'b')]).toEqual(['b', 'c'])
})

test("the menu offers what the folder's rights allow", () => {
  const labels = (box: MailFolder) => mailboxMenuItems(box, false, () => {}).map(({ label }) => label)
  expect(labels(folder('a'))).toEqual(['New folder', 'Rename', 'Delete'])
  // The right to delete is present, but a folder with this role isn't offered "Delete".
  expect(labels(folder('Inbox', null, 'inbox'))).toEqual(['New folder', 'Rename'])
  // A virtual folder gets no entries, whatever its rights are.
  expect(labels({ ...folder('All'), virtual: true })).toEqual([])
})

test('a label is not repeated, even if its name contains a comma', () => {
  const labels = ['Travel', 'Quist, Zoë']
  // Splitting the text at each comma would break this name into two parts, and the label would
  // wrongly remain in the result.
  expect(otherLabels('Quist, Zoë', labels)).toEqual(['Travel'])
  expect(otherLabels('Inbox, Travel, Quist, Zoë', labels)).toEqual([])
})
