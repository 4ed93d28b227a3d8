/*
 * Tests how work waits in line: up to a fixed number at once, fairly between people who share a
 * processor, and again after a mail server has refused a request. The first three tests use short
 * timers as work and look at how many run together or who finishes first. The last two send real
 * calls to a development mail server that is made to refuse them for a while.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startMailServer } from '../../mailserver/server.ts'
import { anna } from '../../mailserver/test-people.ts'
import { MAIL } from './capabilities.ts'
import { callMethod } from './method-call.ts'
import { changedConnection, serviceFor } from './testing.ts'
import { inSharedTurn, inTurn, onBehalfOf } from './turns.ts'

test('twenty pieces of work on a server that takes four: never five at once, all done, also after one fails', async () => {
  let running = 0
  let most = 0
  const work = async (index: number) => {
    most = Math.max(most, ++running)
    await new Promise((resolve) => setTimeout(resolve, 1))
    running--
    // A failing piece has to hand on its turn too, or those behind it would wait forever.
    if (index === 3) throw new Error('one fails')
    return index
  }
  const done = await Promise.allSettled(Array.from({ length: 20 }, (_, index) => inTurn('user', 4, () => work(index))))
  // Exactly 4 also shows that the turns are used in parallel, not one by one.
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
  // Both spellings have to count as one person. Otherwise "Anna" and "anna" would take both shared
  // turns, and ben would have to wait.
  const much = Array.from({ length: 10 }, (_, index) => asked(index % 2 ? 'anna' : 'Anna', `anna ${index}`))
  await Promise.all([...much, asked('ben', 'ben')])
  // The two run side by side, so their order is left open by sorting.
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
  // Each stranger has a line of their own, so only the limit for all outsiders holds them back:
  // with 2 shared turns, they get 1 and anna finds the other free.
  const many = Array.from({ length: 10 }, (_, index) => asked(`stranger ${index}`, true))
  await Promise.all([...many, asked('anna', false)])
  expect(done.indexOf('anna')).toBeLessThan(2)
})

test('a request that finds the mail server busy with other programs of the user is answered a moment later', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const connection = await serviceFor(mail, anna)
  mail.faults.switches.mostRequests = 0
  // The pauses between tries start with 20, 50 and 50 ms, so the fourth try comes after about 120
  // ms, when the faults are gone.
  setTimeout(() => mail.faults.clear(), 100)
  const call = { method: 'Mailbox/get', accountId: mail.account(anna.login).id, using: [MAIL], callId: 'test' }
  expect(await callMethod(connection, call)).toMatchObject({ kind: 'answer' })
})

test('long work waits for a mail server that counts requests, and only for as long as somebody wants it', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const service = await serviceFor(mail, anna)
  let asked = 0
  const refused = (after: string) => new Response(null, { status: 429, headers: { 'retry-after': after } })
  const wanted = new AbortController()
  const call = { method: 'Mailbox/get', accountId: mail.account(anna.login).id, using: [MAIL], callId: 'test' }

  const patient = changedConnection(service, {
    // Refuses the first two requests and lets the third through. A retry-after of 0 keeps the test
    // from waiting.
    fetcher: async (url, init) => (++asked < 3 ? refused('0') : fetch(url, init)),
  })
  patient.patience = wanted.signal
  expect(await callMethod(patient, call)).toMatchObject({ kind: 'answer' })
  expect(asked).toBe(3)

  // The server asks for an hour of patience, so the test can end in time only if the abort
  // interrupts the wait itself.
  const left = changedConnection(service, { fetcher: async () => refused('3600') })
  left.patience = wanted.signal
  const waiting = callMethod(left, call)
  setTimeout(() => wanted.abort(), 20)
  await expect(waiting).rejects.toThrow('aborted')
})
