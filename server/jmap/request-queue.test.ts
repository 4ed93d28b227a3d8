/*
 * Runs JMAP, WebDAV and upload requests against a mail server that each test starts for itself,
 * and checks that they are repeated when rejected and do not hold each other up. Some tests
 * replace the connection's fetcher to reject or stall chosen requests. The servers are closed
 * through `onTestFinished`, so also after a failed expectation.
 */
import { Readable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startMailServer } from '../../mailserver/server.ts'
import { anna } from '../../mailserver/test-people.ts'
import { sendBlob } from './blobs.ts'
import { MAIL } from './capabilities.ts'
import { sendDavRequest } from './dav-request.ts'
import { callMethod } from './method-call.ts'
import { connectionFor, withChanges } from './testing.ts'

test('a request is repeated while other programs of the user keep the mail server busy', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const connection = await connectionFor(mail, anna)
  // Set only after the connection exists, so that connecting is not affected. The timer ends the
  // fault while the calls below are pending.
  mail.faults.switches.mostRequests = 0
  setTimeout(() => mail.faults.clear(), 100)
  const call = { method: 'Mailbox/get', accountId: mail.account(anna.login).id, using: [MAIL], callId: 'test' }
  // Both are started before either is awaited, so JMAP and WebDAV meet the busy server together.
  const responses = [callMethod(connection, call), sendDavRequest(connection, 'PROPFIND', `/dav/cal/${anna.login}/`)]
  expect(await Promise.all(responses)).toMatchObject([{ kind: 'response' }, { status: 207 }])
})

test('requests are repeated while the rate limit is exceeded, until they are aborted', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const connection = await connectionFor(mail, anna)
  let requests = 0
  const reject = (retryAfter: string) => new Response(null, { status: 429, headers: { 'retry-after': retryAfter } })
  const controller = new AbortController()
  const call = { method: 'Mailbox/get', accountId: mail.account(anna.login).id, using: [MAIL], callId: 'test' }

  const briefly = withChanges(connection, {
    // The first two requests are rejected without a waiting time, and the third reaches the
    // server, hence the count of 3.
    fetcher: async (url, init) => (++requests < 3 ? reject('0') : fetch(url, init)),
  })
  briefly.retryUntil = controller.signal
  expect(await callMethod(briefly, call)).toMatchObject({ kind: 'response' })
  expect(requests).toBe(3)

  // The server asks for an hour's wait, so the test can end in time only if the abort interrupts
  // it.
  const forAnHour = withChanges(connection, { fetcher: async () => reject('3600') })
  forAnHour.retryUntil = controller.signal
  const response = callMethod(forAnHour, call)
  setTimeout(() => controller.abort(), 20)
  await expect(response).rejects.toThrow('aborted')
})

test('mail is read while WebDAV requests get no response', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const late = Promise.withResolvers<Response>()
  const connection = withChanges(await connectionFor(mail, anna), {
    // WebDAV requests share one promise that stays open until the test resolves it, while others
    // go to the server.
    fetcher: async (url, init) => (new URL(url).pathname.startsWith('/dav/') ? late.promise : fetch(url, init)),
  })
  const requests = Array.from({ length: 5 }, () => sendDavRequest(connection, 'PROPFIND', `/dav/cal/${anna.login}/`))
  const call = { method: 'Mailbox/get', accountId: mail.account(anna.login).id, using: [MAIL], callId: 'test' }
  // The timer turns a blocked call into a failed comparison with "nothing" instead of a test that
  // hangs.
  const response = await Promise.race([callMethod(connection, call), sleep(2000, 'nothing')])
  // Resolved before the expectation, so that no request is left open if it fails.
  late.resolve(new Response())
  await Promise.all(requests)
  expect(response).toMatchObject({ kind: 'response' })
})

test('mail is read during any number of long uploads', async () => {
  const mail = await startMailServer({ accounts: [anna] })
  onTestFinished(() => mail.close())
  const connection = await connectionFor(mail, anna)
  const accountId = mail.account(anna.login).id
  const controller = new AbortController()
  const options = { limit: 100, signal: controller.signal, urlErrorMessage: '' }
  const uploads = Array.from({ length: 5 }, () => {
    // This stream never delivers data or ends, so the upload keeps waiting for its 100 bytes.
    const content = new Readable({ read() {} })
    return sendBlob(connection, { accountId, type: 'video/mp4', size: 100, content }, options)
  })
  // Attached before the abort, so that the rejections it causes are handled. `allSettled` also
  // waits for all five, where `Promise.all` would stop at the first rejection.
  const ended = Promise.allSettled(uploads)
  const call = { method: 'Mailbox/get', accountId, using: [MAIL], callId: 'test' }
  const response = await Promise.race([callMethod(connection, call), sleep(2000, 'nothing')])
  // One signal ends all the uploads. Without it, waiting for them would not finish.
  controller.abort()
  await ended
  expect(response).toMatchObject({ kind: 'response' })
})
