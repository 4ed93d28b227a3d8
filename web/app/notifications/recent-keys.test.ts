/*
 * Tests the lifetime with explicit times, and the limit with 2001 keys, where adding `2000` pushes
 * out only `0`.
 */
import { expect, test } from 'vitest'
import { RecentKeys } from './recent-keys.ts'

test('forgets keys after their lifetime, and the oldest ones beyond the limit', () => {
  const keys = new RecentKeys(120_000)
  keys.add('moved event', 0)
  expect([119_999, 120_000].map((now) => keys.has('moved event', now))).toEqual([true, false])

  const limited = new RecentKeys()
  for (let number = 0; number <= 2000; number++) limited.add(`${number}`)
  expect(['0', '1', '2000'].map((key) => limited.has(key))).toEqual([false, true, true])
})
