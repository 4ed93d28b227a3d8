import { expect, test } from 'vitest'
import type { ContactComponent } from '../../../shared/contacts/contact-structures.ts'
import type { AddressBookItem, ContactFields } from '../../../shared/contacts/contacts.ts'
import { blankAddress, blankDate, formOf, newContact, saveAction, withNamePart } from './contact-form.ts'
import { addressTexts, followingText, isOwnText } from './derived-text.ts'

const part = (kind: string, value: string): ContactComponent => ({ key: kind + value, sourceIndex: 0, kind, value })
const named = (components: ContactComponent[], ordered = false) => ({ components, ordered, separator: ', ' })
const textsOf = (components: { value: string }[]) => components.map(({ value }) => value)

const book = (id: string, mayWrite: boolean, isDefault = false): AddressBookItem => ({
  id,
  name: id,
  isDefault,
  isSubscribed: true,
  myRights: { mayRead: true, mayWrite, mayDelete: false },
})

test.each([
  ['the shown one', 'b', [book('a', true, true), book('b', true)], ['b']],
  ['the usual one when that is read-only', 'b', [book('c', true), book('a', true, true), book('b', false)], ['a']],
  ['any other', 'b', [book('a', false, true), book('c', true)], ['c']],
  ['none', 'b', [book('a', false, true)], []],
])('a new contact goes into %s', (_, shown, books, ids) => {
  expect(newContact(books, shown, 'individual').addressBookIds).toEqual(ids)
})

test('rows that nobody filled in are not sent, and names lose separators that separate nothing', () => {
  const form = formOf({ ...newContact([], '', 'individual'), name: 'Ann', anniversaries: [blankDate()] })
  expect(form.emails).toHaveLength(1)
  const structuredName = named([
    part('separator', '-'),
    part('given', ' '),
    part('surname', 'Fox'),
    part('separator', ','),
  ])
  const action = saveAction({ uid: 'u' }, { ...form, structuredName }, form)
  expect(action).toMatchObject({ emails: [], phones: [], anniversaries: [], uid: 'u', kind: 'save' })
  expect(action.kind === 'save' && textsOf(action.structuredName?.components ?? [])).toEqual(['Fox'])
  expect(action).not.toHaveProperty('photos')
})

test('entries without a text are left out, but for a company of which only the department is known', () => {
  const form = formOf({
    ...newContact([], '', 'individual'),
    organizations: [{ id: 'o', name: '' }],
    notes: [{ id: 'n', note: '' }],
  })
  expect(form.notes).toEqual([])
  const organizations = [...form.organizations, { id: 'new', name: ' ' }]
  expect(saveAction({ uid: 'u' }, { ...form, organizations }, form)).toMatchObject({ organizations: [{ id: 'o' }] })
})

test('a group of a phone has its new name also where the phone reads it', () => {
  const structuredName = named([part('surname', 'Choir')])
  const shown = formOf({ ...newContact([], '', 'group'), name: 'Choir', structuredName })
  const action = saveAction({ uid: 'u' }, { ...shown, name: 'Old choir' }, shown)
  expect(action.kind === 'save' && textsOf(action.structuredName!.components)).toEqual(['Old choir'])
})

test.each([
  ['Ann Mary Fox', ['Ann Mary', 'Fox']],
  ['Mum', ['Mum']],
  ['Fox, Ann', ['Fox, Ann']],
  ['Ann Fox (chess)', ['Ann Fox (chess)']],
])('phones get a name and an address that were typed as a whole: %s', (name, parts) => {
  const form = formOf(newContact([], '', 'individual'))
  const addresses = [{ ...blankAddress(), full: '5 Lake St.\nAustin' }]
  const { structuredName, addresses: sent } = saveAction(
    { uid: 'u' },
    { ...form, name, addresses },
    form,
  ) as ContactFields
  expect(textsOf(structuredName!.components)).toEqual(parts)
  expect(sent?.[0]).toMatchObject({ full: '5 Lake St.\nAustin', components: [{ value: '5 Lake St.\nAustin' }] })
  const stored = { ...form, name, addresses }
  const kept = saveAction({ id: 'a', revision: 'r' }, { ...stored, categories: ['x'] }, stored) as ContactFields
  expect([kept.structuredName?.components, kept.addresses?.[0]?.components]).toEqual([[], []])
})

test.each([
  ['follows the parts', named([part('given', 'Ann'), part('surname', 'Fox')]), 'Ann Fox', 'Ann Holm'],
  [
    'follows in the order in which it is spoken',
    named([part('surname', 'Fox'), part('given', 'Ann')], true),
    'Ann Fox',
    'Ann Holm',
  ],
  ['keeps its own order', named([part('surname', 'Fox'), part('given', 'Ann')], true), 'Fox, Ann', 'Holm, Ann'],
  [
    'follows where it says less',
    named([part('surname', 'Fox'), part('given', 'Ann'), part('title', 'Dr.')]),
    'Ann Fox',
    'Ann Holm',
  ],
  ['keeps what it says of its own', named([part('surname', 'Fox')]), 'Foxy Fox (chess)', 'Foxy Holm (chess)'],
  [
    'finds names with a hyphen',
    named([part('given', 'Anne-Marie'), part('surname', 'Fox')]),
    'Anne-Marie Fox (chess)',
    'Anne-Marie Holm (chess)',
  ],
  ['stays as it was written', named([part('given', 'Ann'), part('surname', 'Fox')]), 'Mum', 'Mum'],
  ['has no spaces in Japanese', named([part('surname', '田中'), part('given', '由紀')], true), '田中由紀', 'Holm由紀'],
  ['begins with the parts', named([]), '', 'Holm'],
])('the full name %s', (_, structuredName, name, expected) => {
  const shown = { name, structuredName }
  const typed = ['Fo', '', 'H', 'Holm'].reduce((now, value) => withNamePart(shown, now, 'surname', value), shown)
  expect(typed.name).toBe(expected)
  const other = { ...typed, name: 'Other' }
  expect(withNamePart(shown, other, 'surname', 'Berg').name).toBe('Other')
})

test.each([
  ['101 Lake St., Austin 101', '103 Lake St., Austin 101', false],
  ['101\nLake St.\nAustin', '103\nLake St.\nAustin', false],
  ['Boathouse, 101 Lake St.', 'Boathouse, 103 Lake St.', true],
  ['', '', false],
])('the address %j becomes %j', (text, expected, isOwn) => {
  const components = [part('number', '101'), part('name', 'Lake St.'), part('locality', 'Austin'), part('block', '101')]
  const stored = { text, structure: named(components) }
  const after = named([{ ...components[0]!, value: '103' }, ...components.slice(1)])
  expect([followingText(stored, after, addressTexts), isOwnText(stored, addressTexts)]).toEqual([expected, isOwn])
})

test('a first name in two parts becomes one', () => {
  const structuredName = named([part('given', 'Ann'), part('given', 'Lee'), part('surname', 'Fox')])
  const shown = { name: '', structuredName }
  const { structuredName: changed } = withNamePart(shown, shown, 'given', 'Ann Lee M')
  expect(textsOf(changed.components)).toEqual(['Ann Lee M', 'Fox'])
})
