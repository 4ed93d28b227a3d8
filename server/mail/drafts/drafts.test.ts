/*
 * Tests saving, loading and attaching files to drafts against a real mail server that runs in the
 * test process. All tests share this server, one account and its messages, so they tell their
 * drafts apart by random ids and have to undo changes that would affect later tests. Most check
 * both what the service returns and what the server has stored. Conflicts with other devices are
 * produced by running an event just before a chosen request, and failures by the server's faults.
 */
import { hash, randomUUID } from 'node:crypto'
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import type { DraftAttachment, DraftSaveInput } from '../../../shared/mail/drafts.ts'
import { fileName } from '../../../shared/mail/mail-body-files.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { BLOB } from '../../jmap/capabilities.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { MailDownloads } from '../reading/mail-downloads.ts'
import { visibleAttachments } from '../reading/message-record.ts'
import { contentFingerprint, fileInfo, fingerprint } from './draft-file-list.ts'
import { DraftJmap } from './draft-jmap.ts'

const PNG = bytes('89504e470d0a1a0a', 'hex')
/**
 * The tests send many requests in quick succession, one of them more than 200 uploads.
 */
const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const connection = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
/**
 * Has to follow the connection and the account id, which `drafts()` reads when it is called. New
 * drafts take their sender and folder from these options.
 */
const options = await drafts().mail.writingOptions()
// Faults belong to the shared server. The test that sets `meanwhile` leaves it in place, and would
// otherwise deliver mail during later tests.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

/**
 * Without an encoding, the text becomes UTF-8. The cast gives the buffer the narrower type that
 * the `upload` helper below asks for.
 */
function bytes(text: string, encoding?: BufferEncoding): Buffer<ArrayBuffer> {
  return Buffer.from(text, encoding) as Buffer<ArrayBuffer>
}

/**
 * Creates a new service each time, so a later save can't rely on anything that an earlier instance
 * has kept in its fields.
 */
function drafts(): DraftJmap {
  return new DraftJmap(connection, accountId)
}

/** Returns a service that calls the next event before each request that contains the text. */
function draftsWithEvents(text: string, ...events: (() => unknown)[]): DraftJmap {
  // The events themselves use the plain `save`, whose requests don't pass through this function,
  // so an event can't trigger the next one.
  const fetcher: Fetcher = async (url, init) => {
    // The event is awaited, so its effect is complete on the server before the request leaves.
    // With '"create"', for example, it happens after the service has made its checks but before it
    // writes. Once the events are used up, requests pass unchanged.
    if (String(init.body).includes(text)) await events.shift()?.()
    return fetch(url, init)
  }
  return new DraftJmap(withChanges(connection, { fetcher }), accountId)
}

/**
 * Two calls give two unrelated drafts unless `change` contains a `draftId`. It is spread last, so
 * even a property that is undefined replaces the default.
 */
function newDraft(change: Partial<DraftSaveInput> = {}): DraftSaveInput {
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

/**
 * The next revision of the same draft. The new operation id makes it a save of its own, while
 * saving the same object twice counts as a retry. Without an `id` in `change` or `draft`, it is
 * like a save from a device that doesn't know the stored revision.
 */
const nextSave = (draft: DraftSaveInput, change: Partial<DraftSaveInput> = {}) => ({
  ...draft,
  operationId: randomUUID(),
  ...change,
})
const save = (draft: DraftSaveInput) => drafts().save(draft)
/**
 * Counts since the server started, so tests compare the number before and after.
 */
const countWrites = () => mail.seen.filter(({ at }) => at === 'Email/set').length
/**
 * Searches the raw source, where the draft id is in a header. It therefore also finds earlier
 * revisions that are still stored.
 */
const storedMessages = ({ draftId }: DraftSaveInput) =>
  mail
    .account(anna.login)
    .messages.inOrder()
    .filter(({ source }) => source.includes(draftId))
/**
 * Changes the message directly on the server, as another mail program could, without creating a
 * new revision.
 */
const addKeywords = (id: string, ...keywords: string[]) => {
  const { messages } = mail.account(anna.login)
  const message = messages.get(id)!
  messages.update(message, message.mailboxIds, new Set([...message.keywords, ...keywords]))
}
/**
 * Changes the state of the account's messages without touching a draft.
 */
const deliverMail = () => void mail.deliver(anna.login, 'From: b@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')

describe('fingerprints of attachments', () => {
  // The name has quotes and a letter outside ASCII, the type has capitals, and `partId` must not
  // count. The expected texts below show what becomes of each.
  const pdf = { blobId: 'b1', size: 3, name: 'ü "a".pdf', type: 'Application/PDF', partId: '4' }
  const image = { blobId: 'b2', size: 8, name: 'pond.png', type: 'image/png', cid: 'pond@tavro' }
  const withDigest = (file: object) => ({ ...file, contentDigest: 'a'.repeat(64) })

  test('never change, so that old drafts still match', () => {
    const name = 'ü _a_.pdf'
    // Written out by hand, since the order of the keys and the spelling of the values are part of
    // the hash. Drafts already stored contain such hashes, and a different text would make their
    // attachments look changed.
    const text = `{"blobId":"b1","size":3,"name":"${name}","type":"application/pdf"}`
    expect(fingerprint([pdf])).toBe(hash('sha256', `[${text}]`))
    // Has the digest in place of the blob id, so the same content matches under another blob id.
    const content = `{"size":3,"name":"${name}","type":"application/pdf","digest":"${'a'.repeat(64)}"}`
    // Unlike above, the list holds JSON texts and not objects, so each entry is encoded twice.
    expect(contentFingerprint([withDigest(pdf)])).toBe(hash('sha256', JSON.stringify([content])))
    expect([fingerprint(), contentFingerprint([])]).toEqual([hash('sha256', '[]'), hash('sha256', '[]')])
  })

  test('ignore the order if the mail server may change it', () => {
    const other = { ...pdf, blobId: 'b3' }
    // Both are ordinary attachments, whose order counts. As soon as an inline image is among the
    // files, as in the next line, it doesn't.
    expect(fingerprint([pdf, other])).not.toBe(fingerprint([other, pdf]))
    expect(fingerprint([pdf, image])).toBe(fingerprint([image, pdf]))
    // The two lists differ in their order and in the blob id of the PDF, and neither affects the
    // content fingerprint.
    expect(contentFingerprint([pdf, image].map(withDigest))).toBe(contentFingerprint([image, other].map(withDigest)))
  })

  // An undefined code means that the file is accepted. Inline images may have exactly 1 MiB, which
  // is 1,048,576 bytes, and one more is too many. For other files, 26,214,401 is one byte above 25
  // MiB.
  test.each([
    [{ ...image, size: 1_048_576 }, undefined],
    [{ ...image, size: 1_048_577 }, 'INVALID_INLINE_IMAGE'],
    [{ ...image, type: 'image/svg+xml' }, 'INVALID_INLINE_IMAGE'],
    [{ ...image, cid: 'pond' }, 'INVALID_INLINE_IMAGE'],
    [{ ...pdf, type: 'text/plain; charset=utf-8' }, 'INVALID_ATTACHMENT'],
    [{ ...pdf, size: 26_214_401 }, 'INVALID_ATTACHMENT'],
    [{ ...pdf, name: undefined }, 'INVALID_ATTACHMENT'],
    [null, 'INVALID_ATTACHMENT'],
  ])('the file %j has the error code %s', (file, code) => {
    if (code) expect(() => fileInfo(file)).toThrow(expect.objectContaining({ code }))
    else expect(fileInfo(file)).toEqual(file)
  })
})

describe('saving a draft', () => {
  test('replaces the previous revision, and returns the same one when repeated', async () => {
    const first = newDraft()
    const { id } = await save(first)
    // The recipients are separated by a semicolon and end with a comma. They are returned in one
    // form, separated by a comma and a space.
    const second = nextSave(first, { id, subject: 'Lake', cc: 'a@b.test; c@d.test,', html: '<p>Frogs</p>' })
    const saved = await save(second)
    expect(saved).toMatchObject({ subject: 'Lake', cc: 'a@b.test, c@d.test', html: '<p>Frogs</p>' })
    expect(storedMessages(first).map((message) => message.id)).toEqual([saved.id])

    const before = countWrites()
    // The same operation id with the same content finds the stored revision, as after a lost
    // answer.
    expect(await save(second)).toMatchObject({ id: saved.id, recovered: true })
    // Each of these changes the content but keeps the operation id. Returning the stored revision
    // would hide that the change wasn't saved.
    for (const change of [{ subject: 'Sea' }, { body: 'Fish' }, { cc: '' }, { replyTo: 'x@y.test' }])
      await expect(save({ ...second, ...change })).rejects.toMatchObject({ code: 'REVISION_REUSED' })
    expect(countWrites()).toBe(before)
  })

  // The limit for each text is 262,144 bytes. The HTML reaches it exactly: 3 for the opening tag,
  // 262,137 line breaks and 4 for the closing tag.
  test.each<[string, Partial<DraftSaveInput>]>([
    [
      'line breaks, null characters and lone surrogates',
      { subject: ' Caf\u0065\u0301 \ud83d', body: 'a\rb\r\nc\0\ud83d\n\n' },
    ],
    ['an address with an internationalized domain', { to: 'ben@mail.b\u00fccher.test' }],
    ['a text of the maximum size', { body: '\n'.repeat(262_144), html: `<p>${'\n'.repeat(262_137)}</p>` }],
    ['an empty message', { subject: '', body: '', to: '' }],
  ])('accepts %s', async (_, text) => {
    const draft = newDraft(text)
    const { id } = await save(draft)
    // The stored text must still be recognized as that of the input, even if characters were
    // normalized or replaced when it was saved. Otherwise this retry would be rejected as
    // REVISION_REUSED.
    expect(await save(draft)).toMatchObject({ id, recovered: true })
  })

  test('rejects invalid input without writing', async () => {
    const { draftId } = newDraft()
    const before = countWrites()
    // Sizes are counted in bytes: the euro sign has 3 in UTF-8, so 87,382 of them have 262,146,
    // just above 262,144. The ampersands become 500,000 bytes once each is written as an entity.
    // The unclosed paragraphs have only 150,003 characters, and are rejected nevertheless.
    for (const [change, code] of [
      [{ draftId: 'x' }, 'INVALID_DRAFT'],
      [{ subject: 'a\nb' }, 'INVALID_DRAFT'],
      [{ body: '\u20ac'.repeat(87_382) }, 'INVALID_DRAFT'],
      // Exceeds the limit only after sanitizing.
      [{ html: `<p>${'&'.repeat(100_000)}</p>` }, 'INVALID_DRAFT'],
      [{ html: '<p>'.repeat(50_001) }, 'INVALID_DRAFT'],
      [{ to: 'Ben <ben@tavro.test>' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben@tavro' }, 'INVALID_RECIPIENTS'],
      [{ to: "'ben@tavro.test'" }, 'INVALID_RECIPIENTS'],
      [{ to: 'team:ben@tavro.test' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben@my_pond.test' }, 'INVALID_RECIPIENTS'],
      [{ to: 'ben\0@tavro.test' }, 'INVALID_RECIPIENTS'],
      [{ references: ['<a@b>'] }, 'INVALID_THREAD'],
      [{ identityId: 'other' }, 'DRAFT_PERMISSION'],
      [{ mailboxId: options.sentMailbox!.id }, 'DRAFT_PERMISSION'],
      [{ fromEmail: 'ben@tavro.test' }, 'INVALID_SENDER'],
    ] as const)
      await expect(save(newDraft({ draftId, ...change } as object)), code).rejects.toMatchObject({ code })
    // One write among all of these cases would be enough to fail here.
    expect(countWrites()).toBe(before)
  })

  test('separates recipients at the commas of any keyboard, and accepts a dictated period', async () => {
    // Contains an ideographic, an Arabic and a full-width comma, and an Arabic semicolon at the
    // end. The first address is enclosed in invisible direction marks, as copied text may be, and
    // the last one is followed by a period.
    const to = '\u202aben@tavro.test\u202c、cleo@tavro.test،dan@tavro.test，eve@tavro.test. ؛'
    await expect(save(newDraft({ to }))).resolves.toMatchObject({
      to: 'ben@tavro.test, cleo@tavro.test, dan@tavro.test, eve@tavro.test',
    })
  })

  test('names the recipient whose address is not finished', async () => {
    // The unfinished address is between two valid ones, so the message must pick it out and not
    // quote the whole field.
    await expect(save(newDraft({ to: 'ben@tavro.test, cleo@tavro, dan@tavro.test' }))).rejects.toThrow('"cleo@tavro"')
  })

  test('rejects too many recipients', async () => {
    // Joined in the same form in which saved recipients are returned, so that the result can be
    // compared directly.
    const people = (count: number) => Array.from({ length: count }, (_, i) => `member.${i}@rowing-club.test`).join(', ')
    expect(await save(newDraft({ to: people(100) }))).toMatchObject({ to: people(100) })
    for (const count of [101, 1000])
      await expect(save(newDraft({ to: people(count) }))).rejects.toThrow('Use at most 100 addresses in one message.')
  })

  test('only creates a multipart message if it has several parts', async () => {
    const typeOf = async (text: Partial<DraftSaveInput>) => {
      const draft = newDraft(text)
      await save(draft)
      // The first match is the header of the message itself, since those of its parts come later.
      // Only the type is captured, without parameters such as the boundary.
      return /^content-type: ([^;\r]*)/im.exec(storedMessages(draft)[0]!.source.toString('latin1'))?.[1]
    }
    expect([await typeOf({}), await typeOf({ html: '<p>Frogs</p>' })]).toEqual(['text/plain', 'multipart/alternative'])
  })

  test('succeeds while mail arrives, but not if another tab saves the same draft', async () => {
    const first = newDraft()
    const { id } = await save(first)
    const second = nextSave(first, { id })
    // Both save the same revision with the same operation id. The second one completes just before
    // the first would create its message.
    const saveTwice = draftsWithEvents('"create"', () => save(second)).save(second)
    await expect(saveTwice).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
    expect(storedMessages(first)).toHaveLength(1)

    let calls = 0
    // Every fifth call delivers a message. This changes the state of the account, but no draft, so
    // the save has to tell the two apart.
    mail.faults.meanwhile = () => ++calls % 5 === 0 && deliverMail()
    // The id is read from the server, since the save above that succeeded ran as an event and its
    // result wasn't kept.
    const third = nextSave(second, { id: storedMessages(first)[0]!.id })
    const saved = await save(third)
    expect(saved.warning).toBeUndefined()
    expect(storedMessages(first).map((message) => message.id)).toEqual([saved.id])
  })

  test('fails or returns a warning if another device saves the draft at the same time', async () => {
    const draft = newDraft()
    const { id } = await save(draft)
    // Has no `id`, so it adds a revision and leaves the first one in place.
    const other = () => save(nextSave(draft))
    await expect(draftsWithEvents('"create"', other).save(nextSave(draft, { id }))).rejects.toMatchObject({
      code: 'DRAFT_CHANGED',
    })
    // These are the first revision and that of the other device. The rejected save has stored
    // nothing.
    expect(storedMessages(draft)).toHaveLength(2)
    const replacing = () => save(nextSave(draft, { id }))
    // When the old revision is to be removed, the new one is already stored. The save has
    // therefore succeeded, and the conflict only leads to a warning.
    expect(await draftsWithEvents('"destroy"', replacing).save(nextSave(draft, { id }))).toMatchObject({
      warning: 'Saved. The earlier revision was kept in Drafts.',
    })
  })

  test('fails if there are more than 1,000 drafts outside the trash', async () => {
    const account = mail.account(anna.login)
    // One more than the limit of 1,000. In the trash they don't count, but the service only
    // excludes that folder after a first search has found too many.
    const discarded = Array.from({ length: 1001 }, (_, number) =>
      mail.deliver(anna.login, `From: a@tavro.test\r\nSubject: ${number}\r\n\r\nHello\r\n`, 'Deleted Items'),
    )
    for (const message of discarded) account.messages.update(message, message.mailboxIds, new Set(['$draft']))
    expect(await save(newDraft())).toMatchObject({ body: 'Frogs' })
    const kept = new Set([account.mailboxAt('Drafts').id])
    // Moves the same messages out of the trash, so that excluding it no longer helps.
    for (const message of discarded) account.messages.update(message, kept, message.keywords)
    await expect(save(newDraft())).rejects.toMatchObject({ code: 'DRAFT_SCAN_LIMIT' })
    // The account is shared, so later saves would run into the limit as well.
    for (const message of discarded) account.messages.remove(message)
  })

  test('fails while the account is full', async () => {
    const account = mail.account(anna.login)
    const draft = newDraft()
    account.quota = 100
    await expect(save(draft)).rejects.toThrow('This account is full')
    account.quota = null
    // Repeats the save with the same operation id, which the failed attempt must not have used up.
    expect(await save(draft)).toMatchObject({ subject: 'Pond' })
  })

  test('keeps its star and tags', async () => {
    const draft = newDraft()
    const { id } = await save(draft)
    // Only the star and the tag may pass to the next revision. With "$deleted", the new revision
    // could be removed along with the old one.
    addKeywords(id, '$flagged', 'kaufmann', '$deleted', SEND_CANCELED)
    await save(nextSave(draft, { id }))
    expect([...storedMessages(draft)[0]!.keywords]).toEqual(['$draft', '$seen', '$flagged', 'kaufmann'])
  })

  test('never removes a revision that is being sent', async () => {
    const first = newDraft()
    const { id } = await save(first)
    const second = nextSave(first, { id })
    // The message is marked as being sent after the new revision was stored, but before the old
    // one is destroyed. An earlier check alone would miss this.
    const saved = await draftsWithEvents('"destroy"', () => addKeywords(id, SEND_PENDING)).save(second)
    expect(saved.warning).toBe('Saved. The earlier revision was kept in Drafts.')
    expect(storedMessages(first)).toHaveLength(2)
    // The revision being sent still counts as current, although a newer one names it as replaced.
    await expect(save(nextSave(first, { id }))).rejects.toMatchObject({ code: 'SEND_UNCERTAIN' })
  })

  test('later removes only the revision that it could not remove before the sign-in ended', async () => {
    const draft = newDraft()
    const { id } = await save(draft)
    // Starts just before the old revision is removed, so the new one is already stored. The
    // removal and the next two reads then fail.
    const disconnect = async () =>
      void mail.faults.add({ at: 'Email/get', effect: 'drop', times: 2 }, { at: 'Email/set', effect: 'drop' })
    const second = await draftsWithEvents('"destroy"', disconnect).save(nextSave(draft, { id }))
    mail.faults.clear()
    expect(second.warning).toBe('Saved. The earlier revision was kept in Drafts.')
    expect(storedMessages(draft)).toHaveLength(2)
    const other = await save(nextSave(draft))
    // A new connection and a new service remember nothing of the failed removal. Which revision is
    // left over has to come from the header of the second one.
    const newSignIn = new DraftJmap(await connectionFor(mail, anna), accountId)
    const third = await newSignIn.save(nextSave(draft, { id: second.id }))
    // The first revision and the second are gone. The one from the other device stays, since no
    // later revision was based on it.
    expect(storedMessages(draft).map((message) => message.id)).toEqual([other.id, third.id])
  })

  test('is possible with another sender after the first one was removed', async () => {
    const { identities } = mail.account(anna.login)
    const [identity] = identities.all()
    const addIdentity = (email: string) => identities.add({ ...identity!, email, id: identities.newId() }).id
    // The alias has another id but the same address, by which a sender can still be found after
    // the alias is removed.
    const alias = addIdentity(anna.login)
    const draft = newDraft({ identityId: alias })
    const { id } = await save(draft)
    identities.remove(alias)
    expect(await drafts().load(id)).toMatchObject({ identityId: identity!.id })

    // Now several identities have the address of the draft. None is chosen for the user, but the
    // draft still opens.
    const others = [addIdentity(anna.login), addIdentity(anna.login)]
    const opened = await drafts().load(id)
    expect(opened).toMatchObject({ identityId: '', body: draft.body })
    for (const other of others) identities.remove(other)
    // The removed id is not replaced silently when saving. The user has to choose an identity, as
    // the next line does.
    await expect(save(nextSave(draft, { id }))).rejects.toMatchObject({ code: 'DRAFT_PERMISSION' })
    expect(await save(nextSave(draft, { id, identityId: identity!.id }))).not.toHaveProperty('warning')
  })

  test('only resets the delivery options and the reply address if the request contains them', async () => {
    const deliveryOptions = { notifications: 'all', requireTls: false, readReceipt: true } as const
    const first = newDraft({ deliveryOptions, replyTo: 'office@tavro.test' })
    const { id } = await save(first)
    // The stored draft has delivery options that this request doesn't mention. Saving would lose
    // them unnoticed, so it is an error. The same applies to the reply address below.
    const plain = nextSave(first, { id, deliveryOptions: undefined })
    await expect(save(plain)).rejects.toMatchObject({ code: 'INVALID_DELIVERY_OPTIONS' })
    const silent = nextSave(first, { id, replyTo: undefined })
    await expect(save(silent)).rejects.toMatchObject({ code: 'INVALID_REPLY_TO' })
    const none = { notifications: 'default', requireTls: false, readReceipt: false } as const
    // Explicit defaults and an empty reply address are a choice, and do reset the stored values.
    expect(await save(nextSave(first, { id, deliveryOptions: none, replyTo: '' }))).toMatchObject({ replyTo: '' })
  })
})

describe('stored drafts', () => {
  // Each function changes one thing in the source of a valid draft: it removes the header with the
  // draft id, replaces the content of the attachment with another of the same length, or adds an
  // attribute to the HTML.
  test.each<[string, (source: string) => string, string]>([
    ['from other programs', (source) => source.replace(/^X-Tavro-Draft-Id:.*\r\n/m, ''), 'UNSUPPORTED_DRAFT'],
    ['with a changed attachment', (source) => source.replace('RnJvZ3M=', 'VG9hZHM='), 'UNSUPPORTED_DRAFT'],
    ['with unsupported formatting', (source) => source.replace('<p>', '<p id="x">'), 'UNSUPPORTED_DRAFT'],
  ])('%s cannot be opened', async (_, change, code) => {
    const file = await drafts().files.upload('list.txt', 'text/plain', bytes('Frogs'), options)
    const { id } = await save(newDraft({ html: '<p>Frogs</p>', attachments: [file] }))
    // Latin-1 maps each byte to one character and back, so nothing but the intended change
    // differs.
    const source = mail.account(anna.login).messages.get(id)!.source.toString('latin1')
    const changed = mail.deliver(anna.login, Buffer.from(change(source), 'latin1'), 'Drafts')
    // Fails if the text to replace wasn't found, for example because the server encodes the
    // attachment differently.
    expect(changed.source.toString('latin1')).not.toBe(source)
    // Delivered messages lack this keyword. With it, the change in the source is what
    // distinguishes the message from a valid draft.
    addKeywords(changed.id, '$draft')
    await expect(drafts().load(changed.id)).rejects.toMatchObject({ code })
  })

  test('that are in several folders cannot be opened', async () => {
    const { id } = await save(newDraft())
    const account = mail.account(anna.login)
    const message = account.messages.get(id)!
    // Adds a second folder and keeps the first, so the draft is still in Drafts as well.
    account.messages.update(message, new Set([...message.mailboxIds, account.mailboxAt('Label').id]), message.keywords)
    await expect(drafts().load(id)).rejects.toMatchObject({ code: 'DRAFT_PERMISSION' })
  })
})

describe('attachments of drafts', () => {
  const upload = (name: string, type: string, content: Buffer<ArrayBuffer>) =>
    drafts().files.upload(name, type, content, options)

  // Mail servers may parse attached messages and multipart files, or convert the line breaks of
  // texts. The third case therefore mixes all three kinds of line breaks, and the last one has no
  // content at all.
  test.each([
    ['letter.eml', 'message/rfc822', 'From: a@b.test\n\nLine breaks that a mail server would change\n'],
    ['page.mht', 'multipart/related', 'Content-Type: multipart/related; boundary=x\r\n\r\n--x--'],
    ['', 'text/plain', 'a\nb\r\nc\r'],
    ['empty', 'text/plain', ''],
  ])('are stored unchanged: "%s" with the type %s', async (name, type, content) => {
    const saved = await save(newDraft({ attachments: [await upload(name, type, bytes(content))] }))
    const [file] = saved.attachments
    // Reads the part back from the saved message and not from the upload, which would be unchanged
    // in any case.
    const kept = await drafts().mail.attachment(saved.id, file!.partId!)
    expect(kept.bytes.toString()).toBe(content)
  })

  test('have names that Windows shows correctly, although Macs decompose them', async () => {
    // NFD splits each Korean syllable into its letters. The upload has to return the composed
    // form.
    const { name } = await upload('한글.pdf'.normalize('NFD'), 'application/pdf', bytes('%PDF'))
    expect(name).toBe('한글.pdf')
  })

  test.each([true, false])(
    'can be texts in any encoding (server supports the blob extension: %s)',
    async (supportsBlob) => {
      const { session } = connection
      // Only hides the extension from the service. The server behind it is the same in both runs.
      const capabilities = session.capabilities.filter((name) => supportsBlob || name !== BLOB)
      const changedConnection = withChanges(connection, { session: { ...session, capabilities } })
      const drafts = new DraftJmap(changedConnection, accountId)
      // These bytes are not valid UTF-8, so decoding and encoding them again would change them.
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
      const [part] = (await drafts.mail.message(received.id)).attachments!
      const { partId, blobId, name, type, size } = part!
      const forwarded = {
        sourceId: received.id,
        partId: partId!,
        blobId: blobId!,
        name: name!,
        type: type!,
        size: size!,
      }
      const attached = await drafts.files.upload('list.txt', 'text/plain', latin, options)
      // One file comes from a received message and the other from an upload, with identical bytes.
      const first = await drafts.save(newDraft({ attachments: [forwarded, attached] }))
      const { id, draftId, attachments } = first
      // The attachments now refer to parts of the first revision, which this save replaces. They
      // have to be carried over before it is removed.
      const next = await drafts.save(newDraft({ id, draftId, attachments }))
      expect(next.warning).toBeUndefined()
      const downloads = new MailDownloads(changedConnection, accountId)
      for (const { partId } of next.attachments) {
        expect((await drafts.mail.attachment(next.id, partId!)).bytes).toEqual(latin)
        // The text has 14 bytes in Latin-1 but would have 17 in UTF-8, so a conversion would also
        // show in the size.
        expect(await downloads.info(next.id, partId!)).toMatchObject({ size: latin.length })
      }
    },
  )

  test('can be an unnamed invitation from the body of another message', async () => {
    const event = 'BEGIN:VCALENDAR\r\nEND:VCALENDAR'
    // The calendar is an alternative to the text and has neither a name nor a disposition, so it
    // isn't marked as an attachment.
    const parts = ['text/plain\r\n\r\nCome!', `text/calendar; method=REQUEST\r\n\r\n${event}`]
    const body = parts.map((part) => `--x\r\nContent-Type: ${part}\r\n`).join('')
    const invitation = mail.deliver(
      anna.login,
      `From: b@tavro.test\r\nMIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary=x\r\n\r\n${body}--x--\r\n`,
    )
    const [shown] = visibleAttachments(await drafts().mail.message(invitation.id))
    const { partId, blobId, name, type, size } = shown!
    const file = { sourceId: invitation.id, partId: partId!, blobId: blobId!, name: name!, type: type!, size: size! }
    const saved = await save(newDraft({ attachments: [file] }))
    // The type is stored without its `method` parameter, since types with parameters are not
    // accepted for attachments.
    expect(saved.attachments).toMatchObject([{ name: 'Invitation.ics', type: 'text/calendar' }])
    const kept = await drafts().mail.attachment(saved.id, saved.attachments[0]!.partId!)
    expect(kept.bytes.toString()).toBe(event)
  })

  test('can be the unnamed parts of a bounce', async () => {
    const types = ['text/plain', 'message/delivery-status', 'message/rfc822', 'text/rfc822-headers']
    // All parts have the same content, which is also a valid message with a header and a body.
    const body = types.map((type) => `--x\r\nContent-Type: ${type}\r\n\r\nSubject: Pond\r\n\r\nFrogs\r\n`).join('')
    const bounce = mail.deliver(
      anna.login,
      `From: b@tavro.test\r\nMIME-Version: 1.0\r\nContent-Type: multipart/report; boundary=x\r\n\r\n${body}--x--\r\n`,
    )
    const parts = (await drafts().mail.message(bounce.id)).attachments!
    const files = parts.map((part) => ({ ...part, sourceId: bounce.id, name: fileName(part) }) as DraftAttachment)
    const saved = await save(newDraft({ attachments: files }))
    // The first text is the body of the bounce, so three files remain. The attached message gets a
    // neutral type, which keeps mail servers from parsing it.
    expect(saved.attachments).toMatchObject([
      { name: 'Delivery report.txt' },
      { name: 'Message.eml', type: 'application/octet-stream' },
      { name: 'Message headers.txt' },
    ])
  })

  test('are kept in an open draft after 200 other uploads', async () => {
    const { id, draftId, attachments } = await save(
      newDraft({ attachments: [await upload('first.txt', 'text/plain', bytes('first'))] }),
    )
    // The first file must not depend on a record of recent uploads, which these could push out. It
    // is already a part of the saved draft.
    for (let count = 0; count < 200; count++) await upload('more.txt', 'text/plain', bytes(`${count}`))
    const last = await upload('last.txt', 'text/plain', bytes('last'))
    const saved = await save(newDraft({ id, draftId, attachments: [...attachments, last] }))
    expect(saved.attachments).toMatchObject([{ name: 'first.txt' }, { name: 'last.txt' }])
  })

  test('are checked together, since mail servers read the whole message for each of them', async () => {
    const uploads = Array.from({ length: 30 }, (_, index) => upload(`${index}.png`, 'image/png', bytes(`PNG ${index}`)))
    const { id, draftId, attachments } = await save(newDraft({ attachments: await Promise.all(uploads) }))
    // Taken after the first save, so only the requests of the later ones are counted.
    const before = mail.seen.length
    const countDownloads = () => mail.seen.slice(before).filter(({ at }) => at === 'download').length
    const next = await save(newDraft({ id, draftId, attachments }))
    // One download serves all 30 attachments. The next draft takes them from another message,
    // which adds a second one.
    expect(countDownloads()).toBe(1)
    const forwarded = await save(newDraft({ attachments: next.attachments }))
    expect(forwarded.attachments).toHaveLength(30)
    expect(countDownloads()).toBe(2)
  })

  test('have to be attached again if the mail server has deleted the uploads', async () => {
    const file = await upload('pond.png', 'image/png', PNG)
    // Moves the clock of the mail server by two hours, after which it no longer has the unused
    // upload.
    mail.clock.advance(2 * 60 * 60_000)
    await expect(save(newDraft({ attachments: [file] }))).rejects.toMatchObject({ code: 'ATTACHMENT_CHANGED' })
  })

  test('must be uploads of the same user, and inline images must be images', async () => {
    const file = await upload('pond.png', 'image/png', PNG)
    // Has the name and type of an image, so only its content gives it away.
    const fake = await upload('pond.png', 'image/png', bytes('<svg>'))
    const html = '<p><img src="cid:pond@tavro" /></p>'
    // The first three no longer match the record of the upload: its id is unknown, missing, or
    // belongs to another blob. The last is a genuine upload that isn't an image.
    for (const [attachment, code] of [
      [{ ...file, uploadId: randomUUID() }, 'ATTACHMENT_CHANGED'],
      [{ ...file, uploadId: undefined }, 'ATTACHMENT_CHANGED'],
      [{ ...file, blobId: fake.blobId }, 'ATTACHMENT_CHANGED'],
      [fake, 'INVALID_INLINE_IMAGE'],
    ] as const) {
      const draft = newDraft({ html, attachments: [{ ...attachment, cid: 'pond@tavro' }] })
      await expect(save(draft)).rejects.toMatchObject({ code })
    }
    // The same draft with the unchanged file is accepted, so the errors above come from the
    // changes alone.
    expect(await save(newDraft({ html, attachments: [{ ...file, cid: 'pond@tavro' }] }))).toMatchObject({
      attachments: [{ cid: 'pond@tavro' }],
    })
  })
})
