import { expect, test } from 'vitest'
import { latestOf } from './latest-of.ts'
import { TestClock } from './test-clock.ts'

test('what changes faster than it can be drawn is passed on now and then, and at the end', async () => {
  const clock = new TestClock()
  const passed: number[] = []
  const latest = latestOf((value: number) => passed.push(value), clock)
  for (const value of [1, 2, 3]) latest.set(value)
  expect(passed).toEqual([1])
  await clock.pass(100)
  expect(passed).toEqual([1, 3])
  latest.set(4)
  latest.flush()
  await clock.pass(200)
  expect(passed).toEqual([1, 3, 4])
})
