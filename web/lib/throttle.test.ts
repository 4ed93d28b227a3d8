import { expect, test } from 'vitest'
import { TestClock } from './test-clock.ts'
import { throttle } from './throttle.ts'

test('passes on the latest value at most once per interval, and the last one at the end', async () => {
  const clock = new TestClock()
  const values: number[] = []
  const throttled = throttle((value: number) => values.push(value), clock)
  for (const value of [1, 2, 3]) throttled.set(value)
  expect(values).toEqual([1])
  await clock.advance(100)
  expect(values).toEqual([1, 3])
  throttled.set(4)
  throttled.flush()
  await clock.advance(200)
  expect(values).toEqual([1, 3, 4])
})
