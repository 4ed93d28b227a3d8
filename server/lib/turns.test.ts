import { expect, test } from 'vitest'
import { inSharedTurn, inTurn, onBehalfOf, ownRound } from './turns.ts'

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

test('whoever has much work keeps nobody else from theirs', async () => {
  const done: string[] = []
  const asked = (username: string, what: string) =>
    onBehalfOf({ server: { sessionUrl: 'server' }, jmap: { username } }, () =>
      inSharedTurn('calendars', 2, async () => {
        await new Promise((resolve) => setTimeout(resolve, 5))
        done.push(what)
      }),
    )
  const much = Array.from({ length: 10 }, (_, index) => asked(index % 2 ? 'anna' : 'Anna', `anna ${index}`))
  await Promise.all([...much, asked('ben', 'ben')])
  expect(done.slice(0, 2).toSorted()).toEqual(['anna 0', 'ben'])
})

test('people whose names cost nothing leave a turn to the others', async () => {
  const done: string[] = []
  const asked = (username: string, custom: boolean) =>
    onBehalfOf({ server: { sessionUrl: 'server', custom }, jmap: { username } }, () =>
      inSharedTurn('drafts', 2, async () => {
        await new Promise((resolve) => setTimeout(resolve, 5))
        done.push(username)
      }),
    )
  const many = Array.from({ length: 10 }, (_, index) => asked(`stranger ${index}`, true))
  await Promise.all([...many, asked('anna', false)])
  expect(done.indexOf('anna')).toBeLessThan(2)
})

test('many requests of one person hold nobody up for longer than one of them', async () => {
  const order: string[] = []
  const asks = (username: string) =>
    onBehalfOf({ server: { sessionUrl: 'server' }, jmap: { username } }, async () => {
      await ownRound()
      order.push(username)
    })
  const much = Array.from({ length: 10 }, () => asks('anna'))
  await new Promise(setImmediate)
  await Promise.all([asks('ben'), ...much])
  expect(order.indexOf('ben')).toBeLessThan(4)
  expect(order).toHaveLength(11)
})
