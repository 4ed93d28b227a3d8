/*
 * Runs the sending code against a real mail server in the same process, whose store, clock and
 * faults the tests can reach directly. Most tests save a draft, send it, and compare what the
 * client reports with what the server has delivered. The server, its accounts and its clock are
 * shared, so messages pile up and time only moves forward; that is why copies are counted by draft
 * id. Faults and replaced fetchers interrupt a chosen request, to show that a message is never
 * sent twice and that a draft isn't blocked without need.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { DraftSaveInput, ScheduledItem } from '../../../shared/mail/drafts.ts'
import { NOT_REACHED } from '../../bridge/sending/submissions.ts'
import type { ServerEntry } from '../../config-types.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { DraftJmap } from '../drafts/draft-jmap.ts'
import { MailActions } from '../organizing/mail-actions.ts'
import { ScheduledJmap } from './scheduled-jmap.ts'
import { SubmissionJmap, sendStatus } from './submission-jmap.ts'

const HOUR = 3_600_000
const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
const connection = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
// A fault that a test has added but not used up would otherwise hit the requests of the next test.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

function sender(settings: Partial<ServerEntry> = {}): SubmissionJmap {
  return new SubmissionJmap(withChanges(connection, { settings }), accountId)
}

const drafts = () => new DraftJmap(connection, accountId)
const queue = () => new ScheduledJmap(connection, accountId)

/**
 * Each call creates a new draft unless `change` contains the `draftId` and `id` of a saved one,
 * which makes it the next revision. Since `change` comes last, it can replace any default, such as
 * the recipient.
 */
async function saveDraft(change: Partial<DraftSaveInput> = {}, service = drafts()) {
  const { identities, draftMailboxes } = await service.mail.writingOptions()
  return service.save({
    draftId: randomUUID(),
    operationId: randomUUID(),
    identityId: identities[0]!.id,
    mailboxId: draftMailboxes[0]!.id,
    subject: 'Pond',
    body: 'Frogs',
    to: ben.login,
    ...change,
  })
}

/**
 * The time comes from the clock of the mail server, which tests move forward, and not from the
 * system.
 */
const send = (draft: { id: string; draftId: string; sendAt?: unknown }) => sender().send(draft, mail.clock.now())
const status = ({ id, draftId }: { id: string; draftId: string }) =>
  sendStatus(connection, accountId, id, draftId, mail.clock.now())
/**
 * Revisions of a draft share its `draftId`, so this counts the copies of all of them together.
 */
const countCopies = ({ draftId }: { draftId: string }) =>
  mail.sent().filter(({ source }) => source.includes(draftId)).length
const timeAfter = (milliseconds: number) => new Date(mail.clock.now() + milliseconds).toISOString()

describe('sending', () => {
  test('delivers the message once to each recipient, and moves it to the Sent folder', async () => {
    // Ben is in two fields, but must get one copy.
    const draft = await saveDraft({ cc: `c@elsewhere.test, ${ben.login}`, bcc: 'd@elsewhere.test' })
    const sent = await send(draft)
    expect(sent).toEqual({ status: 'accepted', submissionId: expect.any(String), sendAt: expect.any(String) })
    // Sending the same revision again returns the existing submission, with the same id, instead
    // of creating another.
    expect(await send(draft)).toEqual(sent)
    expect(countCopies(draft)).toBe(1)
    expect(mail.sent().at(-1)?.to).toEqual([ben.login, 'c@elsewhere.test', 'd@elsewhere.test'])
    const account = mail.account(anna.login)
    const { mailboxIds, keywords } = account.messages.get(draft.id)!
    // Filing has removed `$draft`, but the keyword of the reservation stays on the sent message.
    expect([[...mailboxIds], [...keywords]]).toEqual([
      [account.mailboxAt('Sent Items').id],
      ['$seen', 'tavro-send-pending'],
    ])
  })

  test('verifies the delivery options', async () => {
    const deliveryOptions = { notifications: 'all', requireTls: true, readReceipt: false } as const
    // With these options, `needsConfirmation` returns true, so the result depends on the envelope
    // that the server has stored.
    const draft = await saveDraft({ deliveryOptions })
    expect(await send(draft)).toMatchObject({ status: 'accepted', sendAt: expect.any(String) })
    const [submission] = mail.account(anna.login).submissions.all().slice(-1)
    // A parameter without a value, such as REQUIRETLS, is null in the envelope.
    expect(submission?.envelope).toEqual({
      mailFrom: { email: anna.login, parameters: { REQUIRETLS: null, RET: 'HDRS' } },
      rcptTo: [{ email: ben.login, parameters: { NOTIFY: 'SUCCESS,FAILURE,DELAY' } }],
    })
  })

  // Each row has a fault, the error of the first attempt, and the status that is found afterwards.
  // If only the response is lost, the submission exists and is found. If the request is lost, only
  // the reservation is left, so the status stays unknown. Status 429 proves that nothing was
  // carried out, so the draft is free again.
  test.each<[string, Fault, string, string]>([
    ['a lost response', { at: 'EmailSubmission/set', effect: 'apply-then-drop' }, 'SEND_UNCERTAIN', 'accepted'],
    ['a lost request', { at: 'EmailSubmission/set', effect: 'drop' }, 'SEND_UNCERTAIN', 'unknown'],
    ['a busy server', { at: 'EmailSubmission/set', effect: 'status', status: 429 }, 'SEND_REJECTED', 'not-started'],
    [
      'an unreadable reservation',
      { at: 'Email/get', skip: 1, effect: 'drop', times: 2 },
      'SEND_UNCERTAIN',
      'not-started',
    ],
    ['a lost reservation', { at: 'Email/set', effect: 'apply-then-drop' }, 'SAVE_UNCERTAIN', 'unknown'],
  ])('reports the right status after %s, and sends no second copy', async (_, fault, code, expected) => {
    const draft = await saveDraft()
    mail.faults.add(fault)
    await expect(send(draft)).rejects.toMatchObject({ code })
    expect(await status(draft)).toMatchObject({ status: expected })
    const sentBefore = countCopies(draft)
    await send(draft).catch(() => undefined)
    // A second attempt adds a copy only if the status was "not-started". With "accepted" there is
    // one already, and with "unknown" there might be one, so nothing more is sent.
    expect([sentBefore, countCopies(draft)]).toEqual(
      { accepted: [1, 1], unknown: [0, 0], 'not-started': [0, 1] }[expected],
    )
    // Four hours exceed the three hours after which an attempt has certainly ended. The status
    // remains unknown then, but has `isOver`. The other results don't have this property.
    const later = await sendStatus(connection, accountId, draft.id, draft.draftId, mail.clock.now() + 4 * 3_600_000)
    expect(later.isOver).toBe(expected === 'unknown' || undefined)
  })

  /** Returns a function that sends a draft, but handles the first request with a certain text differently. */
  function sendWith(text: string, handle: (request: () => Promise<Response>) => Promise<Response>) {
    // Set before `handle` runs, so that later requests with the same text, such as repeated ones,
    // reach the server unchanged.
    let isHandled = false
    const fetcher: Fetcher = (url, init) => {
      if (isHandled || !String(init.body).includes(text)) return fetch(url, init)
      isHandled = true
      // The handler decides whether and when the real request is made, so it can act before or
      // after the server, or answer in its place.
      return handle(() => fetch(url, init))
    }
    const submission = new SubmissionJmap(withChanges(connection, { fetcher }), accountId)
    return (draft: { id: string; draftId: string }) => submission.send(draft, mail.clock.now())
  }

  /** Sends a draft, but the mail server only returns an error. */
  function sendWithError(error: JsonObject) {
    return sendWith('EmailSubmission/set', async () => {
      // The ids have to be those that `parseAttempt` looks for, or the result would be unknown
      // instead of rejected. As the real request is never made, the server has no submission.
      const response = ['EmailSubmission/set', { accountId, notCreated: { send: error } }, 'submission']
      return Response.json({ methodResponses: [response] })
    })
  }

  test('immediately does not count as scheduled, even if the message is still in the queue', async () => {
    const fetcher: Fetcher = async (url, init) => {
      // The server gets the submission a second after the time passed to `send`, so its `sendAt`
      // can lie in the future from the view of the client.
      if (String(init.body).includes('EmailSubmission/set')) mail.clock.advance(1000)
      const response = await fetch(url, init)
      // Together with the later `sendAt`, a pending submission looks just like a scheduled one.
      // The original response is passed as the options, which keeps its status and headers.
      return new Response((await response.text()).replace('"undoStatus":"final"', '"undoStatus":"pending"'), response)
    }
    const service = new SubmissionJmap(withChanges(connection, { fetcher }), accountId)
    const draft = await saveDraft()
    expect(await service.send(draft, mail.clock.now())).toMatchObject({ status: 'accepted' })
  })

  test('succeeds while other mail arrives', async () => {
    const draft = await saveDraft()
    let calls = 0
    // Mail arrives at the fifth call, the tenth and so on, so the account changes between some
    // steps of sending but not between all of them.
    mail.faults.meanwhile = () =>
      ++calls % 5 === 0 && mail.deliver(anna.login, 'From: b@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    expect(await send(draft)).toMatchObject({ status: 'accepted' })
    expect(countCopies(draft)).toBe(1)
  })

  test('fails if another device has reserved the draft at the same time', async () => {
    const draft = await saveDraft()
    // The reservation succeeds at the server, but the message changes again before the client gets
    // the response. The client must then stop before the submission.
    const sending = sendWith('"keywords/tavro-send-pending":true', async (request) => {
      const response = await request()
      const { messages } = mail.account(anna.login)
      const message = messages.get(draft.id)!
      messages.update(message, message.mailboxIds, new Set([...message.keywords, 'other']))
      return response
    })
    await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    expect(countCopies(draft)).toBe(0)
  })

  test('never releases the reservation of another device', async () => {
    const draft = await saveDraft()
    // The refused submission makes the client release its reservation, which is the request that
    // the next lines intercept.
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'status', status: 429 })
    // The release is carried out, another device reserves the draft, and only then is the response
    // lost. If the client simply repeated the release, it would remove the reservation of the
    // other device, and both could send.
    const sending = sendWith('"keywords/tavro-send-pending":null', async (request) => {
      await request()
      const { messages } = mail.account(anna.login)
      const message = messages.get(draft.id)!
      messages.update(message, message.mailboxIds, new Set([...message.keywords, 'tavro-send-pending']))
      throw new TypeError('lost')
    })
    await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    // The keyword is still there, so the draft counts as possibly being sent.
    expect(await status(draft)).toEqual({ status: 'unknown' })
  })

  // In both cases the server can't have carried out anything, which `isUnprocessed` recognizes.
  test.each([
    ['has reached its rate limit', async () => new Response('', { status: 429, headers: { 'retry-after': '30' } })],
    ['cannot be reached', () => fetch('http://127.0.0.1:2/')],
  ])('can be tried again after the mail server %s', async (_, respond) => {
    const draft = await saveDraft()
    let isDown = false
    const fetcher: Fetcher = (url, init) => {
      // Once the submission has been tried, all further requests fail too. So the reservation
      // can't be released during `send`, unlike after a single refused request.
      isDown ||= String(init.body).includes('EmailSubmission/set')
      return isDown ? respond() : fetch(url, init)
    }
    const sending = new SubmissionJmap(withChanges(connection, { fetcher }), accountId)
    await expect(sending.send(draft, mail.clock.now())).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    // Checked through the working connection. The draft must not stay blocked by the reservation
    // that was left behind.
    expect(await status(draft)).toEqual({ status: 'not-started' })
    await send(draft)
    expect(countCopies(draft)).toBe(1)
  })

  // The mail server refuses this address with a 550 response.
  const nobody = 'nobody@tavro.test'

  test('to an unknown recipient leaves a draft that can be changed and sent', async () => {
    const draft = await saveDraft({ to: nobody })
    const submissions = mail.account(anna.login).submissions.all().length
    await expect(send(draft)).rejects.toMatchObject({ status: 400, code: 'SEND_REJECTED' })
    expect(await status(draft)).toEqual({ status: 'not-started' })
    // The failed submission must not remain in the account, where it would be taken for the
    // submission of this draft.
    expect(mail.account(anna.login).submissions.all()).toHaveLength(submissions)
    // The next revision has the default recipient, who exists.
    const corrected = await saveDraft({ draftId: draft.draftId, id: draft.id })
    expect(await send(corrected)).toMatchObject({ status: 'accepted' })
  })

  // Each row has an error of the server and a part of the message for the user. For the largest
  // size, 10,240,000 × 0.73 / 1,048,576 is about 7.1, which is rounded down to 7 MB. A final
  // period of a reason is removed before another one is added, so "Rejected as spam." doesn't end
  // with two.
  test.each([
    [
      'contains the addresses',
      { type: 'invalidRecipients', invalidRecipients: [ben.login] },
      `because of ${ben.login}.`,
    ],
    [
      'contains the response of the provider',
      { type: 'forbiddenToSend', smtpReply: '550 Limit exceeded' },
      ': 550 Limit exceeded.',
    ],
    ['mentions an unreachable server', { type: 'forbiddenToSend', description: NOT_REACHED }, 'Nothing was sent.'],
    [
      'contains a reason for the user',
      { type: 'smtpProtocolError', description: '5.7.1 Rejected as spam.' },
      ': 5.7.1 Rejected as spam.',
    ],
    ['contains the largest size', { type: 'tooLarge', maxSize: 10_240_000 }, 'files of up to 7 MB in total'],
    ['comes from the mail server itself', { type: 'serverFail' }, 'not accepting messages at the moment'],
  ])('fails with an error that %s', async (_, error, explanation) => {
    const draft = await saveDraft()
    const sendRejected = sendWithError(error)
    const refusal = { code: 'SEND_REJECTED', message: expect.stringContaining(explanation) }
    await expect(sendRejected(draft)).rejects.toMatchObject(refusal)
    // A definite rejection releases the reservation, so the same revision can be sent without
    // being saved again.
    expect([countCopies(draft), await status(draft)]).toEqual([0, { status: 'not-started' }])
    expect(await send(draft)).toMatchObject({ status: 'accepted' })
  })

  // Both descriptions match `UNCONFIRMED`. Although the server reports that it created no
  // submission, its outgoing server may have taken the message, so the reservation has to stay.
  test.each(['End data with <CR><LF>.<CR><LF>', 'System I/O error'])(
    'may have succeeded if Cyrus returns "%s"',
    async (description) => {
      const draft = await saveDraft()
      const sending = sendWithError({ type: 'smtpProtocolError', description })
      await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
      expect(await status(draft)).toEqual({ status: 'unknown' })
    },
  )

  test('finds an invalid address in the error description', async () => {
    // Only the last address is invalid. It is compared without regard to case, but shown as it is
    // written in the draft.
    const draft = await saveDraft({ to: `${ben.login}, ada@tavro.example, Cleo@Tavro.Con` })
    const message = expect.stringContaining('because of Cleo@Tavro.Con.')
    await expect(send(draft)).rejects.toMatchObject({ code: 'SEND_REJECTED', message })
  })

  test('to an unknown recipient does not count as sent if another device has restored the draft', async () => {
    const draft = await saveDraft({ to: nobody })
    // The server has processed the submission, but `send` doesn't have the response yet. In
    // between, the status check finds that nobody received the message and makes it a draft again.
    // `send` must then report the rejection too, and not take the existing submission for a
    // success.
    const sending = sendWith('onSuccessUpdateEmail', async (request) => {
      const response = await request()
      await expect(status(draft)).rejects.toMatchObject({ code: 'SEND_REJECTED' })
      return response
    })
    await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_REJECTED' })
  })

  test('reports rejected recipients, and never counts their messages as sent', async () => {
    const draft = await saveDraft({ to: nobody })
    // The submission exists, but the client doesn't learn that its only recipient was refused. The
    // later status check has to find out.
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'apply-then-drop' })
    await expect(send(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    // Now the requests that clean up after the rejection are disturbed as well. The user must
    // still get the reason, and the draft must be editable afterwards.
    mail.faults.add({ at: 'Email/set', effect: 'apply-then-drop' }, { at: 'EmailSubmission/set', effect: 'drop' })
    const refusal = { code: 'SEND_REJECTED', message: expect.stringContaining(`${nobody} (550 5.1.2`) }
    await expect(status(draft)).rejects.toMatchObject(refusal)
    expect(await drafts().load(draft.id)).toMatchObject({ submissionPending: false })

    // One of two recipients is refused. The message has been sent then, so the refusal is part of
    // the result and not an error.
    const partlySent = await saveDraft({ to: `${ben.login}, ${nobody}` })
    const refused = [{ email: nobody, reason: expect.stringContaining('550') }]
    expect(await send(partlySent)).toMatchObject({ status: 'accepted', refused })
    expect(await status(partlySent)).toMatchObject({ status: 'accepted', refused })
    const scheduledDraft = await saveDraft({ to: `${ben.login}, ${nobody}` })
    // The same applies to a scheduled message, whose recipients are already checked when it is
    // submitted.
    expect(await send({ ...scheduledDraft, sendAt: timeAfter(HOUR) })).toMatchObject({ status: 'scheduled', refused })
  })

  // With 99 tags, there is no room for the keyword of the reservation. With 98, the reservation
  // fits, but the keyword that marks the message as canceled doesn't.
  test.each([99, 98])('explains that an account with %i tags cannot have more', async (count) => {
    const full = { login: 'full@tavro.test', password: 'tavro', displayName: 'Full' }
    // A separate server, since the limit applies to the whole account and the tags would disturb
    // the other tests.
    const other = await startMailServer({ accounts: [full], rateLimits: false })
    const [account, connection] = [other.account(full.login), await connectionFor(other, full)]
    const { messages, id: accountId } = account
    const message = messages.get(other.deliver(full.login, 'Subject: Tagged\r\n\r\nFrogs').id)!
    messages.update(message, message.mailboxIds, new Set(Array.from({ length: count }, (_, index) => `tag${index}`)))
    const { id, draftId } = await saveDraft({ to: full.login }, new DraftJmap(connection, accountId))
    const sendAt = new Date(other.clock.now() + HOUR).toISOString()
    const sending = () => new SubmissionJmap(connection, accountId).send({ id, draftId, sendAt }, other.clock.now())
    const reason = expect.stringContaining('limit of tags')
    onTestFinished(() => other.close())
    // The second attempt shows that the first one left nothing behind that would let the message
    // through.
    if (count === 99) {
      // Without the keyword for the reservation, nothing is ever sent.
      for (const _ of 'ab') await expect(sending()).rejects.toMatchObject({ code: 'SEND_REJECTED', message: reason })
      expect(account.submissions.all()).toEqual([])
      return
    }
    expect(await sending()).toMatchObject({ status: 'scheduled' })
    const scheduled = new ScheduledJmap(connection, accountId)
    const [item] = (await scheduled.list()).items
    // The submission itself is canceled, but without the keyword the message can't become a draft
    // again, so there is a warning instead of an error.
    expect(await scheduled.cancel(item)).toMatchObject({ restoredDraft: false, warning: reason })
  })

  test('rejects invalid requests without a reservation', async () => {
    const draft = await saveDraft()
    const duplicated = await saveDraft()
    // Saved without the `id` of the first one, so two messages have the same draft id and it isn't
    // clear which is current.
    await saveDraft({ draftId: duplicated.draftId })
    const withoutRecipients = await saveDraft({ to: '' })
    // A reservation is an `Email/set` request, so an unchanged number proves that the checks come
    // first.
    const countWrites = () => mail.seen.filter(({ at }) => at === 'Email/set').length
    const before = countWrites()
    // The times are one second too early, beyond the limit of the session, with an offset instead
    // of "Z", on a day that doesn't exist, and null. The last one must fail rather than count as a
    // message without a time, which would be sent at once.
    for (const [request, code] of [
      [{ ...draft, draftId: randomUUID() }, 'DRAFT_CHANGED'],
      [{ ...draft, draftId: 'x' }, 'INVALID_DRAFT'],
      [duplicated, 'DRAFT_CHANGED'],
      [withoutRecipients, 'INVALID_RECIPIENTS'],
      [{ ...draft, sendAt: timeAfter(59_000) }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: timeAfter(31 * 24 * HOUR) }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: timeAfter(HOUR).replace('Z', '+00:00') }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: '2030-02-30T10:00:00Z' }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: null }, 'INVALID_SEND_TIME'],
    ] as const)
      await expect(send(request), code).rejects.toMatchObject({ code })
    const restrictions: [Partial<ServerEntry>, string][] = [
      [{ sending: false }, 'SENDING_DISABLED'],
      [{ sendRecipientAllowlist: ['other@tavro.test'] }, 'RECIPIENT_RESTRICTED'],
    ]
    // The async function turns an error that is thrown before a promise exists into a rejection,
    // so both kinds are accepted.
    for (const [settings, code] of restrictions)
      await expect((async () => sender(settings).send(draft))()).rejects.toMatchObject({ code })
    expect(countWrites()).toBe(before)
  })

  test('fails in a shared account without the right to send', async () => {
    const owner = mail.account(ben.login)
    // Anna gets every right to the folders, so that only the missing right to send can be the
    // cause of the error.
    for (const { shareWith } of owner.mailboxes.all()) shareWith.set(accountId, allRights(MAILBOX_RIGHTS))
    // Connects again, so that the session is from after the folders were shared.
    const submission = new SubmissionJmap(await connectionFor(mail, anna), owner.id)
    const draftId = randomUUID()
    const { id } = mail.deliver(ben.login, `X-Tavro-Draft-Id: ${draftId}\r\n\r\nFrogs`, 'Drafts')
    await expect(submission.send({ id, draftId })).rejects.toMatchObject({ code: 'SENDING_DISABLED' })
  })
})

describe('a scheduled message', () => {
  // Returns the entry of the queue rather than the draft, because `cancel` takes such an entry.
  async function scheduleMessage(): Promise<ScheduledItem & { draftId: string }> {
    const draft = await saveDraft()
    expect(await send({ ...draft, sendAt: timeAfter(HOUR) })).toMatchObject({ status: 'scheduled' })
    const { items } = await queue().list()
    return items.find(({ emailId }) => emailId === draft.id) as ScheduledItem & { draftId: string }
  }
  const cancel = (item: object) => queue().cancel(item)

  test('has the date on which it is sent, and is not sent before', async () => {
    // Without the milliseconds, so that the time can be compared exactly with dates that only have
    // seconds.
    const sentAt = timeAfter(5 * HOUR).replace(/\.\d+/, '')
    const draft = await saveDraft({ sentAt })
    expect(Date.parse(String(draft.sentAt))).toBe(Date.parse(sentAt))
    // A draft with a future date can't be sent immediately, as its recipients would see the wrong
    // date.
    await expect(send(draft)).rejects.toMatchObject({ code: 'INVALID_DRAFT' })
    // The session contains a longer maximum delay than the server supports.
    await expect(send({ ...draft, sendAt: timeAfter(10 * 24 * HOUR) })).rejects.toMatchObject({
      code: 'INVALID_SEND_TIME',
      message: expect.stringContaining('rejected this delivery time'),
    })
    expect(await send({ ...draft, sendAt: sentAt })).toMatchObject({ status: 'scheduled' })
    // The message is sorted by the time of its delivery, not by the time at which it was saved.
    expect(mail.account(anna.login).messages.get(draft.id)!.receivedAt).toBe(Date.parse(sentAt))
    const resaved = await saveDraft({ sentAt })
    // The new revision is saved without a date, and can therefore be sent at once.
    const { sentAt: _, ...now } = await saveDraft({ draftId: resaved.draftId, id: resaved.id })
    expect(await send(now)).toMatchObject({ status: 'accepted' })
  })

  test('is sent on time', async () => {
    const item = await scheduleMessage()
    expect(item).toMatchObject({ status: 'pending', subject: 'Pond', to: [{ email: ben.login }], editable: true })
    expect(countCopies(item)).toBe(0)
    // Moving the clock to the scheduled time makes the server deliver the message, after which it
    // is too late to cancel.
    mail.clock.advance(HOUR)
    expect(countCopies(item)).toBe(1)
    await expect(cancel(item)).rejects.toMatchObject({ code: 'TOO_LATE_TO_CANCEL' })
  })

  test('becomes a draft again when canceled, of which only the next revision can be sent', async () => {
    const item = await scheduleMessage()
    // The entry has to match the submission. With a different time, it may describe another one,
    // so nothing is canceled.
    await expect(cancel({ ...item, sendAt: timeAfter(HOUR) })).rejects.toMatchObject({ code: 'CANCEL_UNCERTAIN' })
    // The cancellation succeeds, but its response is lost. The client has to find out by itself,
    // and a repeated call gives the same result.
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'apply-then-drop' })
    const canceled = { status: 'canceled', id: item.emailId, restoredDraft: true }
    expect(await cancel(item)).toEqual(canceled)
    expect(await cancel(item)).toEqual(canceled)

    const draft = await drafts().load(item.emailId)
    expect(draft).toMatchObject({ submissionPending: false, requiresNewRevision: true })
    // The revision keeps the mark of its cancellation. Sending it again returns the old result
    // without an error, and sends nothing.
    expect(await send(draft)).toMatchObject({ status: 'canceled' })
    const next = await saveDraft({ draftId: draft.draftId, id: draft.id })
    expect(await send(next)).toMatchObject({ status: 'accepted' })
    // The original time has passed, so a submission that was still in the queue would have been
    // delivered by now. The one copy is that of the next revision.
    mail.clock.advance(2 * HOUR)
    expect(countCopies(draft)).toBe(1)
  })

  test('becomes a draft again while other mail arrives', async () => {
    const item = await scheduleMessage()
    // Mail arrives whenever messages are read, which changes the account between reading and
    // writing.
    mail.faults.meanwhile = (method) =>
      method === 'Email/get' && mail.deliver(anna.login, 'From: b@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    expect(await cancel(item)).toMatchObject({ restoredDraft: true })
  })

  // Restoring takes two writes: the first marks the message, the second moves it. `skip: 1` lets
  // the first one through, so each row interrupts a different step.
  test.each<[string, Fault]>([
    ['marked', { at: 'Email/set', effect: 'drop' }],
    ['moved', { at: 'Email/set', skip: 1, effect: 'drop' }],
  ])('that could not be %s is restored by the next attempt', async (_, fault) => {
    const item = await scheduleMessage()
    mail.faults.add(fault)
    // The submission is canceled in any case. Only the draft is incomplete, which is a warning,
    // and the next call continues from there.
    expect(await cancel(item)).toMatchObject({ status: 'canceled', restoredDraft: false, warning: expect.any(String) })
    expect(await cancel(item)).toMatchObject({ restoredDraft: true })
  })

  test('is listed in consistent pages', async () => {
    const first = await queue().list({ status: 'canceled' })
    expect(first).toMatchObject({ nextPosition: null })
    await scheduleMessage()
    // The state is from before the queue changed. A further page would repeat or skip entries, so
    // the client has to start again.
    const next = queue().list({ status: 'canceled', position: 25, queryState: first.queryState })
    await expect(next).rejects.toMatchObject({ code: 'QUEUE_CHANGED' })
    // Neither an unsupported status nor a position outside 0 to 10,000 is accepted.
    for (const options of [{ status: 'final' }, { position: -1 }, { position: 10_001 }])
      await expect(queue().list(options)).rejects.toMatchObject({ code: 'INVALID_QUEUE' })
  })
})

test("a colleague's draft can be edited, but only saved and sent with one of the user's own addresses", async () => {
  const { id, draftId } = await saveDraft()
  const { messages } = mail.account(anna.login)
  const source = messages.get(id)!.source.toString()
  // The sender is replaced by an address that isn't Anna's, and the draft id by a new one, so that
  // this isn't a second copy of the first draft.
  const changed = source.replace(/^From:.*$/m, `From: <${ben.login}>`).replace(draftId, randomUUID())
  const moved = mail.deliver(anna.login, changed, 'Drafts')
  messages.update(moved, moved.mailboxIds, new Set(['$draft', '$seen']))

  const opened = await drafts().load(moved.id)
  // No identity of the user matches the sender, so the field is empty. Sending and saving fail
  // until the user chooses an address of their own.
  expect(opened).toMatchObject({ identityId: '', body: 'Frogs' })
  await expect(send(opened)).rejects.toMatchObject({ code: 'SEND_PERMISSION' })
  await expect(saveDraft(opened)).rejects.toMatchObject({ code: 'DRAFT_PERMISSION' })
  expect(await send(await saveDraft({ id: moved.id, draftId: opened.draftId }))).toMatchObject({ status: 'accepted' })
  expect(mail.sent().at(-1)?.from).toBe(anna.login)
})

describe('a message in the trash', () => {
  const folder = (name: string) => mail.account(anna.login).mailboxAt(name).id
  const folderIds = ({ id }: { id: string }) => [...mail.account(anna.login).messages.get(id)!.mailboxIds]
  // The expected folder is part of the request, so each move also states where the message must be
  // beforehand.
  const move = (id: string, from: string, to: string) =>
    new MailActions(connection, accountId).membership({
      id,
      ...{ kind: 'restore', targetIds: [folder(to)], expectedMailboxIds: [folder(from)] },
    })

  test('can be neither edited nor sent, but moved back to Drafts', async () => {
    const draft = await saveDraft()
    await expect(move(draft.id, 'Drafts', 'Home')).rejects.toMatchObject({ code: 'DRAFT_ACTION' })
    await move(draft.id, 'Drafts', 'Deleted Items')
    await expect(drafts().load(draft.id)).rejects.toMatchObject({ code: 'DRAFT_PERMISSION' })
    await expect(saveDraft({ ...draft, body: 'Toads' })).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
    // Either code is correct here; what matters is that the message isn't sent.
    await expect(send(draft)).rejects.toMatchObject({ code: expect.stringMatching('SEND_PERMISSION|DRAFT_CHANGED') })
    await expect(move(draft.id, 'Deleted Items', 'Inbox')).rejects.toMatchObject({ code: 'DRAFT_ACTION' })
    // Moving the draft back doesn't change its revision, which can then be sent as before.
    await move(draft.id, 'Deleted Items', 'Drafts')
    expect(await send(draft)).toMatchObject({ status: 'accepted' })
  })

  test('cannot be a draft that is being sent, until a day later', async () => {
    const draft = await saveDraft()
    // The draft is left with a reservation but without a submission, so it may still be on its
    // way.
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'drop' })
    await expect(send(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    const moveToTrash = () => move(draft.id, 'Drafts', 'Deleted Items')
    await expect(moveToTrash()).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    // Moving takes no time as an argument, unlike `send`, so the date itself is replaced. Only
    // `Date` is faked, because the requests still need working timers.
    vi.useFakeTimers({ toFake: ['Date'], now: mail.clock.now() + 25 * HOUR })
    onTestFinished(() => void vi.useRealTimers())
    await moveToTrash()
    expect(folderIds(draft)).toEqual([folder('Deleted Items')])
  })

  test('cannot be scheduled, but is restored from there if it is', async () => {
    const draft = await saveDraft({ sentAt: timeAfter(HOUR) })
    await send({ ...draft, sendAt: timeAfter(HOUR) })
    const moveToTrash = () => move(draft.id, 'Sent Items', 'Deleted Items')
    await expect(moveToTrash()).rejects.toMatchObject({ code: 'SEND_SCHEDULED' })
    const { messages } = mail.account(anna.login)
    const message = messages.get(draft.id)!
    // Writes directly to the store, as if another mail program had moved the message past the
    // checks of this one.
    messages.update(message, new Set([folder('Deleted Items')]), message.keywords)
    const item = (await queue().list()).items.find(({ emailId }) => emailId === draft.id)
    expect(await queue().cancel(item)).toMatchObject({ restoredDraft: true })
    expect(folderIds(draft)).toEqual([folder('Drafts')])

    // Once a message is sent, it is an ordinary one and can be moved to the trash although it
    // still has the keyword of the reservation.
    const sent = await saveDraft()
    await send(sent)
    await move(sent.id, 'Sent Items', 'Deleted Items')
    expect(folderIds(sent)).toEqual([folder('Deleted Items')])
  })

  test.each(['edits', 'sends', 'schedules'])(
    'keeps its text and is not sent while another tab %s it',
    async (action) => {
      // Twelve rounds, in which the move starts 0 to 22 milliseconds after the other action, so
      // that it meets different steps of it.
      for (let delay = 0; delay < 24; delay += 2) {
        // A message can only be scheduled if its date was saved with it, so this action needs a
        // different draft.
        const draft = await saveDraft({ body: 'First', ...(action === 'schedules' && { sentAt: timeAfter(HOUR) }) })
        const other = {
          edits: () => saveDraft({ draftId: draft.draftId, id: draft.id, body: 'Second' }),
          sends: () => send(draft),
          schedules: () => send({ ...draft, sendAt: timeAfter(HOUR) }),
        }[action]!
        const before = countCopies(draft)
        // Either of the two may fail, depending on which is faster. Only the result of the other
        // tab is needed below.
        const [{ status }] = await Promise.allSettled([
          other(),
          new Promise((resolve) => setTimeout(resolve, delay)).then(() => move(draft.id, 'Drafts', 'Deleted Items')),
        ])
        // Scheduled messages are delivered now, so that they can be counted like the others.
        mail.clock.advance(2 * HOUR)
        // Finds all revisions in any folder, since saving may have left the text in a new message.
        const kept = mail
          .account(anna.login)
          .messages.inOrder()
          .filter(({ source }) => String(source).includes(draft.draftId))
        const inTrash = kept.filter(({ mailboxIds }) => mailboxIds.has(folder('Deleted Items')))
        // If the other tab has saved the draft, its text is there. Otherwise it is still in that tab.
        const text = status === 'fulfilled' ? 'Second' : 'First'
        // An edited draft has to keep its text somewhere. Otherwise there are two valid results:
        // the message is in the trash and wasn't sent, or it was sent once and isn't in the trash.
        if (action === 'edits') expect(kept.some(({ source }) => String(source).includes(text))).toBe(true)
        else expect([countCopies(draft) - before, inTrash.length]).toEqual(inTrash.length ? [0, 1] : [1, 0])
      }
    },
  )
})
