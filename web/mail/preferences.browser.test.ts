import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { conversationGrouping, readingLayout } from './preferences.ts'
import {
  READING_PREFERENCES_CHANGED,
  readMarkReadDelay,
  readQuickReplyEnabled,
  writeMarkReadDelay,
  writeQuickReplyEnabled,
  writeUndoSendSeconds,
} from './reading-preferences.ts'
import { readSavedSearches, withSavedSearch, writeSavedSearches } from './search/saved-searches.ts'
import { isoToSearchDate, searchDateToIso } from './search/search-dates.ts'

beforeEach(() => localStorage.clear())
afterEach(() => vi.restoreAllMocks())

test('a layout that nobody knows reads as the default, and a choice survives a full storage', () => {
  localStorage.setItem('tavro.reading-layout.v1', 'wide')
  expect([readingLayout.read(), conversationGrouping.read()]).toEqual(['side', true])
  const told = vi.fn()
  const end = conversationGrouping.subscribe(told)
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Full')
  })
  expect([conversationGrouping.write(false), conversationGrouping.read()]).toEqual([false, false])
  expect(told).toHaveBeenCalledOnce()
  end()
})

test('reading choices are kept for each account and checked when read', () => {
  const told = vi.fn()
  window.addEventListener(READING_PREFERENCES_CHANGED, told)
  expect([writeMarkReadDelay('one', 5), writeMarkReadDelay('two', -1), writeMarkReadDelay('one', 3)]).toEqual([
    true,
    true,
    false,
  ])
  expect([readMarkReadDelay('one'), readMarkReadDelay('two'), readMarkReadDelay('three')]).toEqual([5, -1, 0])
  writeUndoSendSeconds('one', 20)
  expect(told).toHaveBeenCalledTimes(2)
  localStorage.setItem('tavro.mark-read.v1', '{"one":3,"two":"5"}')
  expect([readMarkReadDelay('one'), readMarkReadDelay('two')]).toEqual([0, 0])
  localStorage.setItem('tavro.quick-reply.v1', 'damaged')
  expect([readQuickReplyEnabled('one'), writeQuickReplyEnabled('one', false)]).toEqual([true, false])
})

test('saved searches are named once, and damaged ones are not listed', () => {
  const work = { name: ' Work ', query: 'plan', criteria: {} }
  const saved = withSavedSearch([], work)
  expect(saved).toMatchObject([{ name: 'Work', query: 'plan' }])
  expect(() => withSavedSearch(saved, { ...work, name: 'work' })).toThrow('already uses this name')
  expect(() => withSavedSearch([], { ...work, query: ' ' })).toThrow('Add a search term')
  const [search] = saved
  const odd = [{ ...search, criteria: { size: 3 } }, { ...search, name: 'x'.repeat(81) }, null]
  writeSavedSearches('one', [...saved, ...odd] as typeof saved)
  expect([readSavedSearches('one'), readSavedSearches('two')]).toEqual([saved, []])
})

test('the end date of a search is searched through', () => {
  expect(searchDateToIso('2026-03-10', true)).toBe(new Date(2026, 2, 11).toISOString())
  expect(isoToSearchDate(searchDateToIso('2026-03-10', true), true)).toBe('2026-03-10')
  expect(() => searchDateToIso('2026-99-10')).toThrow('Choose valid search dates.')
})
