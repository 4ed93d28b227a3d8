/*
 * Checks the list heading for names that start with accented or special letters: most fall back to
 * a basic Latin letter, while Þ keeps its own heading.
 */
import { expect, test } from 'vitest'
import { headingOf } from './contacts-view.ts'

test.each([
  ['łódź', 'L'],
  ['Øystein', 'O'],
  ['Œuvre', 'O'],
  ['Ærø', 'A'],
  ['Đorđe', 'D'],
  ['Émile', 'E'],
  ['Þór', 'Þ'],
])('lists %s under %s', (name, heading) => {
  const contact = { id: '1', uid: '', kind: 'individual', givenName: '', familyName: '', categories: [] }
  const summary = { ...contact, name, addressBookIds: [], emails: [], phones: [], organizations: [] }
  expect(headingOf(summary, 'name')).toBe(heading)
})
