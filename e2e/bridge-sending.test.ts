/*
 * Checks writing and sending through two Tavro servers that share one mailbox and one SMTP
 * listener, for each installed IMAP server. A Writer saves a draft to the mailbox, from where the
 * other server can send it too. Whether a message went out once is read from the listener and the
 * provider's folders, not just from Tavro's answers. Both collect messages across the tests, so
 * the tests compare counts before and after, and one total depends on an earlier test.
 */
import { createHash, randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import PostalMime from 'postal-mime'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { DraftRecord } from '../shared/mail/drafts.ts'
import type { WritingOptions } from '../shared/mail/mail.ts'
import { imapServers } from './backend.ts'
import { ImapClient } from './imap.ts'
import { startSmtpListener } from './smtp.ts'
import { Client, startTavro, type Tavro, testProvider } from './tavro.ts'
import { Writer } from './writer.ts'

const account = { login: 'anna@tavro.test', password: 'any', displayName: 'Anna' }
const ben = 'ben@pond.example'
/**
 * The hash doesn't accept a bare ArrayBuffer, which is what the content of a parsed attachment is
 * treated as below, so the input is wrapped first.
 */
const sha256 = (bytes: ArrayBuffer | Uint8Array) => createHash('sha256').update(new Uint8Array(bytes)).digest('hex')

describe.each(imapServers)('writing at $name', ({ start, isInstalled }) => {
  if (!isInstalled) return test.skip('is not installed')
  let provider: Awaited<ReturnType<typeof start>>
  let smtp: Awaited<ReturnType<typeof startSmtpListener>>
  let tavros: Tavro[]
  let writers: Writer[]

  beforeAll(async () => {
    provider = await start()
    await provider.addAccount(account)
    smtp = await startSmtpListener()
    const entry = testProvider(provider.imapPort, smtp.port)
    tavros = await Promise.all([startTavro([entry]), startTavro([entry])])
    writers = await Promise.all(
      tavros.map(async ({ url }) => {
        const client = new Client(url, { keepAlive: true })
        return new Writer(client, (await client.signIn(account.login, account.password)).primaryAccountId!)
      }),
    )
  }, 60_000)
  afterAll(async () => {
    // The fallback covers a beforeAll that failed before both servers were started.
    for (const tavro of tavros ?? []) await tavro.close()
    await smtp?.close()
    await provider?.close()
  }, 60_000)

  const folder = (name: string) => provider.messagesIn(account.login, name)

  test('sends a message as it was written, and keeps one copy in the Sent folder', async () => {
    const [writer, elsewhere] = writers as [Writer, Writer]
    const other = await ImapClient.connect(provider.imapPort, account.login, 'any')
    // Is flagged as deleted but not yet expunged. When sending removes the draft, a plain EXPUNGE
    // would take this message along, so the test checks at the end that it is still there.
    await other.append('Drafts', [{ source: Buffer.from('Subject: Thrown away\r\n\r\n'), flags: ['\\Deleted'] }])
    const film = Buffer.from(Array.from({ length: 3_000_000 }, (_, index) => (index * index) % 251))
    const attachments = [await writer.upload('Teich – März.mp4', 'video/mp4', new Uint8Array(film))]
    const text = { draftId: randomUUID(), subject: 'Grüße vom Teich', to: ben, bcc: 'cleo@pond.example' }
    const first = await writer.save({ ...text, body: 'Lieber', attachments })
    // In SMTP, a line with a single dot ends the message unless it is escaped, so this line shows
    // whether the text arrives whole.
    const body = 'Lieber Ben,\n\n.\nder Teich ist voll. 🐸\n'
    // Passing the id replaces the first draft: Drafts then holds this one and the flagged message,
    // 2 and not 3.
    const saved = await writer.save({ ...text, id: first.id, body, attachments: first.attachments })
    expect(saved.warning).toBeUndefined()
    const query = { accountId: writer.accountId, id: saved.id }
    expect((await writer.client.get<DraftRecord>('api/draft', query)).body).toMatchObject({ ...text, body })
    expect(await folder('Drafts')).toHaveLength(2)
    // A different Tavro server sends the draft than the one that saved it.
    expect(await elsewhere.send(saved)).toBe('accepted')
    expect(await elsewhere.send(saved)).toBe('accepted')

    // One entry for two accepted sends. The Bcc address is among the envelope's recipients, but
    // its header is missing from the delivered message and present in the Sent copy.
    expect(smtp.received).toMatchObject([{ from: account.login, to: [ben, 'cleo@pond.example'] }])
    const arrived = await PostalMime.parse(smtp.received[0]!.source)
    expect(arrived).toMatchObject({ subject: text.subject, text: body })
    expect(arrived.bcc).toBeUndefined()
    expect(arrived.attachments.map(({ filename, content }) => [filename, sha256(content as ArrayBuffer)])).toEqual([
      ['Teich – März.mp4', sha256(film)],
    ])
    const [sent, ...more] = await folder('Sent Items')
    expect(more).toEqual([])
    expect(sent!.flags).not.toContain('\\Draft')
    expect((await PostalMime.parse(sent!.source)).bcc).toMatchObject([{ address: 'cleo@pond.example' }])
    const remaining = await folder('Drafts')
    expect(remaining.map(({ source, flags }) => [String(source), flags.includes('\\Deleted')])).toEqual([
      ['Subject: Thrown away\r\n\r\n', true],
    ])
    await other.close()
  }, 60_000)

  test('saves the name and signature of a sender', async () => {
    const [{ client, accountId }] = writers as [Writer]
    const options = async () => (await client.get<WritingOptions>('api/writing-options', { accountId })).body
    const [before] = (await options()).identities
    const { id, name, textSignature } = before!
    // The values read just before go along as the expected ones. Afterwards there must still be
    // one identity, changed in place.
    const action = { id, name: 'Anna Ö.', textSignature: 'Bye', expected: { name, textSignature } }
    expect(await client.post('api/identity-save', { accountId, action })).toMatchObject({ status: 200 })
    expect((await options()).identities).toMatchObject([
      { name: 'Anna Ö.', email: account.login, textSignature: 'Bye' },
    ])
  })

  test('sends a draft once when two servers send it at the same moment', async () => {
    const [one, two] = writers as [Writer, Writer]
    for (let times = 0; times < 20; times++) {
      const before = smtp.received.length
      const draft = await one.save({ draftId: randomUUID(), subject: 'Twice', body: `Once ${times}`, to: ben })
      // Both sends start before either has finished. One of them may report something other than
      // accepted, but the listener must have received exactly one message.
      const results = await Promise.all([one.send(draft), two.send(draft)])
      expect(results).toContain('accepted')
      expect(smtp.received.length - before).toBe(1)
      // The other server also reports that it was sent.
      expect([await one.send(draft), await two.send(draft)]).toEqual(['accepted', 'accepted'])
    }
    // The 20 rounds plus the one message of the first test, so this total needs that test to have
    // run.
    expect(await folder('Sent Items')).toHaveLength(21)
  }, 120_000)

  test('sends a draft once when neither server has just saved it', async () => {
    const [one, two] = writers as [Writer, Writer]
    const drafts = []
    for (let times = 0; times < 10; times++)
      drafts.push(await one.save({ draftId: randomUUID(), subject: 'Later', body: `Once ${times}`, to: ben }))
    // The ten drafts are saved first and then left alone, so no send comes right after its save as
    // it does in the test above.
    await sleep(3100)
    for (const draft of drafts) {
      const before = smtp.received.length
      expect(await Promise.all([one.send(draft), two.send(draft)])).toContain('accepted')
      expect(smtp.received.length - before).toBe(1)
      expect([await one.send(draft), await two.send(draft)]).toEqual(['accepted', 'accepted'])
    }
  }, 120_000)
})
