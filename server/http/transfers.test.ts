import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { OfUser } from './same-user.ts'
import { Transfers } from './transfers.ts'

const MB = 1_048_576
const person = (username: string): OfUser => ({ server: { id: 'home' }, jmap: { username } })
const people = (count: number) => Array.from({ length: count }, (_, index) => person(`person ${index}`))

test('slow transfers that pass through keep nobody else from one', async () => {
  const transfers = new Transfers()
  await Promise.all(people(150).map((each) => transfers.begin('download', each, 'BUSY')))
  await transfers.begin('download', person('another'), 'BUSY', { held: 25 * MB })
})

test('files that are held whole wait for room, which those that turn out to be small leave', async () => {
  const transfers = new Transfers()
  const downloads = people(16)
  for (const each of downloads) await transfers.begin('download', each, 'BUSY', { held: 25 * MB })
  const waiting = transfers.begin('download', person('another'), 'BUSY', { held: 20 * MB })
  await transfers.begin('download', person('with a note'), 'BUSY', { held: 10_000 })
  const isIn = vi.fn()
  void waiting.then(isIn)
  await sleep(20)
  expect(isIn).not.toHaveBeenCalled()
  transfers.holds(downloads[0]!, 10_000)
  await waiting
})

test('somebody with many sign-ins leaves places for others', async () => {
  const transfers = new Transfers()
  const ends = await Promise.all(
    ['anna', 'Anna', 'ANNA'].map((name) => transfers.begin('upload', person(name), 'BUSY')),
  )
  const fourth = transfers.begin('upload', person('anna'), 'BUSY')
  await transfers.begin('upload', person('ben'), 'BUSY')
  await expect(Promise.race([fourth, sleep(20, 'waits')])).resolves.toBe('waits')
  ends[0]!()
  await fourth
})

test('whoever has a mail server of their own, and so any number of names, leaves room for others', async () => {
  const transfers = new Transfers()
  const outsider = (index: number) => ({ server: { id: `custom-${index}`, custom: true }, jmap: { username: 'x' } })
  for (let index = 0; index < 8; index++) await transfers.begin('upload', outsider(index), 'BUSY', { held: 25 * MB })
  const ninth = transfers.begin('upload', outsider(8), 'BUSY', { held: 25 * MB })
  const end = await transfers.begin('upload', person('anna'), 'BUSY', { held: 25 * MB })
  end()
  await expect(Promise.race([ninth, sleep(20, 'waits')])).resolves.toBe('waits')
  ninth.catch(() => {})
})

test('a file that has come slowly waits for its room in memory', async () => {
  const transfers = new Transfers()
  const uploads = people(17)
  const ends = await Promise.all(uploads.map((each) => transfers.begin('upload', each, 'BUSY')))
  await Promise.all(uploads.slice(1).map((each) => transfers.hold('upload', each, 25 * MB)))
  const last = transfers.hold('upload', uploads[0]!, 25 * MB)
  await expect(Promise.race([last, sleep(20, 'waits')])).resolves.toBe('waits')
  ends[1]!()
  await last
})
