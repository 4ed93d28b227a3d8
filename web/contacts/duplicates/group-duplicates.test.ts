/*
 * Checks `groupDuplicates` with pairs of contacts. Each row has a title, two contacts and the
 * expected groups, written as the reason followed by the displayed value.
 */
import { expect, test } from 'vitest'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { groupDuplicates } from './group-duplicates.ts'

/**
 * Ids must differ, because groups with the same list of ids are shown once.
 */
let ids = 0
/**
 * An empty address or number gives an empty list, so a row sets just what it tests. The cast
 * allows the other fields of a summary to be left out.
 */
const contact = (name: string, address = '', number = '', kind = 'individual') => {
  const emails = address ? [{ address, label: '', pref: 1 }] : []
  const phones = number ? [{ number, label: '' }] : []
  return { id: String(ids++), kind, name, emails, phones } as unknown as ContactSummary
}

// Rows about addresses and numbers use the names "A" and "B", so that the name can't cause the
// match.
test.each([
  ['an address with different case', contact('A', 'Ann@x.test'), contact('B', 'ann@X.test '), ['email ann@x.test']],
  ['an address of an organization', contact('A', 'ann@x.test'), contact('B', 'ann@x.test', '', 'org'), []],
  [
    'a number in different formats',
    contact('A', '', '+1 (555) 010-9999'),
    contact('B', '', '+15550109999'),
    ['phone +15550109999'],
  ],
  ['a number with and without the plus sign', contact('A', '', '+15550109999'), contact('B', '', '15550109999'), []],
  ['a number with letters', contact('A', '', '555 010 x9999'), contact('B', '', '555 010 x9999'), []],
  ['a name with different spaces', contact(' Ann  Fox'), contact('ann fox'), ['name Ann  Fox']],
  [
    'an address, a number and the name, listed once',
    contact('Ann', 'a@x.test', '555 0109 999'),
    contact('ann', 'a@x.test', '5550109999'),
    ['email a@x.test'],
  ],
  ['no match for contacts without a name', contact('Unnamed contact'), contact('Unnamed contact'), []],
])('%s', (_, one, other, groups) => {
  expect(groupDuplicates([one, other]).map(({ reason, value }) => `${reason} ${value}`)).toEqual(groups)
})
