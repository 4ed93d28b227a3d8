import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { OfUser } from './same-user.ts'
import { Transfers } from './transfers.ts'

const MB = 1_048_576
const person = (username: string): OfUser => ({ server: { id: 'home' }, jmap: { username, primaryAccountId: 'home' } })
const people = (count: number) => Array.from({ length: count }, (_, index) => person(`person ${index}`))

test('slow transfers that pass through keep nobody else from one', async () => {
  const transfers = new Transfers()
  await Promise.all(people(350).map((each) => transfers.begin('download', each, 'BUSY')))
  await transfers.begin('download', person('another'), 'BUSY', { held: 25 * MB })
})

test('files that are held whole wait for room, which those that turn out to be small leave', async () => {
  const transfers = new Transfers()
  const downloads = await Promise.all(
    people(16).map((each) => transfers.begin('download', each, 'BUSY', { held: 25 * MB })),
  )
  const waiting = transfers.begin('download', person('another'), 'BUSY', { held: 20 * MB })
  await transfers.begin('download', person('with a note'), 'BUSY', { held: 10_000 })
  const isIn = vi.fn()
  void waiting.then(isIn)
  await sleep(20)
  expect(isIn).not.toHaveBeenCalled()
  await downloads[0]!.hold(10_000)
  await waiting
})

test.each([
  ['that pass through', 10, 0],
  ['that are held whole', 3, 25 * MB],
])(
  'one person, however signed in, has several files on their way %s, and leaves places for others',
  async (_, most, held) => {
    const transfers = new Transfers()
    const names = Array.from({ length: most }, (_, index) => (index % 2 ? 'Anna' : 'anna'))
    const running = await Promise.all(names.map((name) => transfers.begin('upload', person(name), 'BUSY', { held })))
    const further = transfers.begin('upload', person('anna'), 'BUSY', { held })
    await transfers.begin('upload', person('ben'), 'BUSY', { held })
    await expect(Promise.race([further, sleep(20, 'waits')])).resolves.toBe('waits')
    running[0]!.end()
    await further
  },
)

test('a film that goes up in pieces and long downloads leave their person the next attachment', async () => {
  const transfers = new Transfers()
  const anna = person('anna')
  for (let index = 0; index < 5; index++) {
    await transfers.begin('upload', anna, 'BUSY', { held: 4 * MB })
    await transfers.begin('download', anna, 'BUSY')
  }
  const attached = await transfers.begin('upload', anna, 'BUSY')
  await attached.hold(25 * MB)
  await transfers.begin('download', anna, 'BUSY', { held: 25 * MB })
})

test('whoever has a mail server of their own, and so any number of names, leaves room for others', async () => {
  const transfers = new Transfers()
  const outsider = (index: number) => ({
    server: { id: `custom-${index}`, custom: true },
    jmap: { username: 'x', primaryAccountId: 'x' },
  })
  for (let index = 0; index < 8; index++) await transfers.begin('upload', outsider(index), 'BUSY', { held: 25 * MB })
  const ninth = transfers.begin('upload', outsider(8), 'BUSY', { held: 25 * MB })
  const upload = await transfers.begin('upload', person('anna'), 'BUSY', { held: 25 * MB })
  upload.end()
  await expect(Promise.race([ninth, sleep(20, 'waits')])).resolves.toBe('waits')
  ninth.catch(() => {})
})

test('a file that has come slowly waits for its room in memory', async () => {
  const transfers = new Transfers()
  const [slow, ...others] = await Promise.all(people(17).map((each) => transfers.begin('upload', each, 'BUSY')))
  await Promise.all(others.map((each) => each.hold(25 * MB)))
  const last = slow!.hold(25 * MB)
  await expect(Promise.race([last, sleep(20, 'waits')])).resolves.toBe('waits')
  others[0]!.end()
  await last
})
