/*
 * Checks how folders get their roles and what each folder allows, using plain objects instead of a
 * mail server. The first table turns short texts into folders, passes the whole list to
 * `assignRoles` and compares the roles in the same order. The second passes one folder and its
 * role to `rights`, so it doesn't depend on how roles are assigned.
 */
import { expect, test } from 'vitest'
import { assignRoles, rights } from './folder-roles.ts'

/**
 * The delimiter follows from the path: "INBOX.Trash" gets ".", so the prefix "inbox." can be cut
 * off and "trash" is found by name. The status makes the folder selectable unless a case overrides
 * it.
 */
const folder = (path: string, ...flags: string[]) => ({
  path,
  name: path,
  parentPath: '',
  delimiter: path.startsWith('INBOX.') ? '.' : '/',
  flags: new Set(flags),
  subscribed: true,
  virtual: false,
  status: { messages: 0, unseen: 0 },
})

test.each([
  [
    'a reported special use takes precedence over names',
    ['inbox', 'Sent Items', 'Out \\sent'],
    ['inbox', undefined, 'sent'],
  ],
  ['the first of two folders with the same special use gets the role', ['A \\Junk', 'B \\Junk'], ['junk', undefined]],
  ['the more common name takes precedence', ['Draft', 'Drafts', 'Spam'], [undefined, 'drafts', 'junk']],
  [
    'names are recognized in many languages',
    ['INBOX.Gesendet', 'Entwu\u0308rfe', 'Корзина', 'Archivo', 'Junk-E-Mail'],
    ['sent', 'drafts', 'trash', 'archive', 'junk'],
  ],
  [
    'the folders of a Norwegian Outlook are recognized',
    ['Kladd', 'Sendte elementer', 'Slettede elementer', 'Søppelpost', 'Arkiv'],
    ['drafts', 'sent', 'trash', 'junk', 'archive'],
  ],
  [
    'the folders of an old Romanian Outlook are recognized, which has "ş" instead of "ș"',
    ['Ciorne', 'Elemente trimise', 'Elemente şterse', 'Mesaje nedorite'],
    ['drafts', 'sent', 'trash', 'junk'],
  ],
  [
    'all folders may be subfolders of the Inbox',
    ['INBOX', 'INBOX.Drafts', 'INBOX.Trash'],
    ['inbox', 'drafts', 'trash'],
  ],
  ['a folder has only one role', ['Archive \\Trash', 'Archives'], ['trash', 'archive']],
])('%s', (_, descriptions, roles) => {
  const folders = descriptions.map((text) => folder(...(text.split(' \\') as [string])))
  // "A \Junk" becomes the path "A" with the flag "\Junk". The split removes the backslash, and
  // without it the flag would match no special use.
  const flagged = descriptions.map((text, index) => {
    const [, use] = text.split(' \\')
    return use ? folder(folders[index]!.path, `\\${use}`) : folders[index]!
  })
  const assigned = assignRoles(flagged)
  // A folder without a role is missing from the map, hence `undefined` in the expected lists.
  expect(flagged.map(({ path }) => assigned.get(path))).toEqual(roles)
})

test.each([
  ['a plain folder', folder('Projects'), null, 'read add child rename'],
  ['the folder for drafts', folder('Drafts'), 'drafts', 'read add child'],
  ['a folder without inferiors', folder('Projects', '\\NoInferiors'), null, 'read add rename'],
  ['all mail at Gmail', folder('[Gmail]/All Mail'), 'all', 'read add'],
  ['starred mail at Gmail', folder('[Gmail]/Starred', '\\Flagged'), 'flagged', 'read'],
  ["Gmail's own container", { ...folder('[Gmail]'), status: undefined }, null, ''],
  ['a container', { ...folder('A'), status: undefined, virtual: true }, null, 'child'],
] as const)('%s allows: %s', (_, entry, role, allowed) => {
  const { mayReadItems, mayAddItems, mayCreateChild, mayRename } = rights({ ...entry, role })
  const names = { read: mayReadItems, add: mayAddItems, child: mayCreateChild, rename: mayRename }
  // The expected words must be in the order of the keys in `names`. Splitting an empty text gives
  // one empty word, which the filter drops.
  expect(Object.entries(names).flatMap(([name, may]) => (may ? [name] : []))).toEqual(
    allowed.split(' ').filter(Boolean),
  )
})
