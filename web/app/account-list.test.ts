import { expect, test } from 'vitest'
import { exportAccountList, parseAccountList } from './account-list.ts'

const entry = { serverId: 'home', serverLabel: 'Home', username: ' mira' }
const file = { format: 'tavro-account-list', version: 1, accounts: [entry] }

test('what one installation writes, another reads', () => {
  const sessions = [
    { serverId: 'home', username: 'mira' },
    { serverId: 'work', username: 'mira' },
    { serverId: 'home', username: 'mira' },
  ]
  const text = exportAccountList(sessions, [{ id: 'home', label: 'Home' }])
  expect(parseAccountList(text)).toEqual([
    { serverId: 'home', serverLabel: 'Home', username: 'mira' },
    { serverId: 'work', serverLabel: 'work', username: 'mira' },
  ])
  expect(parseAccountList(JSON.stringify(file))).toEqual([entry])
})

test.each([
  ['a field more', { ...file, token: 'x' }],
  ['a field more in an entry', { ...file, accounts: [{ ...entry, password: 'x' }] }],
  ['another version', { ...file, version: 2 }],
  ['nobody', { ...file, accounts: [] }],
  ['a mailbox twice', { ...file, accounts: [entry, { ...entry, serverLabel: 'Again' }] }],
  ['a blank name', { ...file, accounts: [{ ...entry, username: '  ' }] }],
  ['a line break in a name', { ...file, accounts: [{ ...entry, username: 'mira\n' }] }],
  ['eleven mailboxes', { ...file, accounts: Array.from({ length: 11 }, (_, n) => ({ ...entry, username: `u${n}` })) }],
  ['a list', [file]],
])('a file with %s is refused', (_, wrong) => {
  expect(() => parseAccountList(JSON.stringify(wrong))).toThrow('Choose a Tavro account-list file')
})
