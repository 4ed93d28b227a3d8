/*
 * Checks that stored preferences fall back to their defaults when local storage holds something
 * invalid, and that a choice survives a failing write. Both tests share the browser's
 * `localStorage`, so it is emptied before each one, and the mocked `setItem` is restored
 * afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { conversationGrouping, readingLayout } from './preferences.ts'
import {
  READING_PREFERENCES_CHANGED,
  readMarkReadDelay,
  readQuickReplyEnabled,
  writeMarkReadDelay,
  writeQuickReplyEnabled,
} from './reading-preferences.ts'

beforeEach(() => localStorage.clear())
afterEach(() => vi.restoreAllMocks())

test('an invalid layout is read as the default, and a choice is kept even if the storage is full', () => {
  localStorage.setItem('tavro.reading-layout.v1', 'wide')
  expect([readingLayout.read(), conversationGrouping.read()]).toEqual(['side', true])
  const listener = vi.fn()
  const unsubscribe = conversationGrouping.subscribe(listener)
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Full')
  })
  // The write still returns the new value although `setItem` throws, and the next read gives it
  // too.
  expect([conversationGrouping.write(false), conversationGrouping.read()]).toEqual([false, false])
  expect(listener).toHaveBeenCalledOnce()
  unsubscribe()
})

test('reading preferences are stored per account and validated when read', () => {
  const listener = vi.fn()
  window.addEventListener(READING_PREFERENCES_CHANGED, listener)
  // A delay of 3 is refused with `false`, so account `one` keeps 5 and only two events are counted
  // below.
  expect([writeMarkReadDelay('one', 5), writeMarkReadDelay('two', -1), writeMarkReadDelay('one', 3)]).toEqual([
    true,
    true,
    false,
  ])
  expect([readMarkReadDelay('one'), readMarkReadDelay('two'), readMarkReadDelay('three')]).toEqual([5, -1, 0])
  expect(listener).toHaveBeenCalledTimes(2)
  // Neither entry is accepted: 3 is not a valid delay, and "5" is a string.
  localStorage.setItem('tavro.mark-read.v1', '{"one":3,"two":"5"}')
  expect([readMarkReadDelay('one'), readMarkReadDelay('two')]).toEqual([0, 0])
  localStorage.setItem('tavro.quick-reply.v1', 'damaged')
  expect([readQuickReplyEnabled('one'), writeQuickReplyEnabled('one', false)]).toEqual([true, false])
})
