import { expect, test } from 'vitest'
import { runFairly, runForUser, runLimited, waitForUserTurn } from './concurrency.ts'

test('never runs more tasks than allowed, and all of them although one fails', async () => {
  let running = 0
  let maxRunning = 0
  const task = async (index: number) => {
    maxRunning = Math.max(maxRunning, ++running)
    await new Promise((resolve) => setTimeout(resolve, 1))
    running--
    if (index === 3) throw new Error('one fails')
    return index
  }
  const tasks = Array.from({ length: 20 }, (_, index) => runLimited('user', 4, () => task(index)))
  const results = await Promise.allSettled(tasks)
  expect(maxRunning).toBe(4)
  expect(results.filter(({ status }) => status === 'fulfilled')).toHaveLength(19)
})

test('a user with many tasks does not delay those of others', async () => {
  const finished: string[] = []
  const run = (username: string, name: string) =>
    runForUser({ server: { sessionUrl: 'server' }, jmap: { username } }, () =>
      runFairly('calendars', 2, async () => {
        await new Promise((resolve) => setTimeout(resolve, 5))
        finished.push(name)
      }),
    )
  const many = Array.from({ length: 10 }, (_, index) => run(index % 2 ? 'anna' : 'Anna', `anna ${index}`))
  await Promise.all([...many, run('ben', 'ben')])
  expect(finished.slice(0, 2).toSorted()).toEqual(['anna 0', 'ben'])
})

test('outsiders leave one place to others', async () => {
  const finished: string[] = []
  const run = (username: string, custom: boolean) =>
    runForUser({ server: { sessionUrl: 'server', custom }, jmap: { username } }, () =>
      runFairly('drafts', 2, async () => {
        await new Promise((resolve) => setTimeout(resolve, 5))
        finished.push(username)
      }),
    )
  const many = Array.from({ length: 10 }, (_, index) => run(`outsider ${index}`, true))
  await Promise.all([...many, run('anna', false)])
  expect(finished.indexOf('anna')).toBeLessThan(2)
})

test('many requests of one user do not delay the request of another', async () => {
  const order: string[] = []
  const request = (username: string) =>
    runForUser({ server: { sessionUrl: 'server' }, jmap: { username } }, async () => {
      await waitForUserTurn()
      order.push(username)
    })
  const many = Array.from({ length: 10 }, () => request('anna'))
  await new Promise(setImmediate)
  await Promise.all([request('ben'), ...many])
  expect(order.indexOf('ben')).toBeLessThan(4)
  expect(order).toHaveLength(11)
})
