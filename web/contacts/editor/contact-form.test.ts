import { expect, test } from 'vitest'
import type { AddressBookItem } from '../../../shared/contacts.ts'
import { blankDate, formOf, newContact, saveAction, withNamePart } from './contact-form.ts'

const part = (kind: string, value: string) => ({ key: kind + value, sourceIndex: 0, kind, value })
const named = (components: ReturnType<typeof part>[], ordered = false) => ({ components, ordered, separator: ', ' })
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
  const action = saveAction({ uid: 'u' }, { ...form, structuredName })
  expect(action).toMatchObject({ emails: [], phones: [], anniversaries: [], uid: 'u', kind: 'save' })
  expect(action.kind === 'save' && textsOf(action.structuredName?.components ?? [])).toEqual(['Fox'])
  expect(action).not.toHaveProperty('photos')
})

test.each([
  ['follows the parts', named([part('surname', 'Fox'), part('given', 'Ann')]), 'Fox Ann', 'Eva Fox'],
  ['begins with them', named([]), '', 'Eva'],
  ['stays as it was written', named([part('given', 'Ann')]), 'Annie', 'Annie'],
  ['follows after a part was emptied', named([part('given', ''), part('surname', 'Fox')]), 'Fox', 'Eva Fox'],
  ['keeps its own order', named([part('surname', 'Fox'), part('given', 'Ann')], true), 'Fox, Ann', 'Fox, Eva'],
])('the full name %s', (_, structuredName, name, expected) => {
  expect(withNamePart({ name, structuredName }, 'given', 'Eva').name).toBe(expected)
})

test('a first name in two parts becomes one', () => {
  const structuredName = named([part('given', 'Ann'), part('given', 'Lee'), part('surname', 'Fox')])
  const { structuredName: changed } = withNamePart({ name: '', structuredName }, 'given', 'Ann Lee M')
  expect(textsOf(changed.components)).toEqual(['Ann Lee M', 'Fox'])
})
