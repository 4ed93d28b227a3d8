/*
 * Checks the rules for saving searches against the `localStorage` of a real page, and the
 * conversion between the dates of a search and ISO times.
 */
import { beforeEach, expect, test } from 'vitest'
import { isoToSearchDate, searchDateToIso } from '../search/search-dates.ts'
import { readSavedSearches, withSavedSearch, writeSavedSearches } from './saved-searches.ts'

beforeEach(() => localStorage.clear())

test('saved searches need unique names, and invalid ones are ignored', () => {
  const work = { name: ' Work ', query: 'plan', criteria: {} }
  const saved = withSavedSearch([], work)
  expect(saved).toMatchObject([{ name: 'Work', query: 'plan' }])
  expect(() => withSavedSearch(saved, { ...work, name: 'work' })).toThrow('already uses this name')
  expect(() => withSavedSearch([], { ...work, query: ' ' })).toThrow('Add a search term')
  const [search] = saved
  // An unknown criterion, a name one character over the limit of 80, and no object at all. Writing
  // doesn't check entries, so reading has to drop these.
  const invalid = [{ ...search, criteria: { size: 3 } }, { ...search, name: 'x'.repeat(81) }, null]
  writeSavedSearches('one', [...saved, ...invalid] as typeof saved)
  expect([readSavedSearches('one'), readSavedSearches('two')]).toEqual([saved, []])
})

test('a search includes its end date', () => {
  // The end is midnight local time on the following day. Months count from 0 here, so 2 is March.
  expect(searchDateToIso('2026-03-10', true)).toBe(new Date(2026, 2, 11).toISOString())
  expect(isoToSearchDate(searchDateToIso('2026-03-10', true), true)).toBe('2026-03-10')
  expect(() => searchDateToIso('2026-99-10')).toThrow('Choose valid search dates.')
})
