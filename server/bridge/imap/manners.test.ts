/*
 * Checks with fake timers how lost lines lower the number of commands sent at once.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Manners, MOST_AT_ONCE } from './manners.ts'

test('a server is asked less at once for good only when that has failed twice', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const manners = new Manners()
  manners.answered(10)
  manners.lost(10)
  expect(manners.most).toBe(MOST_AT_ONCE)
  manners.answered(3)
  manners.lost(10)
  expect(manners.most).toBe(3)
  vi.advanceTimersByTime(600_000)
  expect(manners.most).toBe(MOST_AT_ONCE)
  // 10 exceeds the proven 3 again, and this second failure starts no timer that restores the
  // limit.
  manners.lost(10)
  vi.advanceTimersByTime(6_000_000)
  expect(manners.most).toBe(3)
})
