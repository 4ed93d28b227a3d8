import { expect, test } from 'vitest'
import {
  addressesInField,
  newGroupRecipients,
  recipientSuggestions,
  sortByMatch,
  trailingRecipientQuery,
  withoutOtherAddresses,
} from './suggestions.ts'

const contact = (id: string, name: string, addresses: string[], kind = 'individual') => ({
  id,
  kind,
  name,
  emails: addresses.map((address) => ({ address, label: '', pref: 1 })),
})

// An undefined caret stands for the end of the text. The rejected cases are a caret before the
// end, a single character, an escaped quote that leaves the name open, an unclosed bracket, and
// 121 characters where 120 are allowed.
test.each([
  ['ann', undefined, { prefix: '', query: 'ann' }],
  ['ann', 2, undefined],
  ['jo@x.test, an', undefined, { prefix: 'jo@x.test,', query: 'an' }],
  ['jo@x.test, a', undefined, undefined],
  ['"Fox, Ann" <ann@x.test>; jo', undefined, { prefix: '"Fox, Ann" <ann@x.test>;', query: 'jo' }],
  ['"Fox \\", jo', undefined, undefined],
  ['Ann <ann, jo', undefined, undefined],
  ['a'.repeat(121), undefined, undefined],
])('finds the address that is being typed in %j (caret at %s)', (text, caret, query) => {
  expect(trailingRecipientQuery(text, caret ?? text.length)).toEqual(query)
})

test('finds the addresses in a field', () => {
  // The comma inside the quotes must not split the first entry, and the space after `>` must not
  // hide its address. "somebody" isn't an address and is dropped.
  const text = '"Fox, Ann" <ANN@x.test> ; jo@x.test, somebody'
  expect([...addressesInField(text)]).toEqual(['ann@x.test', 'jo@x.test'])
})

test('suggests each valid address once, and groups if they can be expanded', () => {
  const contacts = [
    contact('1', 'Ann', ['ann@x.test', 'ANN@x.test', 'no address']),
    contact('2', 'Choir', ['choir@x.test'], 'group'),
    contact('3', 'Two\nlines', ['two@x.test']),
    contact('4', 'Jo', ['jo@x.test']),
  ]
  // Jo is left out because the field has the same address in other case, and the contact with a
  // line break in its name gets no email suggestion.
  const keys = (groups: boolean) => recipientSuggestions(contacts, 'Jo <JO@x.test>', groups).map(({ key }) => key)
  expect(keys(true)).toEqual(['email:ann@x.test', 'group:2', 'email:choir@x.test'])
  expect(keys(false)).toEqual(['email:ann@x.test', 'email:choir@x.test'])
  // Twenty contacts with one address each are cut to the limit of 8.
  const many = Array.from({ length: 20 }, (_, index) => contact(String(index), 'A', [`${index}@x.test`]))
  expect(recipientSuggestions(many, '', true)).toHaveLength(8)
})

test('lists names and addresses that start with the query first', () => {
  // These contacts yield exactly 8 suggestions, which is the limit. It applies before sorting, so
  // another address ahead of René would push him out.
  const contacts = [
    contact('1', 'Rosamund', ['rosamund@x.test']),
    contact('2', 'Ben Sams', ['ben@x.test']),
    contact('3', 'Ann', ['ann@x.test', 'samples@x.test']),
    contact('4', 'Sam', ['sam@home.test', 'sam@work.test']),
    contact('5', 'Irene', ['irene@x.test']),
    contact('6', 'René', ['r@x.test']),
  ]
  const first = (query: string) => {
    const [suggestion] = sortByMatch(recipientSuggestions(contacts, '', true), query)
    return suggestion?.key
  }
  // For "Sam", Rosamund and Ben Sams come earlier in the input, so a match at the start has to
  // outrank them. For "rene", René has to beat Irene despite the accent.
  expect(['sam@w', 'sams', 'Sam', 'ros', 'rene'].map(first)).toEqual([
    'email:sam@work.test',
    'email:ben@x.test',
    'email:samples@x.test',
    'email:rosamund@x.test',
    'email:r@x.test',
  ])
})

test('suggests no other address of a contact when one was typed completely', () => {
  const suggestions = recipientSuggestions([contact('1', 'Ann', ['Ann@old.test', 'ann@new.test'])], '', true)
  const keys = (query: string) => withoutOtherAddresses(suggestions, query).map(({ key }) => key)
  // "ann@" isn't a complete address yet, so nothing is filtered.
  expect(keys('ann@')).toEqual(['email:ann@old.test', 'email:ann@new.test'])
  // The address may still be incomplete.
  expect(keys('Ann@new.te')).toEqual(['email:ann@new.test'])
})

test('lists a name with punctuation first if it was typed like that', () => {
  // Mary Stone comes first here, so only a better rank can move St. Mary to the top.
  const contacts = [contact('1', 'Mary Stone', ['mary@x.test']), contact('2', 'St. Mary', ['school@x.test'])]
  expect(sortByMatch(recipientSuggestions(contacts, '', true), 'St. Mary')[0]?.name).toBe('St. Mary')
})

test('adds only group members that are not recipients yet', () => {
  const member = (email: string) => ({ name: email, email })
  // Ann is already a recipient, the second Jo differs only in case, and "broken" isn't an address.
  const recipients = ['ann@x.test', 'jo@x.test', 'JO@x.test', 'broken'].map(member)
  expect(newGroupRecipients(recipients, 'Ann <ann@X.test>')).toEqual([member('jo@x.test')])
})
