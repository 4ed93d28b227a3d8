/*
 * Sends requests while a mail server is busy, refuses them or is occupied by uploads, and checks
 * that they are still answered. Each test starts a server of its own and closes it when it
 * finishes. The obstacles come from the server's switches, a replaced `fetcher` or bodies that
 * never end, and abort signals stop what would otherwise go on waiting.
 */
import { Readable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startMailServer } from '../../mailserver/server.ts'
import { anna } from '../../mailserver/test-people.ts'
import { sendBlob } from './blobs.ts'
import { MAIL } from './capabilities.ts'
import { davRequest } from './dav-request.ts'
import { callMethod } from './method-call.ts'
import { changedConnection, serviceFor } from './testing.ts'

test('a request that finds the mail server busy with other programs of the user is answered a moment later', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const connection = await serviceFor(mail, anna)
  mail.faults.switches.mostRequests = 0
  // The pauses of 20, 50 and 50 ms put the fourth try at about 120 ms, just after this.
  setTimeout(() => mail.faults.clear(), 100)
  const call = { method: 'Mailbox/get', accountId: mail.account(anna.login).id, using: [MAIL], callId: 'test' }
  const answers = [callMethod(connection, call), davRequest(connection, 'PROPFIND', `/dav/cal/${anna.login}/`)]
  expect(await Promise.all(answers)).toMatchObject([{ kind: 'answer' }, { status: 207 }])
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
    // The first two requests are refused and the third goes through, hence the count of 3 below.
    fetcher: async (url, init) => (++asked < 3 ? refused('0') : fetch(url, init)),
  })
  patient.patience = wanted.signal
  expect(await callMethod(patient, call)).toMatchObject({ kind: 'answer' })
  expect(asked).toBe(3)

  // An hour is far more than `SOON`, so `afterOthers` gives up and `untilTaken` sleeps, which the
  // signal can interrupt.
  const left = changedConnection(service, { fetcher: async () => refused('3600') })
  left.patience = wanted.signal
  const waiting = callMethod(left, call)
  setTimeout(() => wanted.abort(), 20)
  await expect(waiting).rejects.toThrow('aborted')
})

test('however many long uploads somebody has on their way, other requests are answered beside them', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const connection = await serviceFor(mail, anna)
  const accountId = mail.account(anna.login).id
  const left = new AbortController()
  const options = { limit: 100, signal: left.signal, complaint: '' }
  const uploads = Array.from({ length: 5 }, () => {
    // Never delivers a byte or ends, so each upload that has begun keeps its place until the
    // abort.
    const content = new Readable({ read() {} })
    return sendBlob(connection, { accountId, type: 'video/mp4', size: 100, content }, options)
  })
  // Attached before the abort, so that no rejected upload goes unhandled.
  const ended = Promise.allSettled(uploads)
  const call = { method: 'Mailbox/get', accountId, using: [MAIL], callId: 'test' }
  // If the uploads took every place, the call would wait behind them, and the race ends that with
  // a value that fails the check.
  const answer = await Promise.race([callMethod(connection, call), sleep(2000, 'nothing')])
  left.abort()
  await ended
  expect(answer).toMatchObject({ kind: 'answer' })
})
