/*
 * Tests sending, filing and the sender identity through the method calls of a client, against a
 * simulated mailbox and a provider whose reply each test supplies. The helper sender builds an
 * account with one draft, and its send function submits that draft and asks for it to be moved to
 * Sent afterwards. The tests then compare the response, the messages handed to the provider and
 * the contents of the folders. Several replace a mailbox method or queue a fault, so that a
 * failure or a competing change falls at a precise moment.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { BridgeError } from '../bridge-error.ts'
import { emailId, mailboxId } from '../ids.ts'
import { testAccount } from '../testing.ts'
import { fileRemaining } from './file-sent-message.ts'
import type { OutgoingMessage, SendOutcome } from './submit.ts'

const ADA = 'ada@tavro.test'
const BEN = 'ben@pond.example'
/**
 * The Bcc line tells the stored message from the transmitted one, which must not contain it.
 */
const DRAFT =
  'From: ada@tavro.test\r\nTo: ben@pond.example\r\nBcc: cleo@pond.example\r\nMessage-ID: <one@tavro.test>\r\n\r\nHello\r\n'
/**
 * An empty map means that no recipient was rejected.
 */
const sent: SendOutcome = { outcome: 'sent', rejected: new Map(), reply: '250 Kept' }

/** An account with one draft, whose provider responds to messages as specified. */
function sender(respond: (message: OutgoingMessage) => SendOutcome | Promise<SendOutcome> = () => sent) {
  const folders = { INBOX: {}, Drafts: { specialUse: '\\Drafts' }, Sent: { specialUse: '\\Sent' } }
  const messages: OutgoingMessage[] = []
  const account = testAccount(folders, async (message) => {
    messages.push(message)
    return respond(message)
  })
  const { mailbox, run } = account
  const uid = mailbox.deliver('Drafts', DRAFT, ['\\Draft', '\\Seen'])
  // The simulated Drafts folder has the UIDVALIDITY 1001, and Sent has 1002.
  const id = emailId({ path: 'Drafts', uidValidity: 1001, uid })
  // In a JMAP patch, null removes an entry and true adds it, so this moves the message from Drafts
  // to Sent and clears its draft keyword.
  const filing = {
    [`mailboxIds/${mailboxId('Drafts')}`]: null,
    [`mailboxIds/${mailboxId('Sent')}`]: true,
    'keywords/$draft': null,
  }
  // The recipient is listed twice on purpose: the provider must get the address once.
  const submission = {
    emailId: id,
    identityId: 'primary',
    envelope: { mailFrom: { email: ADA }, rcptTo: [{ email: BEN }, { email: BEN }] },
  }
  // The changes replace whole properties, so an envelope given here takes the place of the default
  // one. The key "#one" refers to the submission created as "one".
  const send = async (changes: JsonObject = {}, signal?: AbortSignal) => {
    const create = { one: { ...submission, ...changes } }
    const answer = await run('EmailSubmission/set', { create, onSuccessUpdateEmail: { '#one': filing } }, signal)
    return answer as Record<string, Record<string, JsonObject>>
  }
  const messagesIn = (path: string) => mailbox.folders.get(path)!.messages
  return { ...account, messages, id, send, messagesIn }
}

test('sends a draft without its Bcc field, and files it under its old id', async () => {
  const { run, send, messages, messagesIn, id } = sender()
  const { created } = await send()
  // The clock of the test account stands at zero, hence the time in 1970.
  expect(created!.one).toMatchObject({ undoStatus: 'final', sendAt: '1970-01-01T00:00:00Z' })
  expect(messages).toMatchObject([{ from: ADA, recipients: [BEN] }])
  expect(String(messages[0]!.source)).toBe(DRAFT.replace(/Bcc: .*\r\n/, ''))
  expect(messagesIn('Drafts')).toEqual([])
  // The filed copy keeps the Bcc line, unlike the transmitted one.
  expect(messagesIn('Sent').map(({ source, flags }) => [String(source), ...flags])).toEqual([[DRAFT, '\\Seen']])
  expect(await run('Email/get', { ids: [id], properties: ['mailboxIds'] })).toMatchObject({
    list: [{ id, mailboxIds: { [mailboxId('Sent')]: true } }],
  })
  // The move gave the message a new id. A query must find the submission by the old id and by this
  // one.
  const currentId = emailId({ path: 'Sent', uidValidity: 1002, uid: 1 })
  for (const emailIds of [[id], [currentId]])
    expect(await run('EmailSubmission/query', { filter: { emailIds } })).toMatchObject({ ids: [created!.one!.id] })
  expect(await run('EmailSubmission/query', { filter: { emailIds: ['x'] } })).toMatchObject({ ids: [] })
})

test('reports rejected recipients with the reason', async () => {
  const { run, send } = sender(() => ({ ...sent, rejected: new Map([[BEN, '550 Nobody here']]) }))
  // The sender is written in capitals to show that the comparison with the account's address
  // ignores case.
  await send({ envelope: { mailFrom: { email: ADA.toUpperCase() }, rcptTo: [{ email: BEN }, { email: ADA }] } })
  const { list } = await run('EmailSubmission/get', { ids: null, properties: ['deliveryStatus'] })
  expect(list).toMatchObject([
    {
      deliveryStatus: {
        [BEN]: { delivered: 'no', smtpReply: '550 Nobody here' },
        [ADA]: { delivered: 'unknown', smtpReply: '250 Kept' },
      },
    },
  ])
})

test.each([
  ['a message', [], { smtpReply: '550 Daily limit' }],
  ['a recipient', [[BEN, '550 Nobody here']], { deliveryStatus: { [BEN]: { smtpReply: '550 Nobody here' } } }],
] as [string, [string, string][], JsonObject][])('reports why %s was rejected', async (_, rejected, expected) => {
  // Without rejected recipients, the reply to the message is the reason. Otherwise the reply to
  // the recipient is reported in its place.
  const { send } = sender(() => ({ outcome: 'rejected', rejected: new Map(rejected), reply: '550 Daily limit' }))
  expect((await send()).notCreated!.one).toMatchObject(expected)
})

const to = (...emails: string[]) => ({
  envelope: { mailFrom: { email: ADA }, rcptTo: emails.map((email) => ({ email })) },
})
/**
 * One more than the 100 recipients that are allowed.
 */
const many = Array.from({ length: 101 }, (_, index) => `a${index}@pond.example`)

test.each<[string, JsonObject, string]>([
  ['nobody', to(), 'noRecipients'],
  ['101 people', to(...many), 'invalidProperties'],
  ['an address that could carry a command', to('a@b.test>\r\nDATA'), 'invalidProperties'],
  ['somebody else', { envelope: { mailFrom: { email: BEN }, rcptTo: [{ email: BEN }] } }, 'forbiddenFrom'],
  ['another sender', { identityId: 'other' }, 'forbiddenToSend'],
  ['a message that is gone', { emailId: 'x' }, 'invalidProperties'],
  [
    'a delivery option',
    { envelope: { mailFrom: { email: ADA, parameters: { RET: 'HDRS' } }, rcptTo: [{ email: BEN }] } },
    'invalidProperties',
  ],
])('does not send a message to or from %s', async (_, changes, type) => {
  const { send, messages, messagesIn } = sender()
  expect((await send(changes)).notCreated!.one).toMatchObject({ type })
  // Each of these is refused before anything reaches the provider, and the draft stays where it
  // was.
  expect([messages.length, messagesIn('Drafts').length]).toEqual([0, 1])
})

test('a failure before the content was transmitted is a refusal, and later the outcome is unknown', async () => {
  // After an "unknown" failure the provider may have accepted the message, so the whole call fails
  // instead of reporting it as not sent.
  const failing = (kind: 'unavailable' | 'unknown') => () => Promise.reject(new BridgeError(kind))
  expect((await sender(failing('unavailable')).send()).notCreated!.one).toMatchObject({ type: 'forbiddenToSend' })
  await expect(sender(failing('unknown')).send()).rejects.toMatchObject({ kind: 'unknown' })
  const { mailbox, send, messages } = sender()
  // Both faults strike while the draft is being looked up or read, so the provider is never asked.
  for (const method of ['list', 'fetch']) {
    mailbox.faults.push({ method, kind: 'unavailable' })
    expect((await send()).notCreated!.one).toMatchObject({ type: 'forbiddenToSend' })
  }
  expect(messages).toEqual([])
})

test('checks the password of the mailbox if the outgoing server rejects it', async () => {
  // The outgoing server rejects the password here, while the open mailbox connection still works.
  const { mailbox, send } = sender(() => Promise.reject(new BridgeError('auth')))
  expect((await send()).notCreated!.one).toMatchObject({ type: 'forbiddenToSend' })
  expect(mailbox.calls).toContain('signInAgain')
})

test.each(['select', 'fetch', 'store', 'move', 'list'])(
  'files a sent message although the connection breaks at "%s"',
  async (method) => {
    for (const at of [undefined, 'after'] as const) {
      const account = sender(() => {
        // The fault is queued only when the provider has the message, so reading the draft
        // beforehand succeeds and the filing is what breaks.
        account.mailbox.faults.push({ method, kind: 'unavailable', ...(at && { at }) })
        return sent
      })
      expect((await account.send()).created!.one).toMatchObject({ undoStatus: 'final' })
      // Neither a lost message nor a second copy is acceptable, whichever command fails.
      expect([account.messagesIn('Drafts').length, account.messagesIn('Sent').length]).toEqual([0, 1])
    }
  },
)

test('stores the sent message when its draft is deleted just before it is moved', async () => {
  const { mailbox, send, messagesIn } = sender()
  const { move } = mailbox
  // The draft vanishes before the real move runs, so the copy in Sent can only come from the
  // source that was kept from sending.
  mailbox.move = async (...args) => {
    await mailbox.expunge('Drafts', [1])
    await move.apply(mailbox, args)
    // Some servers report success although the message is gone.
    return { gone: [] }
  }
  await send()
  expect(messagesIn('Sent').map(({ source }) => String(source))).toEqual([DRAFT])
})

test('files a sent message and releases a rejected draft after the client has disconnected', async () => {
  const outcomes = [sent, { ...sent, outcome: 'rejected' as const }]
  for (const outcome of outcomes) {
    const controller = new AbortController()
    const { mailbox, send, messagesIn } = sender(() => {
      // The client disconnects while the provider is handling the message, before the outcome is
      // known.
      controller.abort()
      return outcome
    })
    await mailbox.store('Drafts', [1], { add: [SEND_PENDING] })
    await send({}, controller.signal)
    const folder = outcome === sent ? 'Sent' : 'Drafts'
    // The sent message keeps the pending keyword because the filing patch does not touch it. The
    // rejected draft must lose it, or it would stay marked as being sent.
    expect(messagesIn(folder).map(({ flags }) => flags.has(SEND_PENDING))).toEqual([outcome === sent])
  }
})

test.each(['submit', 'move'])(
  'keeps the sent message when somebody deletes the draft meanwhile (at "%s")',
  async (step) => {
    const { mailbox, send, messagesIn } = sender(async () => {
      // The draft is gone before filing begins in this case. In the other one it disappears only
      // as the move starts.
      if (step === 'submit') await mailbox.expunge('Drafts', [1])
      return sent
    })
    const { move } = mailbox
    mailbox.move = async (...args) => {
      await mailbox.expunge('Drafts', [1])
      return move.apply(mailbox, args)
    }
    await send()
    expect(messagesIn('Sent').map(({ source }) => String(source))).toEqual([DRAFT])
  },
)

test('files a message once when the remaining messages are filed at the same moment', async () => {
  const { mailbox, send, messagesIn, newRequest } = sender()
  const { move, fetch } = mailbox
  let others: Promise<void> | undefined
  // The second filing starts when the message has moved but the first filing has not yet heard of
  // it. The pause of 20 ms keeps that gap open.
  mailbox.move = async (...args) => {
    const moved = await move.apply(mailbox, args)
    others = fileRemaining(newRequest())
    await sleep(20)
    return moved
  }
  // Fetches are slowed down once the second filing has started, so that both are under way
  // together.
  mailbox.fetch = async (...args) => {
    const rows = await fetch.apply(mailbox, args)
    if (others) await sleep(50)
    return rows
  }
  await send()
  await others
  expect([messagesIn('Drafts').length, messagesIn('Sent').length]).toEqual([0, 1])
})

// The delay in milliseconds until the provider's own copy appears in Sent. The limit of 15 seconds
// below is needed because 6000 ms exceeds the default of Vitest.
test.each([
  ['in time', 500],
  ['late', 6000],
  ['not at all', undefined],
])(
  'keeps one copy when the provider files sent messages itself: %s',
  async (_, delay) => {
    const met = sender(() => {
      // The provider files what it was given, so its copy has no Bcc line.
      if (delay) setTimeout(() => met.mailbox.deliver('Sent', DRAFT.replace(/Bcc: .*\r\n/, ''), ['\\Seen']), delay)
      return sent
    })
    Object.assign(met.account.server, { smtp: { savesSent: true } })
    await met.send()
    // A late copy may still be a duplicate when send returns, so the test waits for the expunge
    // before it counts.
    if (delay === 6000) await vi.waitFor(() => expect(met.mailbox.calls).toContain('expunge'))
    expect([met.messagesIn('Drafts').length, met.messagesIn('Sent').length]).toEqual([0, 1])
    const { list } = await met.run('Email/get', { ids: [met.id], properties: ['mailboxIds'] })
    expect(list).toMatchObject([{ mailboxIds: { [mailboxId('Sent')]: true } }])
  },
  15_000,
)

test('does not delete the sent message with the draft when Gmail treats both as one', async () => {
  const met = sender(() => {
    met.mailbox.deliver('Sent', DRAFT, ['\\Seen'])
    return sent
  })
  const { account, mailbox } = met
  Object.assign(account.server, { smtp: { savesSent: true } })
  mailbox.capabilities.add('X-GM-EXT-1')
  const { fetch } = mailbox
  // Every row gets the same server id, which makes the draft and the sent copy look like one
  // message. Expunging the draft could then remove both.
  mailbox.fetch = async (...args) => (await fetch.apply(mailbox, args)).map((row) => ({ ...row, serverId: '1' }))
  await met.send()
  expect(mailbox.calls).not.toContain('expunge')
  expect(met.messagesIn('Drafts')).toEqual([])
})

test('stores the name and signature of the only sender', async () => {
  const { run } = sender()
  const { state } = await run('Identity/get')
  // One update is valid and the other names an unknown sender, which shows that each succeeds or
  // fails by itself.
  const update = { primary: { name: 'Ada', bcc: [{ email: BEN }] }, other: { name: 'x' } }
  expect(
    await run('Identity/set', { ifInState: state, update, create: { two: {} }, destroy: ['primary'] }),
  ).toMatchObject({
    updated: { primary: null },
    notUpdated: { other: { type: 'notFound' } },
    notCreated: { two: { type: 'forbidden' } },
    notDestroyed: { primary: { type: 'forbidden' } },
  })
  expect(await run('Identity/get', { properties: ['name', 'email', 'replyTo', 'bcc'] })).toMatchObject({
    list: [{ id: 'primary', name: 'Ada', email: ADA, replyTo: null, bcc: [{ name: null, email: BEN }] }],
  })
  // The name has changed since this state was read, so the whole call is refused.
  await expect(run('Identity/set', { ifInState: state })).rejects.toMatchObject({ type: 'stateMismatch' })
  // An invalid value fails only its own update, and the call still returns.
  const tooLong = { primary: { name: 'x'.repeat(1001) } }
  expect(await run('Identity/set', { update: tooLong })).toMatchObject({
    notUpdated: { primary: { type: 'invalidProperties' } },
  })
})
