/*
 * Tests sending mail through JMAP against a real server that is started for each test. A helper
 * creates a draft and submits it in one request, and the tests then check what reached Bob's
 * account, what the server recorded as sent, and where Ann's own copy ended up. Time moves only
 * through the server's clock, so scheduled messages need no waiting.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { type MailServer, startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

const accounts = ['ann@example.org', 'bob@example.org'].map((login) => ({
  login,
  password: 'secret',
  displayName: login,
}))
/**
 * Mailbox ids in Ann's account, used as they are in patches and in queries of the store.
 */
const drafts = 'd'
const sent = 'e'

let server: MailServer
let ann: TestClient

beforeEach(async () => {
  server = await startMailServer({ accounts, rateLimits: false })
  ann = new TestClient(server, 'ann@example.org', 'secret')
})
afterEach(() => server.close())

const getBobsMessages = () => server.account('bob@example.org').messages.inOrder()

/** Writes a message and sends it in the same request, like a client. */
async function send(submission: JsonObject = {}, more: JsonObject = {}) {
  // The arguments are merged last: submission overrides the fields of the created submission, such
  // as identityId, and more adds arguments to the EmailSubmission/set call.
  const { accountId } = ann
  const email = {
    mailboxIds: { [drafts]: true },
    keywords: { $draft: true },
    from: [{ email: 'ann@example.org' }],
    to: [{ email: 'bob@example.org' }],
    bcc: [{ email: 'secret@elsewhere.org' }],
    subject: 'Hello',
    bodyValues: { t: { value: 'Hi' } },
    textBody: [{ partId: 't' }],
  }
  // A patch by path: null takes the message out of the drafts and removes the keyword, true files
  // it as sent. Other mailboxes and keywords stay untouched.
  const asSent = { [`mailboxIds/${drafts}`]: null, [`mailboxIds/${sent}`]: true, 'keywords/$draft': null }
  const responses = await ann.request(
    ['Email/set', { accountId, create: { draft: email } }, 'e'],
    [
      'EmailSubmission/set',
      {
        accountId,
        create: { send: { emailId: '#draft', identityId: 'a', ...submission } },
        onSuccessUpdateEmail: { '#send': asSent },
        ...more,
      },
      's',
    ],
  )
  // The second response is the one for EmailSubmission/set. The creation is in either created or
  // notCreated, under the key send.
  const { created, notCreated } = responses[1]![1] as {
    created?: { send: JsonObject }
    notCreated?: { send: JsonObject }
  }
  // For a rejected submission, submission holds the error, and id is the text "undefined", so id
  // is only useful after a success.
  return { responses, submission: (created?.send ?? notCreated?.send)!, id: String(created?.send.id) }
}

const getSubmission = async (id: string) =>
  (await ann.call<{ list: JsonObject[] }>('EmailSubmission/get', { ids: [id] })).list[0]!

test('a message is delivered once, without the Bcc header, and filed as sent', async () => {
  const { responses, id } = await send()
  // One more response than calls: onSuccessUpdateEmail causes an Email/set of its own, which
  // answers with the call id of the submission.
  expect(responses.map(([name, , callId]) => [name, callId])).toEqual([
    ['Email/set', 'e'],
    ['EmailSubmission/set', 's'],
    ['Email/set', 's'],
  ])
  expect(getBobsMessages().map(({ source }) => source.toString())).toEqual([
    expect.stringMatching(/^Delivered-To: [\s\S]*\r\n\r\nHi$/),
  ])
  // Bob's copy must not reveal the blind recipient, although the next check shows that this
  // address did receive the message.
  expect(getBobsMessages()[0]!.source.toString()).not.toContain('secret@')
  // No envelope was given, so the recipients come from the To and Bcc fields of the message.
  expect(server.sent()).toMatchObject([{ from: 'ann@example.org', to: ['bob@example.org', 'secret@elsewhere.org'] }])
  const [own] = server.account('ann@example.org').messages.inOrder()
  expect([[...own!.mailboxIds], [...own!.keywords]]).toEqual([[sent], []])
  expect(await getSubmission(id)).toMatchObject({ undoStatus: 'final' })
  // The message has already gone out, so canceling comes too late.
  expect(await ann.call('EmailSubmission/set', { update: { [id]: { undoStatus: 'canceled' } } })).toMatchObject({
    notUpdated: { [id]: { type: 'cannotUnsend' } },
  })
})

test('a scheduled message is sent at its time, and can be canceled before that', async () => {
  // The fraction of a second is cut off because the server's sendAt is compared with this exact
  // text.
  const later = new Date(server.clock.now() + 3_600_000).toISOString().replace(/\.\d+/, '')
  const envelope = (parameters: JsonObject) => ({
    mailFrom: { email: 'ann@example.org', parameters },
    rcptTo: [{ email: 'bob@example.org' }],
  })
  const first = await send({ envelope: envelope({ HOLDUNTIL: later }) })
  expect(first.submission).toMatchObject({ sendAt: later, undoStatus: 'pending' })
  // HOLDFOR counts seconds, so this message is due after two hours, one hour later than the first.
  const second = await send({ envelope: envelope({ HOLDFOR: '7200' }) })
  // At 3,601 seconds the first message is due and the second, held for 7,200, is still pending and
  // can be canceled.
  server.clock.advance(3_601_000)
  expect(getBobsMessages()).toHaveLength(1)
  await ann.call('EmailSubmission/set', { update: { [second.id]: { undoStatus: 'canceled' } } })
  // The clock is now at 10,801 seconds, well past the second message's time, so a count of one
  // proves that canceling worked.
  server.clock.advance(7_200_000)
  expect(getBobsMessages()).toHaveLength(1)
  expect(await getSubmission(second.id)).toMatchObject({ undoStatus: 'canceled' })
})

test('a message to an unknown address is filed as sent, and only its delivery status shows the failure', async () => {
  const { submission, id } = await send({
    envelope: { mailFrom: { email: 'ann@example.org' }, rcptTo: [{ email: 'no@example.org' }] },
  })
  expect(submission).toMatchObject({ undoStatus: 'final' })
  expect(await getSubmission(id)).toMatchObject({ deliveryStatus: { 'no@example.org': { delivered: 'no' } } })
  expect(server.sent()).toEqual([])
  const { messages } = server.account('ann@example.org')
  // One message in the sent mailbox and one in total: the draft was moved, not copied.
  expect([messages.inOrder(sent).length, messages.inOrder().length]).toEqual([1, 1])
})

test.each([
  [{ sendAt: '2030-01-01T00:00:00Z' }, 'invalidProperties'],
  [{ identityId: 'zz' }, 'invalidProperties'],
  [{ envelope: { mailFrom: { email: 'bob@example.org' }, rcptTo: [] } }, 'forbiddenFrom'],
])('a submission with %j is rejected, and the draft remains', async (overrides, expectedType) => {
  const { submission, responses } = await send(overrides)
  expect(submission).toMatchObject({ type: expectedType })
  // Without a successful submission there is no third response, as the update that files the
  // message as sent doesn't run.
  expect(responses).toHaveLength(2)
  expect(server.sent()).toEqual([])
  expect(server.account('ann@example.org').messages.inOrder(drafts)).toHaveLength(1)
})
