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
  expect(told).toHaveBeenCalledTimes(2)
  localStorage.setItem('tavro.mark-read.v1', '{"one":3,"two":"5"}')
  expect([readMarkReadDelay('one'), readMarkReadDelay('two')]).toEqual([0, 0])
  localStorage.setItem('tavro.quick-reply.v1', 'damaged')
  expect([readQuickReplyEnabled('one'), writeQuickReplyEnabled('one', false)]).toEqual([true, false])
})
