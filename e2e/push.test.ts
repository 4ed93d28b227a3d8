/*
 * Tests the push API over HTTP, with a plain client in place of a browser. A message delivered to
 * the mail server makes the app server send a push to the fake push service, where the test
 * inspects its payload and headers. The tests share one mail server and account but start their
 * own app servers, since they need different session directories. Pushes arrive some time after a
 * delivery, so the tests wait for them before they go on.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { startMailServer } from '../mailserver/server.ts'
import { TestPushService, vapidClaims } from '../server/push/testing.ts'
import type { PushStatus } from '../shared/accounts/push.ts'
import { Client, startTavro, testServer } from './tavro.ts'

const ada = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }
const mail = await startMailServer({ accounts: [ada] })
afterAll(() => mail.close())
const deliver = () => mail.deliver(ada.login, 'From: cy@shop.example\r\nSubject: A secret\r\n\r\nHello\r\n')

test('notifies a browser of new mail, even after a restart, until its push subscription has expired', async () => {
  const service = new TestPushService()
  let ahead = 0
  const options = {
    sessionDirectory: mkdtempSync(join(tmpdir(), 'tavro-test-')),
    fetcher: service.fetcher,
    // Reads `ahead` at each call, so raising it later moves the clock of the running server.
    now: () => Date.now() + ahead,
  }
  const servers = [testServer(`${mail.url}/jmap/session`)]
  const first = await startTavro(servers, options)
  const client = new Client(first.url)
  const { primaryAccountId, connectionId } = await client.signIn(ada.login, ada.password, { remember: true })
  const browser = service.subscription('phone')
  // The endpoint tells the server which browser is asking, since the status is that of one
  // subscription and not of the account.
  const status = async () => (await client.get<PushStatus>('api/push', { endpoint: browser.endpoint })).body
  const { publicKey } = await status()

  const subscribed = await client.post('api/push', { ...browser, accounts: [primaryAccountId] })
  expect(subscribed).toMatchObject({ status: 200, body: { enabled: true, accounts: [primaryAccountId] } })
  deliver()
  await vi.waitFor(() => expect(service.received).toHaveLength(1))
  // The mail server reports the second message a second later. The browser doesn't need another notification for it.
  deliver()
  // A push that must not come can't be awaited, so this waits for a fixed time that covers the
  // report of the second message.
  await new Promise((later) => setTimeout(later, 1300))
  const [{ payload, headers }] = service.received as [(typeof service.received)[0]]
  const scope = expect.stringMatching(/^[a-f\d]{64}$/)
  expect(service.received).toHaveLength(1)
  // `toEqual` allows no further fields, so the subject and sender of the message can't have
  // slipped into the push.
  expect(payload).toEqual({ v: 1, kind: 'mail', scope, accountId: primaryAccountId, connectionId })
  expect(vapidClaims(headers.get('authorization')!, publicKey!)).toMatchObject({ sub: first.url })

  await first.close()
  // The second server uses the same directory, and the same port so that the client's address
  // still fits. The client doesn't sign in again, so its session must have survived as well.
  const second = await startTavro(servers, { ...options, port: Number(new URL(first.url).port) })
  // The public key must be the same as before the restart, because a browser's subscription is
  // tied to the key that it was created with.
  expect(await status()).toMatchObject({ enabled: true, publicKey })
  // Moves past the two-second gap between pushes to an account, so the next message leads to a
  // push at once.
  ahead = 2000
  service.status = 410
  deliver()
  await vi.waitFor(() => expect(service.received).toHaveLength(2))
  // The 410 reply removes the subscription, which happens after the push was recorded and so needs
  // a wait of its own.
  await vi.waitFor(async () => expect(await status()).toEqual({ available: true, publicKey, enabled: false }))
  await second.close()
})

test('accepts only small requests with a valid token at the push relay', async () => {
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  const client = new Client(tavro.url)
  const path = `api/push/relay/${'a'.repeat(43)}`
  expect((await client.post(path, { '@type': 'StateChange', changed: {} })).status).toBe(404)
  // The token is as unknown as in the request above, yet the reply is 413 and not 404: the size is
  // checked before the token.
  expect((await client.post(path, { long: 'x'.repeat(9000) })).status).toBe(413)
  await client.signIn(ada.login, ada.password)
  // Subscriptions can't be saved without a session directory.
  expect((await client.get('api/push')).body).toEqual({ available: false, enabled: false })
  expect(await client.post('api/push', {})).toMatchObject({ status: 503, body: { code: 'PUSH_UNAVAILABLE' } })
  await tavro.close()
})
