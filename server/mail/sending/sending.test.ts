import { randomUUID } from 'node:crypto'
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { DraftSaveInput, ScheduledItem } from '../../../shared/mail/drafts.ts'
import { NOT_REACHED } from '../../bridge/sending/submissions.ts'
import type { ServerEntry } from '../../config-types.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { DraftJmap } from '../drafts/draft-jmap.ts'
import { MailActions } from '../organising/mail-actions.ts'
import { ScheduledJmap } from './scheduled-jmap.ts'
import { SubmissionJmap, sendStatus } from './submission-jmap.ts'

const HOUR = 3_600_000
const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
const service = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

function sender(settings: Partial<ServerEntry> = {}): SubmissionJmap {
  return new SubmissionJmap(withChanges(service, { settings }), accountId)
}

const drafts = () => new DraftJmap(service, accountId)
const queue = () => new ScheduledJmap(service, accountId)

async function saved(change: Partial<DraftSaveInput> = {}, service = drafts()) {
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

const send = (draft: { id: string; draftId: string; sendAt?: unknown }) => sender().send(draft, mail.clock.now())
const status = ({ id, draftId }: { id: string; draftId: string }) =>
  sendStatus(service, accountId, id, draftId, mail.clock.now())
const copies = ({ draftId }: { draftId: string }) => mail.sent().filter(({ source }) => source.includes(draftId)).length
const inTime = (milliseconds: number) => new Date(mail.clock.now() + milliseconds).toISOString()

describe('sending', () => {
  test('delivers once, to everybody once, and files the message as sent', async () => {
    const draft = await saved({ cc: `c@elsewhere.test, ${ben.login}`, bcc: 'd@elsewhere.test' })
    const sent = await send(draft)
    expect(sent).toEqual({ status: 'accepted', submissionId: expect.any(String), sendAt: expect.any(String) })
    expect(await send(draft)).toEqual(sent)
    expect(copies(draft)).toBe(1)
    expect(mail.sent().at(-1)?.to).toEqual([ben.login, 'c@elsewhere.test', 'd@elsewhere.test'])
    const account = mail.account(anna.login)
    const { mailboxIds, keywords } = account.messages.get(draft.id)!
    expect([[...mailboxIds], [...keywords]]).toEqual([
      [account.mailboxAt('Sent Items').id],
      ['$seen', 'tavro-send-pending'],
    ])
  })

  test('confirms what was asked of the delivery', async () => {
    const deliveryOptions = { notifications: 'all', requireTls: true, readReceipt: false } as const
    const draft = await saved({ deliveryOptions })
    expect(await send(draft)).toMatchObject({ status: 'accepted', sendAt: expect.any(String) })
    const [submission] = mail.account(anna.login).submissions.all().slice(-1)
    expect(submission?.envelope).toEqual({
      mailFrom: { email: anna.login, parameters: { REQUIRETLS: null, RET: 'HDRS' } },
      rcptTo: [{ email: ben.login, parameters: { NOTIFY: 'SUCCESS,FAILURE,DELAY' } }],
    })
  })

  test.each<[string, Fault, string, string]>([
    ['a lost answer', { at: 'EmailSubmission/set', effect: 'apply-then-drop' }, 'SEND_UNCERTAIN', 'accepted'],
    ['a lost request', { at: 'EmailSubmission/set', effect: 'drop' }, 'SEND_UNCERTAIN', 'unknown'],
    ['a busy server', { at: 'EmailSubmission/set', effect: 'status', status: 429 }, 'SEND_REJECTED', 'not-started'],
    [
      'a reservation that cannot be read',
      { at: 'Email/get', skip: 1, effect: 'drop', times: 2 },
      'SEND_UNCERTAIN',
      'not-started',
    ],
    ['a lost reservation', { at: 'Email/set', effect: 'apply-then-drop' }, 'SAVE_UNCERTAIN', 'unknown'],
  ])('after %s tells the truth and sends no second copy', async (_, fault, code, then) => {
    const draft = await saved()
    mail.faults.add(fault)
    await expect(send(draft)).rejects.toMatchObject({ code })
    expect(await status(draft)).toMatchObject({ status: then })
    const sentBefore = copies(draft)
    await send(draft).catch(() => undefined)
    expect([sentBefore, copies(draft)]).toEqual({ accepted: [1, 1], unknown: [0, 0], 'not-started': [0, 1] }[then])
    const later = await sendStatus(service, accountId, draft.id, draft.draftId, mail.clock.now() + 4 * 3_600_000)
    expect(later.isOver).toBe(then === 'unknown' || undefined)
  })

  /** Sends while something happens around the request that contains a text, the first time. */
  function sendWith(text: string, happening: (request: () => Promise<Response>) => Promise<Response>) {
    let happened = false
    const fetcher: Fetcher = (url, init) => {
      if (happened || !String(init.body).includes(text)) return fetch(url, init)
      happened = true
      return happening(() => fetch(url, init))
    }
    const around = new SubmissionJmap(withChanges(service, { fetcher }), accountId)
    return (draft: { id: string; draftId: string }) => around.send(draft, mail.clock.now())
  }

  test('at once is not taken for later while the message is still in the queue, and the next second begins', async () => {
    const fetcher: Fetcher = async (url, init) => {
      if (String(init.body).includes('EmailSubmission/set')) mail.clock.advance(1000)
      const response = await fetch(url, init)
      return new Response((await response.text()).replace('"undoStatus":"final"', '"undoStatus":"pending"'), response)
    }
    const sending = new SubmissionJmap(withChanges(service, { fetcher }), accountId)
    const draft = await saved()
    expect(await sending.send(draft, mail.clock.now())).toMatchObject({ status: 'accepted' })
  })

  test('goes on while mail arrives again and again', async () => {
    const draft = await saved()
    let calls = 0
    mail.faults.meanwhile = () =>
      ++calls % 5 === 0 && mail.deliver(anna.login, 'From: b@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    expect(await send(draft)).toMatchObject({ status: 'accepted' })
    expect(copies(draft)).toBe(1)
  })

  test('is given up by whoever finds that another computer has reserved the draft in the same moment', async () => {
    const draft = await saved()
    const sending = sendWith('"keywords/tavro-send-pending":true', async (request) => {
      const answer = await request()
      const { messages } = mail.account(anna.login)
      const message = messages.get(draft.id)!
      messages.update(message, message.mailboxIds, new Set([...message.keywords, 'other']))
      return answer
    })
    await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    expect(copies(draft)).toBe(0)
  })

  test('never gives back what another computer has reserved by now', async () => {
    const draft = await saved()
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'status', status: 429 })
    const sending = sendWith('"keywords/tavro-send-pending":null', async (request) => {
      await request()
      const { messages } = mail.account(anna.login)
      const message = messages.get(draft.id)!
      messages.update(message, message.mailboxIds, new Set([...message.keywords, 'tavro-send-pending']))
      throw new TypeError('lost')
    })
    await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    expect(await status(draft)).toEqual({ status: 'unknown' })
  })

  test.each([
    ['takes no more for a while', async () => new Response('', { status: 429, headers: { 'retry-after': '30' } })],
    ['cannot be reached', () => fetch('http://127.0.0.1:2/')],
  ])('can be tried again after the mail server %s', async (_, refused) => {
    const draft = await saved()
    let isAway = false
    const fetcher: Fetcher = (url, init) => {
      isAway ||= String(init.body).includes('EmailSubmission/set')
      return isAway ? refused() : fetch(url, init)
    }
    const sending = new SubmissionJmap(withChanges(service, { fetcher }), accountId)
    await expect(sending.send(draft, mail.clock.now())).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    expect(await status(draft)).toEqual({ status: 'not-started' })
    await send(draft)
    expect(copies(draft)).toBe(1)
  })

  const nobody = 'nobody@tavro.test'

  test('to nobody who exists leaves a draft that can be changed and sent', async () => {
    const draft = await saved({ to: nobody })
    const submissions = mail.account(anna.login).submissions.all().length
    await expect(send(draft)).rejects.toMatchObject({ status: 400, code: 'SEND_REJECTED' })
    expect(await status(draft)).toEqual({ status: 'not-started' })
    expect(mail.account(anna.login).submissions.all()).toHaveLength(submissions)
    const better = await saved({ draftId: draft.draftId, id: draft.id })
    expect(await send(better)).toMatchObject({ status: 'accepted' })
  })

  test.each([
    ['names the addresses', { type: 'invalidRecipients', invalidRecipients: [ben.login] }, `because of ${ben.login}.`],
    [
      'tells what a provider said',
      { type: 'forbiddenToSend', smtpReply: '550 Limit exceeded' },
      ': 550 Limit exceeded.',
    ],
    ['tells of a server that is not there', { type: 'forbiddenToSend', description: NOT_REACHED }, 'Nothing was sent.'],
  ])('%s when the submission itself is refused', async (_, error, words) => {
    const draft = await saved()
    const refusing = sendWith('EmailSubmission/set', async () => {
      const answer = ['EmailSubmission/set', { accountId, notCreated: { send: error } }, 'submission']
      return Response.json({ methodResponses: [answer] })
    })
    const refusal = { code: 'SEND_REJECTED', message: expect.stringContaining(words) }
    await expect(refusing(draft)).rejects.toMatchObject(refusal)
    expect([copies(draft), await status(draft)]).toEqual([0, { status: 'not-started' }])
    expect(await send(draft)).toMatchObject({ status: 'accepted' })
  })

  test('names the mistyped address among good ones, which some servers only describe', async () => {
    const draft = await saved({ to: `${ben.login}, ada@tavro.example, Cleo@Tavro.Con` })
    const whom = expect.stringContaining('because of Cleo@Tavro.Con.')
    await expect(send(draft)).rejects.toMatchObject({ code: 'SEND_REJECTED', message: whom })
  })

  test('to nobody is not taken for sent when another computer has brought the draft back', async () => {
    const draft = await saved({ to: nobody })
    const sending = sendWith('onSuccessUpdateEmail', async (request) => {
      const answer = await request()
      await expect(status(draft)).rejects.toMatchObject({ code: 'SEND_REJECTED' })
      return answer
    })
    await expect(sending(draft)).rejects.toMatchObject({ code: 'SEND_REJECTED' })
  })

  test('names who was refused, to whoever asks first, and never takes that for sent', async () => {
    const draft = await saved({ to: nobody })
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'apply-then-drop' })
    await expect(send(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    mail.faults.add({ at: 'Email/set', effect: 'apply-then-drop' }, { at: 'EmailSubmission/set', effect: 'drop' })
    const refusal = { code: 'SEND_REJECTED', message: expect.stringContaining(`${nobody} (550 5.1.2`) }
    await expect(status(draft)).rejects.toMatchObject(refusal)
    expect(await drafts().load(draft.id)).toMatchObject({ submissionPending: false })

    const both = await saved({ to: `${ben.login}, ${nobody}` })
    const refused = [{ email: nobody, reason: expect.stringContaining('550') }]
    expect(await send(both)).toMatchObject({ status: 'accepted', refused })
    expect(await status(both)).toMatchObject({ status: 'accepted', refused })
    const later = await saved({ to: `${ben.login}, ${nobody}` })
    expect(await send({ ...later, sendAt: inTime(HOUR) })).toMatchObject({ status: 'scheduled', refused })
  })

  test.each([99, 98])('says what cannot be marked in an account with %i tags', async (count) => {
    const full = { login: 'full@tavro.test', password: 'tavro', displayName: 'Full' }
    const other = await startMailServer({ accounts: [full], rateLimits: false })
    const [account, connection] = [other.account(full.login), await connectionFor(other, full)]
    const { messages, id: accountId } = account
    const message = messages.get(other.deliver(full.login, 'Subject: Tagged\r\n\r\nFrogs').id)!
    messages.update(message, message.mailboxIds, new Set(Array.from({ length: count }, (_, index) => `tag${index}`)))
    const { id, draftId } = await saved({ to: full.login }, new DraftJmap(connection, accountId))
    const sendAt = new Date(other.clock.now() + HOUR).toISOString()
    const sending = () => new SubmissionJmap(connection, accountId).send({ id, draftId, sendAt }, other.clock.now())
    const reason = expect.stringContaining('limit of tags')
    onTestFinished(() => other.close())
    if (count === 99) {
      // The one mark that prevents a second copy: without it nothing leaves, however often it is tried.
      for (const _ of 'ab') await expect(sending()).rejects.toMatchObject({ code: 'SEND_REJECTED', message: reason })
      expect(account.submissions.all()).toEqual([])
      return
    }
    expect(await sending()).toMatchObject({ status: 'scheduled' })
    const scheduled = new ScheduledJmap(connection, accountId)
    const [item] = (await scheduled.list()).items
    expect(await scheduled.cancel(item)).toMatchObject({ restoredDraft: false, warning: reason })
  })

  test('refuses what must not leave, and reserves nothing', async () => {
    const draft = await saved()
    const twice = await saved()
    await saved({ draftId: twice.draftId })
    const nobody = await saved({ to: '' })
    const writes = () => mail.seen.filter(({ at }) => at === 'Email/set').length
    const before = writes()
    for (const [request, code] of [
      [{ ...draft, draftId: randomUUID() }, 'DRAFT_CHANGED'],
      [{ ...draft, draftId: 'x' }, 'INVALID_DRAFT'],
      [twice, 'DRAFT_CHANGED'],
      [nobody, 'INVALID_RECIPIENTS'],
      [{ ...draft, sendAt: inTime(59_000) }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: inTime(31 * 24 * HOUR) }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: inTime(HOUR).replace('Z', '+00:00') }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: '2030-02-30T10:00:00Z' }, 'INVALID_SEND_TIME'],
      [{ ...draft, sendAt: null }, 'INVALID_SEND_TIME'],
    ] as const)
      await expect(send(request), code).rejects.toMatchObject({ code })
    const restrictions: [Partial<ServerEntry>, string][] = [
      [{ sending: false }, 'SENDING_DISABLED'],
      [{ sendRecipientAllowlist: ['other@tavro.test'] }, 'RECIPIENT_RESTRICTED'],
    ]
    for (const [settings, code] of restrictions)
      await expect((async () => sender(settings).send(draft))()).rejects.toMatchObject({ code })
    expect(writes()).toBe(before)
  })

  test('is refused where somebody shares all mail but not the right to send it', async () => {
    const owner = mail.account(ben.login)
    for (const { shareWith } of owner.mailboxes.all()) shareWith.set(accountId, allRights(MAILBOX_RIGHTS))
    const guest = new SubmissionJmap(await connectionFor(mail, anna), owner.id)
    const draftId = randomUUID()
    const { id } = mail.deliver(ben.login, `X-Tavro-Draft-Id: ${draftId}\r\n\r\nFrogs`, 'Drafts')
    await expect(guest.send({ id, draftId })).rejects.toMatchObject({ code: 'SENDING_DISABLED' })
  })
})

describe('scheduled mail', () => {
  async function scheduled(): Promise<ScheduledItem & { draftId: string }> {
    const draft = await saved()
    expect(await send({ ...draft, sendAt: inTime(HOUR) })).toMatchObject({ status: 'scheduled' })
    const { items } = await queue().list()
    return items.find(({ emailId }) => emailId === draft.id) as ScheduledItem & { draftId: string }
  }
  const cancel = (item: object) => queue().cancel(item)

  test('carries the date on which it leaves, and does not leave before', async () => {
    const sentAt = inTime(5 * HOUR).replace(/\.\d+/, '')
    const draft = await saved({ sentAt })
    expect(Date.parse(String(draft.sentAt))).toBe(Date.parse(sentAt))
    await expect(send(draft)).rejects.toMatchObject({ code: 'INVALID_DRAFT' })
    // The session promises more than the server does.
    await expect(send({ ...draft, sendAt: inTime(10 * 24 * HOUR) })).rejects.toMatchObject({
      code: 'INVALID_SEND_TIME',
      message: expect.stringContaining('refused this delivery time'),
    })
    expect(await send({ ...draft, sendAt: sentAt })).toMatchObject({ status: 'scheduled' })
    const again = await saved({ sentAt })
    const { sentAt: _, ...now } = await saved({ draftId: again.draftId, id: again.id })
    expect(await send(now)).toMatchObject({ status: 'accepted' })
  })

  test('leaves at its time', async () => {
    const item = await scheduled()
    expect(item).toMatchObject({ status: 'pending', subject: 'Pond', to: [{ email: ben.login }], editable: true })
    expect(copies(item)).toBe(0)
    mail.clock.advance(HOUR)
    expect(copies(item)).toBe(1)
    await expect(cancel(item)).rejects.toMatchObject({ code: 'TOO_LATE_TO_CANCEL' })
  })

  test('becomes a draft again when it is canceled, and only its next revision can be sent', async () => {
    const item = await scheduled()
    await expect(cancel({ ...item, sendAt: inTime(HOUR) })).rejects.toMatchObject({ code: 'CANCEL_UNCERTAIN' })
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'apply-then-drop' })
    const canceled = { status: 'canceled', id: item.emailId, restoredDraft: true }
    expect(await cancel(item)).toEqual(canceled)
    expect(await cancel(item)).toEqual(canceled)

    const draft = await drafts().load(item.emailId)
    expect(draft).toMatchObject({ submissionPending: false, requiresNewRevision: true })
    expect(await send(draft)).toMatchObject({ status: 'canceled' })
    const next = await saved({ draftId: draft.draftId, id: draft.id })
    expect(await send(next)).toMatchObject({ status: 'accepted' })
    mail.clock.advance(2 * HOUR)
    expect(copies(draft)).toBe(1)
  })

  test('becomes a draft again although mail arrives all the time', async () => {
    const item = await scheduled()
    mail.faults.meanwhile = (method) =>
      method === 'Email/get' && mail.deliver(anna.login, 'From: b@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    expect(await cancel(item)).toMatchObject({ restoredDraft: true })
  })

  test.each<[string, Fault]>([
    ['marked', { at: 'Email/set', effect: 'drop' }],
    ['moved', { at: 'Email/set', skip: 1, effect: 'drop' }],
  ])('that could not be %s is restored by the next try', async (_, fault) => {
    const item = await scheduled()
    mail.faults.add(fault)
    expect(await cancel(item)).toMatchObject({ status: 'canceled', restoredDraft: false, warning: expect.any(String) })
    expect(await cancel(item)).toMatchObject({ restoredDraft: true })
  })

  test('is listed in pages that belong together', async () => {
    const first = await queue().list({ status: 'canceled' })
    expect(first).toMatchObject({ nextPosition: null })
    await scheduled()
    const next = queue().list({ status: 'canceled', position: 25, queryState: first.queryState })
    await expect(next).rejects.toMatchObject({ code: 'QUEUE_CHANGED' })
    for (const options of [{ status: 'final' }, { position: -1 }, { position: 10_001 }])
      await expect(queue().list(options)).rejects.toMatchObject({ code: 'INVALID_QUEUE' })
  })
})

describe('what is thrown away', () => {
  const folder = (name: string) => mail.account(anna.login).mailboxAt(name).id
  const held = ({ id }: { id: string }) => [...mail.account(anna.login).messages.get(id)!.mailboxIds]
  const move = (id: string, from: string, to: string) =>
    new MailActions(service, accountId).membership({
      id,
      ...{ kind: 'restore', targetIds: [folder(to)], expectedMailboxIds: [folder(from)] },
    })

  test('is neither edited nor sent, and can be put back where it was', async () => {
    const draft = await saved()
    await expect(move(draft.id, 'Drafts', 'Home')).rejects.toMatchObject({ code: 'DRAFT_ACTION' })
    await move(draft.id, 'Drafts', 'Deleted Items')
    await expect(drafts().load(draft.id)).rejects.toMatchObject({ code: 'DRAFT_PERMISSION' })
    await expect(saved({ ...draft, body: 'Toads' })).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
    await expect(send(draft)).rejects.toMatchObject({ code: expect.stringMatching('SEND_PERMISSION|DRAFT_CHANGED') })
    await expect(move(draft.id, 'Deleted Items', 'Inbox')).rejects.toMatchObject({ code: 'DRAFT_ACTION' })
    await move(draft.id, 'Deleted Items', 'Drafts')
    expect(await send(draft)).toMatchObject({ status: 'accepted' })
  })

  test('is no draft whose sending has begun, before a day has passed', async () => {
    const draft = await saved()
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'drop' })
    await expect(send(draft)).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    const trash = () => move(draft.id, 'Drafts', 'Deleted Items')
    await expect(trash()).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
    vi.useFakeTimers({ toFake: ['Date'], now: mail.clock.now() + 25 * HOUR })
    onTestFinished(() => void vi.useRealTimers())
    await trash()
    expect(held(draft)).toEqual([folder('Deleted Items')])
  })

  test('is no scheduled letter before it is canceled; one that lies there comes back from there', async () => {
    const draft = await saved({ sentAt: inTime(HOUR) })
    await send({ ...draft, sendAt: inTime(HOUR) })
    const trash = () => move(draft.id, 'Sent Items', 'Deleted Items')
    await expect(trash()).rejects.toMatchObject({ code: 'SEND_SCHEDULED' })
    const { messages } = mail.account(anna.login)
    const message = messages.get(draft.id)!
    messages.update(message, new Set([folder('Deleted Items')]), message.keywords)
    const item = (await queue().list()).items.find(({ emailId }) => emailId === draft.id)
    expect(await queue().cancel(item)).toMatchObject({ restoredDraft: true })
    expect(held(draft)).toEqual([folder('Drafts')])

    const sent = await saved()
    await send(sent)
    await move(sent.id, 'Sent Items', 'Deleted Items')
    expect(held(sent)).toEqual([folder('Deleted Items')])
  })

  test.each(['edits', 'sends', 'schedules'])(
    'while another tab %s it keeps its text and does not leave',
    async (deed) => {
      for (let delay = 0; delay < 24; delay += 2) {
        const draft = await saved({ body: 'First', ...(deed === 'schedules' && { sentAt: inTime(HOUR) }) })
        const other = {
          edits: () => saved({ draftId: draft.draftId, id: draft.id, body: 'Second' }),
          sends: () => send(draft),
          schedules: () => send({ ...draft, sendAt: inTime(HOUR) }),
        }[deed]!
        const before = copies(draft)
        const [{ status }] = await Promise.allSettled([
          other(),
          new Promise((go) => setTimeout(go, delay)).then(() => move(draft.id, 'Drafts', 'Deleted Items')),
        ])
        mail.clock.advance(2 * HOUR)
        const kept = mail
          .account(anna.login)
          .messages.inOrder()
          .filter(({ source }) => String(source).includes(draft.draftId))
        const trashed = kept.filter(({ mailboxIds }) => mailboxIds.has(folder('Deleted Items')))
        // Whoever is told that it is saved finds it again; otherwise the text is still in that tab.
        const text = status === 'fulfilled' ? 'Second' : 'First'
        if (deed === 'edits') expect(kept.some(({ source }) => String(source).includes(text))).toBe(true)
        else expect([copies(draft) - before, trashed.length]).toEqual(trashed.length ? [0, 1] : [1, 0])
      }
    },
  )
})
