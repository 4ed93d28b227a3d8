/*
 * Checks that an exported list can be read back and that files which differ from the format are
 * refused.
 */
import { expect, test } from 'vitest'
import { exportAccountList, parseAccountList } from './account-list.ts'

/**
 * The space before the name is deliberate: the import has to keep names exactly as they are, not
 * trim them.
 */
const entry = { serverId: 'home', serverLabel: 'Home', username: ' mira' }
const file = { format: 'tavro-account-list', version: 1, accounts: [entry] }

test('imports an exported list', () => {
  const sessions = [
    { serverId: 'home', serverLabel: 'Home', username: 'mira' },
    { serverId: 'work', serverLabel: 'work', username: 'mira' },
  ]
  // The first session is passed twice but expected once, so the export has to remove duplicates.
  // Two sessions with the same username remain, as their servers differ.
  const text = exportAccountList([...sessions, sessions[0]!])
  expect(parseAccountList(text)).toEqual(sessions)
  expect(parseAccountList(JSON.stringify(file))).toEqual([entry])
})

// Each row changes the valid `file` in one respect, so a rejection can be traced to that change.
// The last row wraps it in an array instead.
test.each([
  ['an unknown property', { ...file, token: 'x' }],
  ['an unknown property in an entry', { ...file, accounts: [{ ...entry, password: 'x' }] }],
  ['another version', { ...file, version: 2 }],
  ['no mailboxes', { ...file, accounts: [] }],
  ['a duplicate mailbox', { ...file, accounts: [entry, { ...entry, serverLabel: 'Again' }] }],
  ['a blank name', { ...file, accounts: [{ ...entry, username: '  ' }] }],
  ['a line break in a name', { ...file, accounts: [{ ...entry, username: 'mira\n' }] }],
  ['eleven mailboxes', { ...file, accounts: Array.from({ length: 11 }, (_, n) => ({ ...entry, username: `u${n}` })) }],
  ['an array at the top level', [file]],
])('rejects a file with %s', (_, text) => {
  expect(() => parseAccountList(JSON.stringify(text))).toThrow('Choose a Tavro account-list file')
})
