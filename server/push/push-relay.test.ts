/*
 * Tests the relay against a running mail server and a fake push service. The mail server posts to
 * a local HTTP receiver that only queues what arrives; the tests take it from there and pass it to
 * the relay, so they decide when a message reaches it. Stores and relays read the time from the
 * shared variable `now`, which tests move forward instead of waiting. Mail server, push service
 * and clock are new for each test, but the queue is shared, so a test has to take out what it
 * causes.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { connectionFor, withChanges } from '../jmap/testing.ts'
import { PushRelay } from './push-relay.ts'
import { PushStore } from './push-store.ts'
import { TestPushService } from './testing.ts'

const people = ['ada', 'ben'].map((name) => ({ login: `${name}@tavro.test`, password: 'tavro', displayName: name }))
const [ada, ben] = people as [(typeof people)[0], (typeof people)[0]]
let mail: MailServer
let now: number
let service: TestPushService
/**
 * Makes a new directory at each call, so stores only share a file if a test keeps the path.
 */
const path = () => join(mkdtempSync(join(tmpdir(), 'tavro-')), 'push')

beforeEach(async () => {
  mail = await startMailServer({ accounts: people, rateLimits: false })
  service = new TestPushService()
  now = Date.now()
})
afterEach(() => mail.close())

/** Receives the notifications of the mail server, which the tests then pass to the relay. */
const notifications: { token: string; body: JsonObject }[] = []
/**
 * The last segment of the URL is the token, since the relay subscribes with `api/push/relay/` and
 * the token.
 */
const receiver = createServer((request, response) => {
  void request.toArray().then((chunks: Buffer[]) => {
    notifications.push({ token: request.url!.split('/').at(-1)!, body: JSON.parse(String(Buffer.concat(chunks))) })
    response.writeHead(202).end()
  })
}).listen(0, '127.0.0.1')
afterAll(() => receiver.close())

/**
 * Leaves `signedIn` empty, so by default the relay finds no client for a record and notifies
 * without looking into the Inbox or waiting for the listing. Tests add clients if they need that.
 * The verification timeout runs in real time, not by `now`, so it is short.
 */
async function relayFor(person = ada) {
  const store = new PushStore(path(), Buffer.alloc(32), () => now)
  const relayUrl = `http://127.0.0.1:${(receiver.address() as AddressInfo).port}/`
  const options = { store, relayUrl, subject: 'https://app.test/', fetcher: service.fetcher }
  const signedIn: Awaited<ReturnType<typeof clientOf>>[] = []
  const relay = new PushRelay({ ...options, now: () => now, signedIn: () => [...signedIn], verificationTimeout: 300 })
  return { store, relay, signedIn, client: await clientOf(person) }
}

async function clientOf(person: typeof ada) {
  return { connection: await connectionFor(mail, person), session: { connectionId: 'default', csrf: person.login } }
}

/**
 * Plays the mail server's part of the verification. The status can't be awaited first, because the
 * relay only finishes subscribing once it has received the code.
 */
async function subscribe({ relay, client }: Awaited<ReturnType<typeof relayFor>>, name: string, accounts: string[]) {
  const status = relay.subscribe(client, { ...service.subscription(name), accounts })
  await vi.waitFor(() => expect(notifications).toHaveLength(1))
  const { token, body } = notifications.pop()!
  // A missing id must fail too: while the relay doesn't know its own id yet, a plain comparison
  // would find both undefined and accept the code.
  for (const pushSubscriptionId of ['other', undefined])
    expect(await relay.receive(token, { ...body, pushSubscriptionId })).toBe(400)
  // The relay may not have received the id of the subscription yet.
  await vi.waitFor(async () => expect(await relay.receive(token, body)).toBe(200))
  return { token, status: await status }
}

const change = (changed: JsonObject) => ({ '@type': 'StateChange', changed })

test('sends one notification per account in two seconds, and only for new mail', async () => {
  const set = await relayFor()
  const { id } = mail.account(ada.login)
  // The duplicate id is stored once, so it doesn't cause a second notification.
  const { token } = await subscribe(set, 'phone', [id, id])
  const { relay } = set
  const receive = (changed: JsonObject) => relay.receive(token, change(changed))
  // Neither counts: the first account has only changed messages, and the other isn't part of the
  // subscription. The request itself is still accepted.
  expect(await receive({ [id]: { Email: 's1' }, other: { EmailDelivery: 's1' } })).toBe(202)
  expect(service.received).toHaveLength(0)
  await receive({ [id]: { EmailDelivery: 's1' } })
  // The interval is 2000 ms from the last notification sent. After 1999 ms, s2 is dropped without
  // restarting it, so 1 ms later s3 gets through.
  now += 1999
  await receive({ [id]: { EmailDelivery: 's2' } })
  expect(service.received).toHaveLength(1)
  now += 1
  await receive({ [id]: { EmailDelivery: 's3' } })
  expect(service.received).toHaveLength(2)

  // The verification is over, so its message type is now invalid for this token. The last two
  // paths don't have the form of a token and are refused before any lookup.
  for (const [path, body, status] of [
    [token, { '@type': 'PushVerification' }, 400],
    [token, null, 400],
    [token.slice(1), change({}), 404],
    [`${token}/x`, change({}), 404],
  ] as const)
    expect(await relay.receive(path, body)).toBe(status)

  // Passes the lifetime of seven days, after which the record no longer counts, neither for the
  // browser's status nor for the mail server.
  now += 7 * 86_400_000
  expect(relay.status(set.client, service.subscription('phone').endpoint)).toMatchObject({ enabled: false })
  expect(await receive({ [id]: { EmailDelivery: 's4' } })).toBe(404)
})

test('sends no notification of mail that was delivered to another folder, such as spam', async () => {
  const set = await relayFor()
  const { id } = mail.account(ada.login)
  const { token } = await subscribe(set, 'phone', [id])
  // A busy Stalwart lists new messages late.
  const fetcher: Fetcher = (url, init) =>
    fetch(url, { ...init, body: String(init.body).replace('"limit":2', '"limit":0') })
  // With a signed-in client, the relay checks the Inbox before it notifies.
  set.signedIn.push({ ...set.client, connection: withChanges(set.client.connection, { fetcher }) })
  // Returns the total so far, so an unchanged number means that no notification was sent. The
  // clock moves 2000 ms each time, so that the minimum interval can't be the reason.
  const deliver = async (folder: string) => {
    mail.deliver(ada.login, 'Subject: Hello\r\n\r\nHi', folder)
    await vi.waitFor(() => expect(notifications).toHaveLength(1))
    now += 2000
    await set.relay.receive(token, notifications.pop()!.body)
    return service.received.length
  }
  // After a start, Tavro doesn't know yet which messages are new.
  expect(await deliver('Junk Mail')).toBe(1)
  expect(await deliver('Junk Mail')).toBe(1)
  expect(await deliver('Inbox')).toBe(2)
  expect(await deliver('Junk Mail')).toBe(2)
})

test('goes on notifying a browser that is signed in, also if nobody opens Tavro for a week', async () => {
  const set = await relayFor()
  const { relay, store, signedIn, client } = set
  const { token } = await subscribe(set, 'phone', [mail.account(ada.login).id])
  const later = { ...client, session: { ...client.session, csrf: 'a later sign-in' } }
  // One day before the end is within the three days in which `renew` extends a subscription.
  const goToLastDay = () => {
    now = store.list()[0]!.expires - 86_400_000
  }
  // The second round signs in again. Its status request stores the new sign-in in the record,
  // without which `renew` would find no client.
  for (const current of [client, later]) {
    relay.status(current, service.subscription('phone').endpoint)
    // Ben comes first, so the relay has to match the sign-in instead of taking any client.
    signedIn.splice(0, 2, await clientOf(ben), current)
    goToLastDay()
    await relay.renew()
    // Without the renewal, the subscription would have ended a day ago and the status would be
    // 404.
    now += 2 * 86_400_000
    expect(await relay.receive(token, change({}))).toBe(202)
  }

  // Now, that sign-in has ended. The browser shows a general notification for an unknown kind.
  goToLastDay()
  signedIn.pop()
  // The first report removes the sign-in's version from the record, so the second attempt sends
  // nothing.
  for (let attempt = 1; attempt <= 2; attempt++) await relay.renew()
  expect(service.received).toMatchObject([{ payload: { kind: 'sign-in-ended' } }])
})

test('does not tell people that their sign-in has ended while Tavro is shutting down', async () => {
  const set = await relayFor()
  for (const person of [ada, ben]) {
    const client = await clientOf(person)
    await subscribe({ ...set, client }, person.login, [mail.account(person.login).id])
    set.signedIn.push(client)
  }
  // Two of the seven days are left, so both records are due.
  now += 5 * 86_400_000
  // Empties the list while `renew` is waiting for the mail server. If it read the list again for
  // the second record, that user would be told that the sign-in has ended.
  mail.faults.meanwhile = () => {
    set.signedIn.length = 0
  }
  await set.relay.renew()
  expect([set.signedIn, service.received]).toEqual([[], []])
})

test('if the mail server does not verify a new subscription, neither that nor the old one remains', async () => {
  const set = await relayFor()
  const { relay, store, client } = set
  const accounts = [mail.account(ada.login).id]
  await subscribe(set, 'phone', accounts)
  // The mail server verifies only one subscription per minute.
  await expect(relay.subscribe(client, { ...service.subscription('phone'), accounts })).rejects.toMatchObject({
    status: 504,
    code: 'PUSH_NOT_VERIFIED',
    logMessage: undefined,
  })
  // The old record is removed before the new subscription is requested, so a timeout leaves none.
  expect(store.list()).toEqual([])
  // If no mail server has ever sent anything, a message is logged for the operator.
  const unreached = (await relayFor()).relay.subscribe(client, { ...service.subscription('phone'), accounts })
  // Each relay remembers by itself which servers have sent something, so this new one has no sign
  // yet that its URL can be reached.
  await expect(unreached).rejects.toMatchObject({ logMessage: expect.stringContaining('if pushRelayUrl is right') })
  // One unknown account is enough to reject the request, even if the others are available.
  for (const [wrong, code] of [
    [{ accounts: ['x', ...accounts] }, 'INVALID_ACCOUNT'],
    [{ accounts: [] }, 'INVALID_ACCOUNT'],
    [{ endpoint: 'https://intranet.example/' }, 'INVALID_SUBSCRIPTION'],
  ] as const)
    await expect(
      relay.subscribe(client, { ...service.subscription('phone'), accounts, ...wrong }),
    ).rejects.toMatchObject({ status: 400, code })
})

test('logs no advice if the mail server does not support notifications', async () => {
  const { relay, client } = await relayFor()
  // The call id has to be that of the relay's create call, or the error would not be found and
  // count as a general rejection.
  const fetcher = async () => Response.json({ methodResponses: [['error', { type: 'unknownMethod' }, 'c']] })
  const cyrus = { ...client, connection: withChanges(client.connection, { fetcher }) }
  const subscription = { ...service.subscription('phone'), accounts: [mail.account(ada.login).id] }
  const failure = { code: 'PUSH_UNAVAILABLE', logMessage: undefined }
  await expect(relay.subscribe(cyrus, subscription)).rejects.toMatchObject(failure)
})

test('a user who unsubscribes during the verification gets no notifications', async () => {
  const { relay, store, client } = await relayFor()
  const phone = service.subscription('phone')
  const status = relay.subscribe(client, { ...phone, accounts: [mail.account(ada.login).id] })
  await vi.waitFor(() => expect(notifications).toHaveLength(1))
  // There is no record yet, so this only withdraws the pending request. The code is still accepted
  // afterwards.
  await relay.unsubscribe(client, phone.endpoint)
  const { token, body } = notifications.pop()!
  await vi.waitFor(async () => expect(await relay.receive(token, body)).toBe(200))
  expect(await status).toMatchObject({ available: true, enabled: false })
  expect(store.list()).toEqual([])
  // The one call comes from the end of the verification, when the relay sees that the request was
  // withdrawn.
  expect(mail.seen.filter(({ at, args }) => at === 'PushSubscription/set' && args?.destroy)).toHaveLength(1)
})

test('a browser has a separate subscription for each mailbox', async () => {
  const set = await relayFor()
  const second = { ...set, client: await clientOf(ben) }
  await subscribe(set, 'phone', [mail.account(ada.login).id])
  await subscribe(second, 'phone', [mail.account(ben.login).id])
  const { endpoint } = service.subscription('phone')
  // Both records have the same endpoint and differ in their owner, so only Ada's may be removed.
  expect(await set.relay.unsubscribe(set.client, endpoint)).toMatchObject({ available: true, enabled: false })
  expect(set.relay.status(second.client, endpoint)).toMatchObject({ enabled: true })
  expect(set.store.list()).toHaveLength(1)
})

test('replaces a file that cannot be decrypted', () => {
  const file = path()
  const first = new PushStore(file, Buffer.alloc(32), () => now)
  expect(new PushStore(file, Buffer.alloc(32), () => now).vapid).toEqual(first.vapid)
  writeFileSync(file, 'damaged')
  const second = new PushStore(file, Buffer.alloc(32), () => now)
  expect(second.vapid.d).not.toBe(first.vapid.d)
  // The new keys must have been saved over the damaged file, or each start would create others.
  expect(new PushStore(file, Buffer.alloc(32), () => now).vapid).toEqual(second.vapid)
})
