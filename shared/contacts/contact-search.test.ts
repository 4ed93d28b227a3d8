/*
 * Checks searches against single contacts built in memory, with spellings and phone formats that
 * must match and near misses that must not, and then the order of suggestions.
 */
import { expect, test } from 'vitest'
import { contactSearch, sortByRelevance } from './contact-search.ts'

/**
 * The last argument takes the family name first.
 */
const contact = (name: string, number = '', [familyName = '', givenName = ''] = [] as string[]) => ({
  id: '1',
  uid: '',
  name,
  kind: 'individual',
  givenName,
  familyName,
  categories: [],
  addressBookIds: [],
  emails: [],
  phones: [{ number, label: '' }],
  organizations: [],
})

test.each([
  ['Lukasz', contact('Łukasz Đorđević')],
  ['soren', contact('Søren Ærø')],
  ['izmir', contact('İzmir')],
  ['שלום', contact('שָׁלוֹם')],
  ['محمد', contact('مُحَمَّد')],
  ['パリ', contact('ハ\u309aリ')],
  ["O'Brien", contact('Ann O’Brien')],
  ['555-123-4567', contact('Ann', '(555) 123-4567')],
  ['+49.30/12', contact('Ann', '+49 (30) 12')],
  ['Ross, Amy.', contact('Amy Ross')],
  ['山田太郎', contact('山田 太郎', '', ['山田', '太郎'])],
])('finds %s as people type it', (query, item) => {
  expect(contactSearch(query)(item)).toBe(true)
})

// "sam" would match if "Ross" and "Amy" were joined without a space, which `searchText` only does
// for family names in Han, Hiragana or Hangul.
test.each([
  ['sam', contact('Amy Ross', '', ['Ross', 'Amy'])],
  ['555-124', contact('Ann', '(555) 123-4567')],
  ['ハリ', contact('パリ')],
  ['राम', contact('रोम')],
])('%s finds no other contact', (query, item) => {
  expect(contactSearch(query)(item)).toBe(false)
})

test('suggests Ann Bauer before the other people at Bauer Ltd', () => {
  const colleague = { ...contact('Ben Smith'), organizations: ['Bauer Ltd'] }
  const owner = { ...contact('Ann Bauer'), organizations: ['Bauer Ltd'] }
  // "bau" starts a word in Ann's name (rank 1), but only in Ben's company (rank 1 + 1 = 2). Ann is
  // passed last, so unsorted output would fail.
  expect(sortByRelevance([colleague, owner], 'bau')).toEqual([owner, colleague])
})
