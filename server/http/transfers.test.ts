/*
 * Checks how `Transfers` shares its room among users, between streamed and buffered transfers, and
 * between outsiders and others. A transfer without room is expected to wait instead of failing, so
 * the tests keep its promise, check that it is still pending after 20 ms, and in most cases then
 * free some room and await it. Each test creates its own `Transfers`, so no reservation carries
 * over.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { SignInOwner } from './same-user.ts'
import { Transfers } from './transfers.ts'

const MB = 1_048_576
/**
 * Server and account are the same for everyone, so only the user name tells these people apart.
 */
const person = (username: string): SignInOwner => ({
  server: { id: 'home' },
  jmap: { username, primaryAccountId: 'home' },
})
const people = (count: number) => Array.from({ length: count }, (_, index) => person(`person ${index}`))

test('many streamed transfers leave room for another user', async () => {
  const transfers = new Transfers()
  await Promise.all(people(350).map((each) => transfers.begin('download', each, 'BUSY')))
  await transfers.begin('download', person('another'), 'BUSY', { bufferedBytes: 25 * MB })
})

test('a file waits for memory until another one turns out to be small', async () => {
  const transfers = new Transfers()
  const downloads = await Promise.all(
    people(16).map((each) => transfers.begin('download', each, 'BUSY', { bufferedBytes: 25 * MB })),
  )
  const waiting = transfers.begin('download', person('another'), 'BUSY', { bufferedBytes: 20 * MB })
  // A small file gets through although a larger one is already waiting.
  await transfers.begin('download', person('with a note'), 'BUSY', { bufferedBytes: 10_000 })
  const onStart = vi.fn()
  void waiting.then(onStart)
  await sleep(20)
  expect(onStart).not.toHaveBeenCalled()
  // The 16 downloads held 400 MB. Now 15 of them hold 375 MB, so the waiting 20 MB fit below that
  // sum again.
  await downloads[0]!.reserveMemory(10_000)
  await waiting
})

test.each([
  ['streamed', 10, 0],
  ['buffered', 3, 25 * MB],
])('the number of %s transfers of a user is limited, however the name is written', async (_, max, bufferedBytes) => {
  const transfers = new Transfers()
  // Alternates the spelling, as in "anna", "Anna", "anna" for three, which has to count as one
  // user.
  const names = Array.from({ length: max }, (_, index) => (index % 2 ? 'Anna' : 'anna'))
  const running = await Promise.all(
    names.map((name) => transfers.begin('upload', person(name), 'BUSY', { bufferedBytes })),
  )
  const further = transfers.begin('upload', person('anna'), 'BUSY', { bufferedBytes })
  // Ben starts while Anna's further upload waits, so the limit is per user and the queue doesn't
  // block others.
  await transfers.begin('upload', person('ben'), 'BUSY', { bufferedBytes })
  await expect(Promise.race([further, sleep(20, 'waits')])).resolves.toBe('waits')
  running[0]!.end()
  await further
})

test('a large upload in chunks and long downloads leave room for an attachment of the same user', async () => {
  const transfers = new Transfers()
  const anna = person('anna')
  for (let index = 0; index < 5; index++) {
    await transfers.begin('upload', anna, 'BUSY', { bufferedBytes: 4 * MB })
    await transfers.begin('download', anna, 'BUSY')
  }
  const attachment = await transfers.begin('upload', anna, 'BUSY')
  await attachment.reserveMemory(25 * MB)
  // Anna now has 12 transfers, 6 each way, and 20 + 25 + 25 = 70 MB reserved. That is just below
  // the 75 MB of three buffered uploads, after which a fourth has to wait.
  await transfers.begin('download', anna, 'BUSY', { bufferedBytes: 25 * MB })
})

test('outsiders leave room for others', async () => {
  const transfers = new Transfers()
  // Each outsider has a server of their own and so counts as a different user. What stops the
  // ninth is a limit for outsiders together.
  const outsider = (index: number) => ({
    server: { id: `custom-${index}`, custom: true },
    jmap: { username: 'x', primaryAccountId: 'x' },
  })
  for (let index = 0; index < 8; index++)
    await transfers.begin('upload', outsider(index), 'BUSY', { bufferedBytes: 25 * MB })
  const ninth = transfers.begin('upload', outsider(8), 'BUSY', { bufferedBytes: 25 * MB })
  const upload = await transfers.begin('upload', person('anna'), 'BUSY', { bufferedBytes: 25 * MB })
  // The 25 MB that this frees must not go to the ninth outsider either.
  upload.end()
  await expect(Promise.race([ninth, sleep(20, 'waits')])).resolves.toBe('waits')
  // Nothing awaits this promise any more, so a late rejection would otherwise be reported as
  // unhandled.
  ninth.catch(() => {})
})

test('a file that has arrived slowly waits for memory', async () => {
  const transfers = new Transfers()
  const [slow, ...others] = await Promise.all(people(17).map((each) => transfers.begin('upload', each, 'BUSY')))
  // All 17 uploads began without reserving memory. These 16 take 400 MB, so the slow one has to
  // wait although it began first.
  await Promise.all(others.map((each) => each.reserveMemory(25 * MB)))
  const last = slow!.reserveMemory(25 * MB)
  await expect(Promise.race([last, sleep(20, 'waits')])).resolves.toBe('waits')
  others[0]!.end()
  await last
})
