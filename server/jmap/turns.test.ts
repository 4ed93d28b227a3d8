import { expect, test } from 'vitest'
import { inTurn } from './turns.ts'

test('twenty pieces of work on a server that takes four: never five at once, all done, also after one fails', async () => {
  let running = 0
  let most = 0
  const work = async (index: number) => {
    most = Math.max(most, ++running)
    await new Promise((resolve) => setTimeout(resolve, 1))
    running--
    if (index === 3) throw new Error('one fails')
    return index
  }
  const done = await Promise.allSettled(Array.from({ length: 20 }, (_, index) => inTurn('user', 4, () => work(index))))
  expect(most).toBe(4)
  expect(done.filter((result) => result.status === 'fulfilled')).toHaveLength(19)
})
