/*
 * Tests export and import through Tavro's HTTP interface, without a browser, against a mail server
 * that can be told to fail, delay or change mail in between. The servers, the client and the
 * session directory are shared, so the order counts: the export tests need the client signed in as
 * Ann, and the import tests then sign the same client in as Ben. An import goes through upload,
 * review and execution, and its receipt carries the state from one step to the next. Results are
 * compared with the mail server's store, above all to show that no message is lost or imported
 * twice.
 */
import { hash } from 'node:crypto'
import { cpSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import type { Endpoint } from '../mailserver/faults.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../mailserver/store/account.ts'
import { allRights } from '../mailserver/store/sharing.ts'
import { anna, ben } from '../mailserver/test-people.ts'
import type { ExportTicket, ImportOptions, ImportReceipt } from '../shared/mail/mail-transfer.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'
import { download, exportMail, Importer } from './transfer.ts'

/**
 * The Date header is the same in each message, 08:30 in UTC. Messages differ only in subject and
 * filler, so a test needs a subject of its own for `copies` to count just its message.
 */
const createMessage = (subject: string, more = '') =>
  `From: Ann <ann@tavro.test>\r\nTo: Ben <ben@tavro.test>\r\nSubject: ${subject}\r\nDate: Fri, 27 Feb 2026 09:30:00 +0100\r\n\r\n${more}Hello\r\n`
/**
 * The 1965 date covers times before 1970, the nested folder covers parents, and the message with
 * 2,000,000 filler characters is long enough to be interrupted halfway.
 */
const ann = {
  login: 'ann@tavro.test',
  password: 'tavro',
  displayName: 'Ann',
  messages: [
    {
      mailboxes: ['Inbox'],
      keywords: ['$seen', 'Work'],
      receivedAt: new Date('1965-05-05'),
      source: Buffer.from(createMessage('Old')),
    },
    {
      mailboxes: ['Projects/Boat'],
      keywords: [],
      receivedAt: new Date('2026-01-02T03:04:05Z'),
      source: Buffer.from(createMessage('Oars')),
    },
    {
      mailboxes: ['Projects/Boat'],
      receivedAt: new Date('2026-01-03'),
      source: Buffer.from(createMessage('Plans', 'x'.repeat(2_000_000))),
    },
  ],
}

let mail: MailServer
let tavro: Tavro
let client: Client
let accountId: string
/**
 * Created once and reused by `start`, so a restarted server finds the sessions and receipts of the
 * previous one.
 */
const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))

/**
 * Replaces both the server and the client. The new client has no session, so callers must sign in
 * again, and an `Importer` made earlier still holds the old client.
 */
async function start(port?: number) {
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory, port })
  client = new Client(tavro.url)
}
beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, anna, ben], rateLimits: false })
  await start()
  accountId = (await client.signIn(ann.login, ann.password)).primaryAccountId
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

const WHOLE_ACCOUNT = { scope: { kind: 'account' } }

test('exports an account as one archive, with unchanged messages and their folders and flags', async () => {
  // The tab in the name must come out as a space in the index, as checked below.
  mail.account(ann.login).addMailbox('Old\tletters', null)
  const { index, files, length, declaredLength } = await exportMail(client, accountId, WHOLE_ACCOUNT)
  expect(length).toBe(declaredLength)
  // The two messages from 2026 are in order of arrival. The one from 1965 comes last because the
  // mail server stores dates before 1970 as dates far in the future.
  expect([...files.keys()]).toEqual(['000001 - Oars.eml', '000002 - Plans.eml', '000003 - Old.eml'])
  const stored = new Set(
    mail
      .account(ann.login)
      .messages.inOrder()
      .map(({ source }) => hash('sha256', source)),
  )
  // Two checks per message: the archive holds the bytes that the index promises, and these bytes
  // are the ones in the store.
  for (const { entry, sha256 } of index.messages) {
    expect(hash('sha256', files.get(entry)!)).toBe(sha256)
    expect(stored.has(sha256)).toBe(true)
  }
  expect(index.mailboxes.map(({ name }) => name)).toContain('Old letters')
  const old = index.messages.at(-1)
  // Flags are exported in lower case, and a date before 1970 becomes the start of 1970.
  expect(old).toMatchObject({ keywords: ['$seen', 'work'], receivedAt: '1970-01-01T00:00:00Z' })
  const boat = index.mailboxes.find(({ name }) => name === 'Boat')!
  expect(index.mailboxes.find(({ id }) => id === boat.parentId)?.name).toBe('Projects')

  const folder = await exportMail(client, accountId, { scope: { kind: 'folder', mailboxId: boat.id } })
  // The parent "Projects" is listed although none of its messages are exported, so that the path
  // of "Boat" can be restored.
  expect([folder.files.size, folder.index.mailboxes.map(({ name }) => name)]).toEqual([2, ['Boat', 'Projects']])
})

test('exports a shared folder without parent folders that are not shared', async () => {
  const owner = mail.account(ben.login)
  const plans = owner.mailboxAt('Team/Plans')
  plans.shareWith.set(mail.account(ann.login).id, allRights(MAILBOX_RIGHTS))
  const shared = mail.deliver(ben.login, createMessage('Shared'), 'Team/Plans')
  // The message is in the shared folder and also in its parent, which isn't shared. The export
  // must not reveal the id of the parent, neither as `parentId` nor among the folders of the
  // message.
  owner.messages.update(shared, new Set([plans.id, owner.mailboxAt('Team').id]), shared.keywords)
  const guest = new Client(tavro.url)
  await guest.signIn(ann.login, ann.password)
  const { index } = await exportMail(guest, owner.id, { scope: { kind: 'folder', mailboxId: plans.id } })
  expect(index.mailboxes).toMatchObject([{ id: plans.id, parentId: null }])
  expect(index.messages).toMatchObject([{ entry: '000001 - Shared.eml', mailboxIds: [plans.id] }])
  // The store is shared, and the import tests use this account later.
  owner.messages.remove(shared)
})

test('exports messages with extremely long subjects', async () => {
  const subjects = ['x'.repeat(6_000_000), 'Hello', 'x'.repeat(6_000_000)]
  const properties = { mailboxes: ['Inbox'], receivedAt: new Date('2026-01-04') }
  const messages = subjects.map((subject) => ({ ...properties, source: Buffer.from(createMessage(subject)) }))
  // Separate servers keep these huge messages out of the account that the other tests export.
  const server = await startMailServer({ accounts: [{ ...ann, messages }] })
  const other = await startTavro([testServer(`${server.url}/jmap/session`)])
  const owner = new Client(other.url)
  const { primaryAccountId } = await owner.signIn(ann.login, ann.password)
  const { files } = await exportMail(owner, primaryAccountId!, WHOLE_ACCOUNT)
  expect(files.size).toBe(3)
  await other.close()
  await server.close()
})

test('rejects or interrupts a download if one of its messages was deleted or cannot be read', async () => {
  const { messages } = mail.account(ann.login)
  const extra = mail.deliver(ann.login, createMessage('Gone soon'))
  const prepare = () => client.post<ExportTicket>('api/mail-export-prepare', { accountId, ...WHOLE_ACCOUNT })
  const { ticket } = (await prepare()).body
  // Deleted after the ticket was issued but before the download. As nothing has been sent yet, the
  // reply can still be a proper 404 error.
  messages.remove(extra)
  const rejected = await download(client, accountId, ticket)
  expect([rejected.status, await rejected.json()]).toMatchObject([404, { code: 'DOWNLOAD_UNAVAILABLE' }])

  const { body } = await prepare()
  // Only the message with the long filler exceeds 100,000 bytes. By the time it breaks off, status
  // 200 has been sent, so the failure can only show as an interrupted body. The same ticket then
  // works for another try.
  mail.faults.add({ at: 'download', effect: 'break', after: 100_000 })
  const reply = await download(client, accountId, body.ticket)
  expect(reply.status).toBe(200)
  await expect(reply.arrayBuffer()).rejects.toThrow()
  await expect((await download(client, accountId, body.ticket)).arrayBuffer()).resolves.toBeDefined()
  expect((await download(client, accountId, 'x'.repeat(43))).status).toBe(404)
})

test('exports all remaining messages although others arrive and are deleted in the meantime', async () => {
  const { messages } = mail.account(anna.login)
  const busyMessages = Array.from({ length: 60 }, (_, index) =>
    mail.deliver(anna.login, createMessage(`Busy ${index}`)),
  )
  const busy = new Client(tavro.url)
  const account = (await busy.signIn(anna.login, anna.password)).primaryAccountId
  let calls = 0
  let isListed = false
  // Runs during the requests to the mail server. Up to the first "Email/changes", each call adds a
  // message and deletes one of the 60; from then on messages only arrive. If four calls come
  // before that, 56 of the 60 are left, and each of them must be in the archive.
  mail.faults.meanwhile = (method) => {
    isListed ||= method === 'Email/changes'
    mail.deliver(anna.login, createMessage(`Late ${++calls}`))
    const leaving = isListed ? undefined : busyMessages.shift()
    if (leaving) messages.remove(leaving)
  }
  onTestFinished(() => {
    mail.faults.meanwhile = undefined
  })
  const { index } = await exportMail(busy, account, WHOLE_ACCOUNT)
  const remaining = busyMessages.length
  // Makes sure that something was really deleted during the export. Otherwise the test would prove
  // nothing.
  expect(remaining).toBeLessThan(60)
  const entries = index.messages.map(({ entry }) => entry)
  // Late arrivals may or may not be included, so they aren't counted.
  expect(entries.filter((entry) => entry.includes('Busy'))).toHaveLength(remaining)
})

describe('importing', () => {
  let importer: Importer
  let inbox: string

  // Runs after the export tests above, and changes the user of the shared client. `importer` must
  // be set before `options` is called, which reads the account from it.
  beforeAll(async () => {
    const session = await client.signIn(ben.login, ben.password)
    importer = new Importer(client, session.primaryAccountId)
    inbox = (await options()).folders.find(({ role }) => role === 'inbox')!.id
  })

  async function options(): Promise<ImportOptions> {
    // Hides the outer `accountId`, which belongs to Ann. Reading it from `importer` at each call
    // also keeps this working after the last test has replaced the importer.
    const { accountId } = importer
    return (await client.get<ImportOptions>('api/mail-import-options', { accountId })).body
  }
  // Uploads and reviews a message, but doesn't import it. The returned receipt is what `execute`
  // needs.
  async function prepareImport(source: string): Promise<ImportReceipt> {
    const { uploadId } = (await importer.upload('letter.eml', source)).body
    const reply = await importer.review({ uploadId, mailboxId: inbox, seen: true, useMessageDate: true })
    expect(reply, JSON.stringify(reply.body)).toMatchObject({ status: 200 })
    return reply.body.item
  }
  /** Starts an import. Resolves when the mail server has received it, but hasn't finished it. */
  async function startImport(item: ImportReceipt) {
    // Earlier tests have left imports in the list, so only requests from here on count.
    const before = mail.seen.length
    mail.faults.add({ at: 'Email/import', effect: 'delay', milliseconds: 500 })
    const running = importer.execute(item)
    while (!mail.seen.slice(before).some(({ at }) => at === 'Email/import')) await sleep(5)
    // Wrapped in an object because an async function that returns a promise waits for it. The
    // caller would then get control only after the import had finished.
    return { running }
  }
  // Counts copies with identical bytes in all folders, including the trash.
  const copies = (source: string) =>
    mail
      .account(ben.login)
      .messages.inOrder()
      .filter((message) => message.source.equals(Buffer.from(source))).length

  test('imports a message only once', async () => {
    const source = createMessage('Once')
    const item = await prepareImport(source)
    const done = (await importer.execute(item)).body
    expect(done).toMatchObject({ phase: 'imported', receivedAt: '2026-02-27T08:30:00Z' })
    // Executing the same receipt twice returns the stored result. A new receipt for the same
    // bytes, as below, finds the existing message instead.
    expect((await importer.execute(item)).body).toEqual(done)
    const again = await prepareImport(source)
    expect((await importer.execute(again)).body).toMatchObject({ phase: 'present', emailId: done.emailId })
    expect(copies(source)).toBe(1)

    // Once the message is deleted for good, the earlier import must not keep it from being
    // imported again.
    mail.account(ben.login).messages.remove(mail.account(ben.login).messages.get(done.emailId!)!)
    expect((await importer.execute(await prepareImport(source))).body).toMatchObject({ phase: 'imported' })
    expect(copies(source)).toBe(1)
  })

  test('imports a message again after it was moved to the trash', async () => {
    const source = createMessage('Wrong folder')
    const { body } = await importer.execute(await prepareImport(source))
    const account = mail.account(ben.login)
    const message = account.messages.get(body.emailId!)!
    account.messages.update(message, new Set([account.mailboxAt('Deleted Items').id]), message.keywords)
    expect((await importer.execute(await prepareImport(source))).body).toMatchObject({ phase: 'imported' })
    // One copy is in the trash and one was newly imported. A copy in the trash doesn't count as
    // present, but the new one does, so the third import adds nothing.
    expect(copies(source)).toBe(2)
    expect((await importer.execute(await prepareImport(source))).body).toMatchObject({ phase: 'present' })
  })

  test('lets the user start a new import after many unfinished ones, and still completes the first one', async () => {
    const first = await prepareImport(createMessage('Left 0'))
    // These uploads are never reviewed or executed. They must neither block the last import nor
    // push out the first.
    for (let number = 1; number <= 100; number++) await importer.upload('a.eml', createMessage(`Left ${number}`))
    const last = await prepareImport(createMessage('Anew'))
    for (const item of [first, last]) expect((await importer.execute(item)).body).toMatchObject({ phase: 'imported' })
  })

  test('lists the subject and sender of an old message that is not in UTF-8', async () => {
    // Written as Latin-1, each special character is a single byte, which is not valid UTF-8 here.
    const source = Buffer.from('From: Karl Gro\xdf <karl@tavro.test>\r\nSubject: Gr\xfc\xdfe\r\n\r\nx', 'latin1')
    expect((await importer.upload('old.eml', source)).body).toMatchObject({ subject: 'Grüße', from: 'Karl Groß' })
  })

  test('reports the tags that the mail server has not saved', async () => {
    const source = createMessage('Many tags')
    const keywords = Array.from({ length: 100 }, (_, number) => `tag${number}`)
    const { uploadId } = (await importer.upload('a.eml', source)).body
    // `restore` gives the folders, flags and date directly, in place of the choices that
    // `prepareImport` sends.
    const restore = {
      sha256: hash('sha256', source),
      mailboxIds: [inbox],
      keywords: [...keywords, '$seen'],
      receivedAt: '1960-01-01T00:00:00Z',
    }
    const { item } = (await importer.review({ uploadId, restore })).body
    expect(item.receivedAt).toBe('1970-01-01T00:00:00Z')
    // Of 101 flags, 100 are saved. "$seen" is last in the list but is kept, and "tag99" is lost
    // instead.
    expect((await importer.execute(item)).body).toMatchObject({ phase: 'imported', lostKeywords: ['tag99'] })
  })

  test('accepts a copy that the user selects for an unconfirmed import, unless the import has changed', async () => {
    const source = createMessage('Picked')
    const item = await prepareImport(source)
    // The mail server saves the message, but its reply is lost, so Tavro can't confirm the import.
    mail.faults.add({ at: 'Email/import', effect: 'apply-then-drop' })
    expect(await importer.execute(item)).toMatchObject({ status: 409 })
    // The failed attempt has changed the receipt, so it is read again for its current revision.
    // The revision from before the attempt must be refused, since the user would be deciding on an
    // outdated state.
    const open = (await options()).items.find(({ id }) => id === item.id)!
    const copy = mail.account(ben.login).messages.inOrder().at(-1)!
    const pick = (revision: string) => importer.postAction('resolve', { id: item.id, revision, emailId: copy.id })
    expect(await pick(item.revision)).toMatchObject({ status: 409, body: { code: 'IMPORT_CHANGED' } })
    expect(await pick(open.revision)).toMatchObject({ status: 200, body: { phase: 'present', emailId: copy.id } })
  })

  test('imports a message although the user moves it before the import is confirmed', async () => {
    const source = createMessage('Moved at once')
    const item = await prepareImport(source)
    const account = mail.account(ben.login)
    onTestFinished(() => {
      mail.faults.meanwhile = undefined
    })
    // Moves the message to the trash as soon as it is the newest in the store, before Tavro can
    // look at it. Elsewhere a copy in the trash doesn't count, but this import must still be
    // reported as done.
    mail.faults.meanwhile = () => {
      const message = account.messages.inOrder().at(-1)!
      if (message.source.equals(Buffer.from(source)))
        account.messages.update(message, new Set([account.mailboxAt('Deleted Items').id]), message.keywords)
    }
    expect((await importer.execute(item)).body).toMatchObject({ phase: 'imported' })
  })

  test('does not import into a read-only account', async () => {
    const readOnly = await startTavro([testServer(`${mail.url}/jmap/session`)], {
      sessionDirectory: mkdtempSync(join(tmpdir(), 'tavro-')),
      // Changes only the session reply, where the mail server states whether an account is
      // read-only. Status and headers are passed on from the real response.
      fetcher: async (url, init) => {
        const response = await fetch(url, init)
        if (!String(url).endsWith('/jmap/session')) return response
        return new Response((await response.text()).replaceAll('"isReadOnly":false', '"isReadOnly":true'), response)
      },
    })
    onTestFinished(readOnly.close)
    const reader = new Importer(new Client(readOnly.url), importer.accountId)
    await reader.client.signIn(ben.login, ben.password)
    const { accountId } = reader
    const offered = await reader.client.get('api/mail-import-options', { accountId })
    expect(offered.body).toMatchObject({ enabled: false, folders: [] })
    const refusal = { status: 403, body: { code: 'IMPORT_DISABLED' } }
    expect(await reader.upload('letter.eml', createMessage('Unwanted'))).toMatchObject(refusal)
    expect(await reader.review({ mailboxId: inbox })).toMatchObject(refusal)
  })

  test('imports a message although another one arrives at the same moment', async () => {
    const { running } = await startImport(await prepareImport(createMessage('Meanwhile')))
    // The import is being held back for 500 ms, so this message arrives while it is under way.
    mail.deliver(ben.login, createMessage('Another'))
    expect((await running).body).toMatchObject({ phase: 'imported' })
  })

  test('imports a message although others arrive constantly', async () => {
    const item = await prepareImport(createMessage('Steady'))
    let calls = 0
    // Delivers a message on every fifth call, which leaves four calls without a change in between.
    mail.faults.meanwhile = () => ++calls % 5 === 0 && mail.deliver(ben.login, createMessage(`Busy ${calls}`))
    expect((await importer.execute(item)).body).toMatchObject({ phase: 'imported' })
    mail.faults.clear()
  })

  test('reports a rejected import as rejected, even if its state cannot be read again', async () => {
    const source = createMessage('Refused')
    const { running } = await startImport(await prepareImport(source))
    mail.deliver(ben.login, createMessage('One more'))
    // The arrival above makes the mail server refuse the import, as its state has changed. With
    // both queries lost, Tavro can't find out the new state, and must report the refusal instead
    // of leaving the result open.
    mail.faults.add({ at: 'Email/query', effect: 'drop', times: 2 })
    expect((await running).body).toMatchObject({ phase: 'rejected', reason: 'stateMismatch' })
    mail.faults.clear()
    expect((await importer.execute(await prepareImport(source))).body).toMatchObject({ phase: 'imported' })
  })

  test("uses the mail server's date for a message that is dated after the year 9999", async () => {
    // Replaces only the first "2026", which is in the Date header, and so gives the year 12026.
    // `receivedAt` is then null in the receipt.
    const source = createMessage('Far ahead').replace('2026', '12026')
    expect((await importer.execute(await prepareImport(source))).body).toMatchObject({
      phase: 'imported',
      receivedAt: null,
    })
  })

  test('determines the result of an import after the Tavro server was killed during it', async () => {
    const source = createMessage('Killed')
    const item = await prepareImport(source)
    const { running } = await startImport(item)
    // A copy of the directory is in the same state as if the server had been killed now.
    const copiedDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))
    // Must happen while the import is running: the copied receipt then says that it was started,
    // but not how it ended.
    cpSync(sessionDirectory, copiedDirectory, { recursive: true })
    const next = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory: copiedDirectory })
    onTestFinished(next.close)
    const later = new Importer(new Client(next.url), importer.accountId)
    await later.client.signIn(ben.login, ben.password)
    // The second server must not send the message again, as the first request may still succeed.
    // It stays pending until the message turns up, and a check then finds it.
    expect((await later.execute(item)).body).toMatchObject({ phase: 'pending' })
    expect((await later.check(item)).body).toMatchObject({ phase: 'pending' })
    await running
    expect((await later.check(item)).body).toMatchObject({ phase: 'present' })
    expect(copies(source)).toBe(1)
  })

  const steps: Endpoint[] = ['Email/get', 'Email/query', 'Mailbox/get', 'Email/import', 'Blob/get']
  // Five steps, three effects and four positions give 60 faults. Number 5, for example, lets one
  // "Email/get" pass, then carries out the next one and drops its reply.
  const breaks = steps.flatMap((at) =>
    (['drop', 'apply-then-drop', 'status'] as const).flatMap((effect) =>
      [0, 1, 2, 3].map((skip) => ({ at, effect, skip, status: 500 })),
    ),
  )
  test('imports no message twice and reports the correct state, whichever step fails before a restart', async () => {
    for (const [index, fault] of breaks.entries()) {
      const source = createMessage(`Broken ${index}`)
      const item = await prepareImport(source)
      // Added after the review, so that it can only hit the execution. It is cleared right after,
      // because an import with fewer requests than `skip` never reaches it, and it would then
      // disturb the steps below.
      mail.faults.add(fault)
      const first = await importer.execute(item)
      mail.faults.clear()
      // The new server takes over the same port and session directory, like a real restart.
      const { port } = new URL(tavro.url)
      await tavro.close()
      await start(Number(port))
      const session = await client.signIn(ben.login, ben.password)
      importer = new Importer(client, session.primaryAccountId)

      const now = (await options()).items.find(({ id }) => id === item.id)!
      // A pending receipt is settled by a check. The other phases are already final or, if
      // "prepared", not yet sent.
      const status = now.phase === 'pending' ? (await importer.check(now)).body : now
      const isThere = status.phase === 'imported' || status.phase === 'present'
      // The reported state must match the store: one copy if it claims success, none otherwise.
      // Fault and status are on both sides only to show up in the message when the comparison
      // fails.
      expect([copies(source), JSON.stringify(fault), first.status]).toEqual([
        isThere ? 1 : 0,
        JSON.stringify(fault),
        first.status,
      ])
      // Nothing was imported, but the upload is gone after the restart. The receipt needs a new
      // upload of the same message through "renew" before it can be executed.
      if (now.phase === 'prepared') {
        expect((await importer.execute(now)).body).toMatchObject({ code: 'IMPORT_UPLOAD_EXPIRED' })
        const { uploadId } = (await importer.upload('letter.eml', source)).body
        const { item } = (await importer.postAction<{ item: ImportReceipt }>('renew', { ...now, uploadId })).body
        expect((await importer.execute(item)).body).toMatchObject({ phase: 'imported' })
      }
      expect(copies(source)).toBeLessThanOrEqual(1)
    }
  }, 120_000)
})
