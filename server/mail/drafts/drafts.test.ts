import { hash, randomUUID } from 'node:crypto'
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import type { DraftSaveInput } from '../../../shared/mail/drafts.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { BLOB } from '../../jmap/capabilities.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { withChanges, connectionFor } from '../../jmap/testing.ts'
import { MailDownloads } from '../reading/mail-downloads.ts'
import { shownAttachments } from '../reading/message-record.ts'
import { contentFingerprint, fileInfo, fingerprint } from './draft-file-list.ts'
import { DraftJmap } from './draft-jmap.ts'

const PNG = bytes('89504e470d0a1a0a', 'hex')
const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const service = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
const options = await drafts().mail.writingOptions()
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

function bytes(text: string, encoding?: BufferEncoding): Buffer<ArrayBuffer> {
  return Buffer.from(text, encoding) as Buffer<ArrayBuffer>
}

function drafts(): DraftJmap {
  return new DraftJmap(service, accountId)
}

/** Lets something happen just before the requests that contain a text, as often as there are events. */
function meanwhile(text: string, ...events: (() => unknown)[]): DraftJmap {
  const fetcher: Fetcher = async (url, init) => {
    if (String(init.body).includes(text)) await events.shift()?.()
    return fetch(url, init)
  }
  return new DraftJmap(withChanges(service, { fetcher }), accountId)
}

function written(change: Partial<DraftSaveInput> = {}): DraftSaveInput {
  return {
    draftId: randomUUID(),
    operationId: randomUUID(),
    identityId: options.identities[0]!.id,
    mailboxId: options.draftMailboxes[0]!.id,
    subject: 'Pond',
    body: 'Frogs',
    to: 'ben@elsewhere.test',
    ...change,
  }
}

const again = (draft: DraftSaveInput, change: Partial<DraftSaveInput> = {}) => ({
  ...draft,
  operationId: randomUUID(),
  ...change,
})
const save = (draft: DraftSaveInput) => drafts().save(draft)
const writes = () => mail.seen.filter(({ at }) => at === 'Email/set').length
const stored = ({ draftId }: DraftSaveInput) =>
  mail
    .account(anna.login)
    .messages.inOrder()
    .filter(({ source }) => source.includes(draftId))
const mark = (id: string, ...keywords: string[]) => {
  const { messages } = mail.account(anna.login)
  const message = messages.get(id)!
  messages.update(message, message.mailboxIds, new Set([...message.keywords, ...keywords]))
}
const news = () => void mail.deliver(anna.login, 'From: b@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')

describe('fingerprints of files', () => {
  const pdf = { blobId: 'b1', size: 3, name: 'ü "a".pdf', type: 'Application/PDF', partId: '4' }
  const image = { blobId: 'b2', size: 8, name: 'pond.png', type: 'image/png', cid: 'pond@tavro' }
  const digested = (file: object) => ({ ...file, contentDigest: 'a'.repeat(64) })

  test('are made of one text, since drafts stored long ago must still match', () => {
    const name = 'ü _a_.pdf'
    const text = `{"blobId":"b1","size":3,"name":"${name}","type":"application/pdf"}`
    expect(fingerprint([pdf])).toBe(hash('sha256', `[${text}]`))
    const content = `{"size":3,"name":"${name}","type":"application/pdf","digest":"${'a'.repeat(64)}"}`
    expect(contentFingerprint([digested(pdf)])).toBe(hash('sha256', JSON.stringify([content])))
    expect([fingerprint(), contentFingerprint([])]).toEqual([hash('sha256', '[]'), hash('sha256', '[]')])
  })

  test('depend on the order only where the mail server keeps it', () => {
    const other = { ...pdf, blobId: 'b3' }
    expect(fingerprint([pdf, other])).not.toBe(fingerprint([other, pdf]))
    expect(fingerprint([pdf, image])).toBe(fingerprint([image, pdf]))
    expect(contentFingerprint([pdf, image].map(digested))).toBe(contentFingerprint([image, other].map(digested)))
  })

  test.each([
    [{ ...image, size: 1_048_576 }, undefined],
    [{ ...image, size: 1_048_577 }, 'INVALID_INLINE_IMAGE'],
    [{ ...image, type: 'image/svg+xml' }, 'INVALID_INLINE_IMAGE'],
    [{ ...image, cid: 'pond' }, 'INVALID_INLINE_IMAGE'],
    [{ ...pdf, type: 'text/plain; charset=utf-8' }, 'INVALID_ATTACHMENT'],
    [{ ...pdf, size: 26_214_401 }, 'INVALID_ATTACHMENT'],
    [{ ...pdf, name: undefined }, 'INVALID_ATTACHMENT'],
    [null, 'INVALID_ATTACHMENT'],
  ])('%j is accepted or refused', (file, code) => {
    if (code) expect(() => fileInfo(file)).toThrow(expect.objectContaining({ code }))
    else expect(fileInfo(file)).toEqual(file)
  })
})

describe('saving', () => {
  test('replaces the revision before, and finds itself when it is repeated', async () => {
    const first = written()
    const { id } = await save(first)
    const second = again(first, { id, subject: 'Lake', cc: 'a@b.test; c@d.test,', html: '<p>Frogs</p>' })
    const saved = await save(second)
    expect(saved).toMatchObject({ subject: 'Lake', cc: 'a@b.test, c@d.test', html: '<p>Frogs</p>' })
    expect(stored(first).map((message) => message.id)).toEqual([saved.id])

    const before = writes()
    expect(await save(second)).toMatchObject({ id: saved.id, recovered: true })
    for (const change of [{ subject: 'Sea' }, { body: 'Fish' }, { cc: '' }, { replyTo: 'x@y.test' }])
      await expect(save({ ...second, ...change })).rejects.toMatchObject({ code: 'REVISION_REUSED' })
    expect(writes()).toBe(before)
  })

  test.each<[string, Partial<DraftSaveInput>]>([
    [
      'line ends, zero bytes and half characters',
      { subject: ' Caf\u0065\u0301 \ud83d', body: 'a\rb\r\nc\0\ud83d\n\n' },
    ],
    ['an address that some servers would cut short', { to: 'ben@mail.b\u00fccher.test' }],
    ['as much text as there may be', { body: '\n'.repeat(262_144), html: `<p>${'\n'.repeat(262_137)}</p>` }],
    ['nothing at all', { subject: '', body: '', to: '' }],
  ])('keeps %s', async (_, text) => {
    const draft = written(text)
    const { id } = await save(draft)
    expect(await save(draft)).toMatchObject({ id, recovered: true })
  })

  test('writes nothing that it would not read again', async () => {
    const { draftId } = written()
    const before = writes()
    for (const [change, code] of [
      [{ draftId: 'x' }, 'INVALID_DRAFT'],
      [{ subject: 'a\nb' }, 'INVALID_DRAFT'],
      [{ body: '\u20ac'.repeat(87_382) }, 'INVALID_DRAFT'],
      // Cleaning makes it longer than what may be stored.
      [{ html: `<p>${'&'.repeat(100_000)}</p>` }, 'INVALID_DRAFT'],
      [{ html: '<p>'.repeat(50_001) }, 'INVALID_DRAFT'],
      [{ to: 'Ben <ben@tavro.test>' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben@tavro' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben@tavro.co.' }, 'INVALID_RECIPIENTS'],
      [{ to: "'ben@tavro.test'" }, 'INVALID_RECIPIENTS'],
      [{ to: 'team:ben@tavro.test' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben@my_pond.test' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben\0@tavro.test' }, 'INVALID_RECIPIENTS'],
      [{ references: ['<a@b>'] }, 'INVALID_THREAD'],
      [{ identityId: 'other' }, 'DRAFT_PERMISSION'],
      [{ mailboxId: options.sentMailbox!.id }, 'DRAFT_PERMISSION'],
      [{ fromEmail: 'ben@tavro.test' }, 'INVALID_SENDER'],
    ] as const)
      await expect(save(written({ draftId, ...change } as object)), code).rejects.toMatchObject({ code })
    expect(writes()).toBe(before)
  })

  test('tells who writes to too many people what to do', async () => {
    const people = (count: number) => Array.from({ length: count }, (_, i) => `member.${i}@rowing-club.test`).join(', ')
    expect(await save(written({ to: people(100) }))).toMatchObject({ to: people(100) })
    for (const count of [101, 1000])
      await expect(save(written({ to: people(count) }))).rejects.toThrow('Use at most 100 addresses in one message.')
  })

  test('makes no message of parts where there are none', async () => {
    const typeOf = async (text: Partial<DraftSaveInput>) => {
      const draft = written(text)
      await save(draft)
      return /^content-type: ([^;\r]*)/im.exec(stored(draft)[0]!.source.toString('latin1'))?.[1]
    }
    expect([await typeOf({}), await typeOf({ html: '<p>Frogs</p>' })]).toEqual(['text/plain', 'multipart/alternative'])
  })

  test('is not stopped by mail that arrives again and again, but by the same save from another tab', async () => {
    const first = written()
    const { id } = await save(first)
    const second = again(first, { id })
    const twice = meanwhile('"create"', () => save(second)).save(second)
    await expect(twice).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
    expect(stored(first)).toHaveLength(1)

    let calls = 0
    mail.faults.meanwhile = () => ++calls % 5 === 0 && news()
    const third = again(second, { id: stored(first)[0]!.id })
    const saved = await save(third)
    expect(saved.warning).toBeUndefined()
    expect(stored(first).map((message) => message.id)).toEqual([saved.id])
  })

  test('is refused, or says so, when another computer saves the draft in the same moment', async () => {
    const draft = written()
    const { id } = await save(draft)
    const other = () => save(again(draft))
    await expect(meanwhile('"create"', other).save(again(draft, { id }))).rejects.toMatchObject({
      code: 'DRAFT_CHANGED',
    })
    expect(stored(draft)).toHaveLength(2)
    const replacing = () => save(again(draft, { id }))
    expect(await meanwhile('"destroy"', replacing).save(again(draft, { id }))).toMatchObject({
      warning: 'Saved. The earlier revision was kept in Drafts.',
    })
  })

  test('ends at a thousand drafts, of which those in the trash are none', async () => {
    const account = mail.account(anna.login)
    const discarded = Array.from({ length: 1001 }, (_, number) =>
      mail.deliver(anna.login, `From: a@tavro.test\r\nSubject: ${number}\r\n\r\nHello\r\n`, 'Deleted Items'),
    )
    for (const message of discarded) account.messages.update(message, message.mailboxIds, new Set(['$draft']))
    expect(await save(written())).toMatchObject({ body: 'Frogs' })
    const kept = new Set([account.mailboxAt('Drafts').id])
    for (const message of discarded) account.messages.update(message, kept, message.keywords)
    await expect(save(written())).rejects.toMatchObject({ code: 'DRAFT_SCAN_LIMIT' })
    for (const message of discarded) account.messages.remove(message)
  })

  test('says when the account is full, and goes on once it has room', async () => {
    const account = mail.account(anna.login)
    const draft = written()
    account.quota = 100
    await expect(save(draft)).rejects.toThrow('This account is full')
    account.quota = null
    expect(await save(draft)).toMatchObject({ subject: 'Pond' })
  })

  test('never takes away a revision that is being sent', async () => {
    const first = written()
    const { id } = await save(first)
    const second = again(first, { id })
    const saved = await meanwhile('"destroy"', () => mark(id, SEND_PENDING)).save(second)
    expect(saved.warning).toBe('Saved. The earlier revision was kept in Drafts.')
    expect(stored(first)).toHaveLength(2)
    await expect(save(again(first, { id }))).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
  })

  test('takes away later what it has replaced while the mail server was away, and nothing of others', async () => {
    const draft = written()
    const { id } = await save(draft)
    const away = async () =>
      void mail.faults.add({ at: 'Email/get', effect: 'drop', times: 2 }, { at: 'Email/set', effect: 'drop' })
    const second = await meanwhile('"destroy"', away).save(again(draft, { id }))
    mail.faults.clear()
    expect(second.warning).toBe('Saved. The earlier revision was kept in Drafts.')
    expect(stored(draft)).toHaveLength(2)
    const other = await save(again(draft))
    const third = await save(again(draft, { id: second.id }))
    expect(stored(draft).map((message) => message.id)).toEqual([other.id, third.id])
  })

  test('does not drop what a draft asked for unless it is told to', async () => {
    const deliveryOptions = { notifications: 'all', requireTls: false, readReceipt: true } as const
    const first = written({ deliveryOptions, replyTo: 'office@tavro.test' })
    const { id } = await save(first)
    const plain = again(first, { id, deliveryOptions: undefined })
    await expect(save(plain)).rejects.toMatchObject({ code: 'INVALID_DELIVERY_OPTIONS' })
    const silent = again(first, { id, replyTo: undefined })
    await expect(save(silent)).rejects.toMatchObject({ code: 'INVALID_REPLY_TO' })
    const none = { notifications: 'default', requireTls: false, readReceipt: false } as const
    expect(await save(again(first, { id, deliveryOptions: none, replyTo: '' }))).toMatchObject({ replyTo: '' })
  })
})

describe('stored drafts', () => {
  test.each<[string, (source: string) => string, string]>([
    ['of other programs', (source) => source.replace(/^X-Tavro-Draft-Id:.*\r\n/m, ''), 'UNSUPPORTED_DRAFT'],
    ['with another attachment', (source) => source.replace('RnJvZ3M=', 'VG9hZHM='), 'UNSUPPORTED_DRAFT'],
    ['with formatting that nobody could edit', (source) => source.replace('<p>', '<p id="x">'), 'UNSUPPORTED_DRAFT'],
    ['from somebody else', (source) => source.replace(/^From:.*$/m, 'From: <ben@tavro.test>'), 'DRAFT_PERMISSION'],
  ])('%s are left alone', async (_, change, code) => {
    const file = await drafts().files.upload('list.txt', 'text/plain', bytes('Frogs'), options)
    const { id } = await save(written({ html: '<p>Frogs</p>', attachments: [file] }))
    const source = mail.account(anna.login).messages.get(id)!.source.toString('latin1')
    const changed = mail.deliver(anna.login, Buffer.from(change(source), 'latin1'), 'Drafts')
    expect(changed.source.toString('latin1')).not.toBe(source)
    mark(changed.id, '$draft')
    await expect(drafts().load(changed.id)).rejects.toMatchObject({ code })
  })

  test('that are also kept elsewhere cannot be edited', async () => {
    const { id } = await save(written())
    const account = mail.account(anna.login)
    const message = account.messages.get(id)!
    account.messages.update(message, new Set([...message.mailboxIds, account.mailboxAt('Label').id]), message.keywords)
    await expect(drafts().load(id)).rejects.toMatchObject({ code: 'DRAFT_PERMISSION' })
  })
})

describe('files of drafts', () => {
  const upload = (name: string, type: string, content: Buffer<ArrayBuffer>) =>
    drafts().files.upload(name, type, content, options)

  test.each([
    ['letter.eml', 'message/rfc822', 'From: a@b.test\n\nLine ends that a mail server would change\n'],
    ['page.mht', 'multipart/related', 'Content-Type: multipart/related; boundary=x\r\n\r\n--x--'],
    ['', 'text/plain', 'a\nb\r\nc\r'],
    ['empty', 'text/plain', ''],
  ])('%s of the type %s comes back unchanged', async (name, type, content) => {
    const saved = await save(written({ attachments: [await upload(name, type, bytes(content))] }))
    const [file] = saved.attachments
    const kept = await drafts().mail.attachment(saved.id, file!.partId!)
    expect(kept.bytes.toString()).toBe(content)
  })

  test.each(['tells', 'does not tell'])(
    'can be texts in any encoding where the server %s their bytes',
    async (tells) => {
      const { session } = service
      const capabilities = session.capabilities.filter((name) => tells === 'tells' || name !== BLOB)
      const connection = withChanges(service, { session: { ...session, capabilities } })
      const own = new DraftJmap(connection, accountId)
      const latin = Buffer.from('Gr\xfc\xdfe aus K\xf6ln', 'latin1')
      const received = mail.deliver(
        anna.login,
        Buffer.concat([
          Buffer.from('From: b@tavro.test\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n'),
          Buffer.from('--x\r\n\r\nHello\r\n--x\r\nContent-Disposition: attachment; filename=note.txt\r\n'),
          Buffer.from('Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n\r\n'),
          latin,
          Buffer.from('\r\n--x--\r\n'),
        ]),
      )
      const [part] = (await own.mail.message(received.id)).attachments!
      const { partId, blobId, name, type, size } = part!
      const forwarded = {
        sourceId: received.id,
        partId: partId!,
        blobId: blobId!,
        name: name!,
        type: type!,
        size: size!,
      }
      const attached = await own.files.upload('list.txt', 'text/plain', latin, options)
      const first = await own.save(written({ attachments: [forwarded, attached] }))
      const { id, draftId, attachments } = first
      const next = await own.save(written({ id, draftId, attachments }))
      expect(next.warning).toBeUndefined()
      const downloads = new MailDownloads(connection, accountId)
      for (const { partId } of next.attachments) {
        expect((await own.mail.attachment(next.id, partId!)).bytes).toEqual(latin)
        expect(await downloads.info(next.id, partId!)).toMatchObject({ size: latin.length })
      }
    },
  )

  test('can be an invitation that stands nameless in the body of another message', async () => {
    const event = 'BEGIN:VCALENDAR\r\nEND:VCALENDAR'
    const parts = ['text/plain\r\n\r\nCome!', `text/calendar; method=REQUEST\r\n\r\n${event}`]
    const body = parts.map((part) => `--x\r\nContent-Type: ${part}\r\n`).join('')
    const invitation = mail.deliver(
      anna.login,
      `From: b@tavro.test\r\nMIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary=x\r\n\r\n${body}--x--\r\n`,
    )
    const [shown] = shownAttachments(await drafts().mail.message(invitation.id))
    const { partId, blobId, name, type, size } = shown!
    const file = { sourceId: invitation.id, partId: partId!, blobId: blobId!, name: name!, type: type!, size: size! }
    const saved = await save(written({ attachments: [file] }))
    expect(saved.attachments).toMatchObject([{ name: 'Invitation.ics', type: 'text/calendar' }])
    const kept = await drafts().mail.attachment(saved.id, saved.attachments[0]!.partId!)
    expect(kept.bytes.toString()).toBe(event)
  })

  test('can be attached without end, also to a letter that lay open meanwhile', async () => {
    const { id, draftId, attachments } = await save(
      written({ attachments: [await upload('first.txt', 'text/plain', bytes('first'))] }),
    )
    for (let count = 0; count < 100; count++) await upload('more.txt', 'text/plain', bytes(`${count}`))
    const last = await upload('last.txt', 'text/plain', bytes('last'))
    const saved = await save(written({ id, draftId, attachments: [...attachments, last] }))
    expect(saved.attachments).toMatchObject([{ name: 'first.txt' }, { name: 'last.txt' }])
  })

  test('have to be attached again when the mail server has thrown them away meanwhile', async () => {
    const file = await upload('pond.png', 'image/png', PNG)
    mail.clock.advance(2 * 60 * 60_000)
    await expect(save(written({ attachments: [file] }))).rejects.toMatchObject({ code: 'ATTACHMENT_CHANGED' })
  })

  test('have to be the own ones, and images have to be images', async () => {
    const file = await upload('pond.png', 'image/png', PNG)
    const fake = await upload('pond.png', 'image/png', bytes('<svg>'))
    const html = '<p><img src="cid:pond@tavro" /></p>'
    for (const [attachment, code] of [
      [{ ...file, uploadId: randomUUID() }, 'ATTACHMENT_CHANGED'],
      [{ ...file, uploadId: undefined }, 'ATTACHMENT_CHANGED'],
      [{ ...file, blobId: fake.blobId }, 'ATTACHMENT_CHANGED'],
      [fake, 'INVALID_INLINE_IMAGE'],
    ] as const) {
      const draft = written({ html, attachments: [{ ...attachment, cid: 'pond@tavro' }] })
      await expect(save(draft)).rejects.toMatchObject({ code })
    }
    expect(await save(written({ html, attachments: [{ ...file, cid: 'pond@tavro' }] }))).toMatchObject({
      attachments: [{ cid: 'pond@tavro' }],
    })
  })
})
