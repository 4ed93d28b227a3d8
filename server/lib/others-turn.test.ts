import { expect, test } from 'vitest'
import { othersTurn } from './others-turn.ts'

test.each([
  ['many small steps wait for others only now and then', 2000, 0, [0, 20]],
  ['long steps let others in again and again', 20, 4, [9, 20]],
])('%s', async (_, steps, milliseconds, [fewest, most]) => {
  let [turns, isOver] = [0, false]
  const others = () => {
    turns++
    if (!isOver) setImmediate(others)
  }
  setImmediate(others)
  for (let step = 0; step < steps; step++) {
    await othersTurn()
    for (const end = performance.now() + milliseconds; performance.now() < end; );
  }
  isOver = true
  expect(turns).toBeGreaterThanOrEqual(fewest!)
  expect(turns).toBeLessThanOrEqual(most!)
})
