/*
 * Tests push subscriptions and share notifications against a running mail server. A local HTTP
 * server plays the push service and collects the posted bodies in one list, from which the first
 * test takes each body once it has arrived. The tests share the mail server and its accounts, so
 * what one test changes is still there for the next.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type MailServer, startMailServer } from '../server.ts'
import { TestClient } from '../test-client.ts'

const accounts = ['ann', 'ben'].map((name) => ({
  login: `${name}@example.org`,
  password: 'secret',
  displayName: name,
}))
const receivedBodies: JsonObject[] = []
const relay = createServer((request, response) => {
  void request.toArray().then((chunks: Buffer[]) => {
    receivedBodies.push(JSON.parse(String(Buffer.concat(chunks))) as JsonObject)
    // Any 2xx status counts as delivered. With another one, the server would post the same change
    // again after a minute.
    response.writeHead(202).end()
  })
})
let server: MailServer
let ann: TestClient
let url: string

beforeAll(async () => {
  server = await startMailServer({ accounts })
  ann = new TestClient(server, 'ann@example.org', 'secret')
  // Port 0 lets the system pick a free port, so the URL can only be built once the relay is
  // listening.
  await new Promise<void>((listening) => relay.listen(0, '127.0.0.1', listening))
  url = `http://127.0.0.1:${(relay.address() as AddressInfo).port}/relay/token`
})
afterAll(async () => {
  relay.close()
  await server.close()
})

const set = (args: JsonObject) => ann.call('PushSubscription/set', args)
/**
 * Returns the created object or the error that prevented it, so that tests can check either. The
 * given properties override the defaults.
 */
const subscribe = async (properties: JsonObject = {}) => {
  const response = await set({ create: { k: { deviceClientId: 'd', url, types: ['EmailDelivery'], ...properties } } })
  return ((response.created ?? response.notCreated) as { k: JsonObject }).k
}

test('a verified subscription receives new mail until it is destroyed', async () => {
  const { id } = await subscribe()
  await vi.waitFor(() =>
    expect(receivedBodies).toMatchObject([{ '@type': 'PushVerification', pushSubscriptionId: id }]),
  )
  // Taking the body out empties the list, so the next length check counts only new posts.
  const { verificationCode } = receivedBodies.pop()!
  const verify = (code: unknown) => set({ update: { [String(id)]: { verificationCode: code } } })
  // Nothing is posted for this mail, because the subscription is only watched once the right code
  // has been returned.
  server.deliver('ann@example.org', 'Subject: unheard\r\n\r\n')
  expect(await verify('guessed')).toHaveProperty(`notUpdated.${id}.type`, 'invalidProperties')
  expect(await verify(verificationCode)).toHaveProperty('updated')

  // The subscription asks for EmailDelivery only, so the new mailbox must not cause a post of its
  // own.
  await ann.call('Mailbox/set', { create: { k: { name: 'Not posted' } } })
  server.deliver('ann@example.org', 'Subject: heard\r\n\r\n')
  await vi.waitFor(() => expect(receivedBodies).toHaveLength(1))
  const changed = { [ann.accountId]: { EmailDelivery: expect.any(String), Thread: expect.any(String) } }
  expect(receivedBodies.pop()).toMatchObject({ '@type': 'StateChange', changed })

  // Only one subscription a minute is verified.
  await subscribe()
  // The second subscription got no code and isn't verified, so with the first one destroyed nobody
  // is left to receive the next mail.
  expect(await set({ destroy: [id] })).toMatchObject({ destroyed: [id] })
  server.deliver('ann@example.org', 'Subject: unheard\r\n\r\n')
  // An absence can't be awaited, so this leaves enough time for an unwanted post, including a
  // verification, which is sent after 20 ms.
  await new Promise((later) => setTimeout(later, 100))
  expect(receivedBodies).toEqual([])
  // Moves the server's clock past the minute in which no further code is sent, without a real
  // wait.
  server.clock.advance(61_000)
  await subscribe()
  await vi.waitFor(() => expect(receivedBodies).toHaveLength(1))
})

// Covers plain http with a host name, https with an IP address, and text that is no URL.
test.each(['http://push.example.org/x', 'https://192.168.0.1/x', 'nowhere'])(
  '%s is not accepted as the address of a subscription',
  async (bad) => {
    expect(await subscribe({ url: bad })).toMatchObject({ type: 'invalidProperties', properties: ['url'] })
  },
)

test('a user is notified when somebody shares a mailbox, and can dismiss that', async () => {
  const ben = new TestClient(server, 'ben@example.org', 'secret')
  const share = (rights: JsonObject | null) =>
    ann.call('Mailbox/set', { update: { a: { [`shareWith/${ben.accountId}`]: rights } } })
  await share({ mayReadItems: true })
  // Sharing again with the same rights changes nothing, so the three calls lead to only two
  // notifications.
  await share({ mayReadItems: true })
  await share(null)
  const { ids } = await ben.call<{ ids: string[] }>('ShareNotification/query')
  const { list } = await ben.call<{ list: JsonObject[] }>('ShareNotification/get', { ids })
  // The newest notification comes first: the withdrawal, then the original grant.
  expect(list).toMatchObject([
    { objectType: 'Mailbox', objectId: 'a', oldRights: { mayReadItems: true }, newRights: { mayReadItems: false } },
    { name: '', oldRights: { mayReadItems: false, mayShare: false }, newRights: { mayReadItems: true } },
  ])
  expect(await ben.call('ShareNotification/set', { destroy: ids })).toMatchObject({ destroyed: ids })
  expect(await ben.call('ShareNotification/query')).toMatchObject({ ids: [] })
})
