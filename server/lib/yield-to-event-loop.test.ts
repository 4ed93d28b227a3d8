import { expect, test } from 'vitest'
import { yieldToEventLoop } from './yield-to-event-loop.ts'

test.each([
  ['many short steps rarely yield', 2000, 0, [0, 20]],
  ['long steps yield again and again', 20, 4, [9, 20]],
])('%s', async (_, steps, milliseconds, [min, max]) => {
  let [iterations, isOver] = [0, false]
  const countIteration = () => {
    iterations++
    if (!isOver) setImmediate(countIteration)
  }
  setImmediate(countIteration)
  for (let step = 0; step < steps; step++) {
    await yieldToEventLoop()
    for (const end = performance.now() + milliseconds; performance.now() < end; );
  }
  isOver = true
  expect(iterations).toBeGreaterThanOrEqual(min!)
  expect(iterations).toBeLessThanOrEqual(max!)
})
