/*
 * Moves sample mail from one account to another through a running Tavro, once for each real mail
 * server, and compares what arrives with what was exported. Both tests of a suite share one mail
 * server and one Tavro process, started before them and closed after them. Messages travel from
 * the export through upload, review and execution, each step handing its result to the next. The
 * second test relies on the first having left no other message at the front of the heir's INBOX.
 */
import { hash } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import type { ImportOptions } from '../shared/mail/mail-transfer.ts'
import { realServers, serverEntry } from './backend.ts'
import { Client, startTavro, type Tavro } from './tavro.ts'
import { exportMail, Importer } from './transfer.ts'

describe.each(realServers)('moving mail from one account at $name to another', ({ start, isInstalled }) => {
  // Returning here keeps the hooks below from being registered, so nothing is started for a server
  // that isn't installed. The skipped test stands in for the suite's tests.
  if (!isInstalled) return test.skip('is not installed')
  const { messages = [], ...mira } = sampleAccounts(new Date())[0]!
  const heir = { login: 'heir@tavro.test', password: 'tavro', displayName: 'Heir' }
  let server: Awaited<ReturnType<typeof start>>
  let tavro: Tavro

  beforeAll(async () => {
    server = await start()
    await server.addAccount({ ...mira, messages: [...messages].slice(0, 40) })
    await server.addAccount(heir)
    const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))
    tavro = await startTavro([serverEntry(server)], { sessionDirectory })
  }, 60_000)
  afterAll(async () => {
    // Either variable is still unset if the setup failed before assigning it, hence the optional
    // calls.
    await tavro?.close()
    await server?.close()
  })

  test('keeps the content, flags and dates of messages, and imports nothing twice', async () => {
    const client = new Client(tavro.url)
    const { primaryAccountId } = await client.signIn(mira.login, mira.password)
    const { index, files, length, declaredLength } = await exportMail(client, primaryAccountId, {
      scope: { kind: 'account' },
    })
    // More than 30 files must come out of the at most 40 delivered, as the loops below would prove
    // nothing on an empty export.
    expect([files.size > 30, length]).toEqual([true, declaredLength])

    const other = new Client(tavro.url)
    const { primaryAccountId: accountId } = await other.signIn(heir.login, heir.password)
    const importer = new Importer(other, accountId)
    const { folders } = (await other.get<ImportOptions>('api/mail-import-options', { accountId })).body
    // At IMAP providers, a message can only be in the first of them.
    const mailboxIds = ['archive', 'inbox'].map((name) => folders.find(({ role }) => role === name)!.id)
    // The same messages go through twice: the first pass must import each one, the second must
    // find each one present.
    for (const phase of ['imported', 'present']) {
      for (const { entry, sha256, keywords, receivedAt } of index.messages) {
        const source = files.get(entry)!
        expect(hash('sha256', source)).toBe(sha256)
        const { uploadId } = (await importer.upload(entry, source)).body
        const review = await importer.review({ uploadId, restore: { sha256, mailboxIds, keywords, receivedAt } })
        expect(review, JSON.stringify(review.body)).toMatchObject({ status: 200 })
        const done = (await importer.execute(review.body.item)).body
        expect(done, `${entry}: ${JSON.stringify(done)}`).toMatchObject({ phase })
      }
    }
    // The two accounts may list messages in a different order, so each message becomes one line of
    // text and both lists are sorted before they are compared.
    const again = await exportMail(other, accountId, { scope: { kind: 'account' } })
    // Cyrus adds this keyword to messages with attachments.
    const describeMessage = ({ sha256, keywords, receivedAt }: (typeof index.messages)[0]) =>
      [sha256, receivedAt, ...keywords.filter((word) => word !== '$hasattachment').sort()].join(' ')
    expect(again.index.messages.map(describeMessage).sort()).toEqual(index.messages.map(describeMessage).sort())
  }, 120_000)

  test('imports files with different line endings', async ({ skip }) => {
    if (!('imapsPort' in server)) skip('Cyrus rejects such files')
    const client = new Client(tavro.url)
    const { primaryAccountId: accountId } = await client.signIn(heir.login, heir.password)
    const importer = new Importer(client, accountId)
    const { folders } = (await client.get<ImportOptions>('api/mail-import-options', { accountId })).body
    const mailboxId = folders.find(({ role }) => role === 'inbox')!.id
    // Four of the five line endings are bare LF and one is CRLF. The text is plain ASCII, so its
    // 64 characters are also 64 bytes.
    const source = 'From: ada@tavro.test\nSubject: From a mailbox file\n\nHello\r\nagain\n'
    for (const phase of ['imported', 'present']) {
      const { uploadId, size } = (await importer.upload('old.eml', source)).body
      // The page expects the original size.
      expect(size).toBe(source.length)
      const { item } = (await importer.review({ uploadId, mailboxId, seen: true, useMessageDate: false })).body
      expect((await importer.execute(item)).body).toMatchObject({ phase })
    }
    const [message] = await server.messagesIn(heir.login, 'INBOX')
    // The optional \r matches an existing CRLF as a whole, so it isn't doubled. With CRLF
    // throughout, the 64 bytes become 68.
    expect(String(message?.source)).toBe(source.replace(/\r?\n/g, '\r\n'))
  })
})
