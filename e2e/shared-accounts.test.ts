/*
 * Checks what Ben can do in accounts that others share with him, using Tavro's API over a mail
 * server that runs in the test. The setup grants the rights directly in the server's store, then
 * signs Ben in, and the tests reuse that one client and the id of Ann's account. Requests thus
 * carry Ben's session but name Ann's account, and results are compared with responses or with the
 * store itself. Tests add messages and contacts that later tests can still see.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../mailserver/store/account.ts'
import { CALENDAR_RIGHTS } from '../mailserver/store/calendars.ts'
import { allRights } from '../mailserver/store/sharing.ts'
import { ann, anna, ben } from '../mailserver/test-people.ts'
import { READ } from '../server/files/testing.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import type { CalendarImportRecord } from '../shared/calendar/calendar-files.ts'
import type { ContactPreviewItem } from '../shared/contacts/contact-files.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'
import { exportMail, Importer } from './transfer.ts'

let mail: MailServer
let tavro: Tavro
let client: Client
let accountId: string

/** Ben has full access to a folder, an address book and a calendar of Ann, and can read one of Anna's files. */
beforeAll(async () => {
  mail = await startMailServer({
    accounts: [ann, { ...anna, files: [{ path: 'boat.txt', content: 'x', shareWith: { [ben.login]: READ } }] }, ben],
    rateLimits: false,
  })
  // The rights are in place before Ben signs in, so his session can list the other accounts from
  // the start.
  const [owner, { id }] = [mail.account(ann.login), mail.account(ben.login)]
  // Among Ann's folders, only "Club" is shared here. The test about moving messages depends on the
  // others staying closed to Ben.
  owner.mailboxAt('Club').shareWith.set(id, allRights(MAILBOX_RIGHTS))
  owner.contacts.books.all()[0]!.shareWith.set(id, { mayRead: true, mayWrite: true, mayDelete: true, mayShare: false })
  owner.calendars.calendars.all()[0]!.shareWith.set(id, allRights(CALENDAR_RIGHTS))
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], {
    sessionDirectory: mkdtempSync(join(tmpdir(), 'tavro-')),
  })
  client = new Client(tavro.url)
  await client.signIn(ben.login, ben.password)
  // This is Ann's account, although the client is signed in as Ben.
  accountId = owner.id
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * Builds a message with a text part and an attachment. The attachment's content is "Oars", 4
 * bytes, since the line break before a boundary belongs to the boundary. The last empty string
 * makes the message end with a line break.
 */
const createMessage = (subject: string) =>
  [
    'From: Cid <cid@elsewhere.test>',
    `Subject: ${subject}`,
    'MIME-Version: 1.0',
    'Content-Type: multipart/mixed; boundary=x',
    '',
    '--x',
    'Content-Type: text/plain; charset=utf-8',
    '',
    'Hello',
    '--x',
    'Content-Type: text/plain; name=list.txt',
    'Content-Disposition: attachment; filename=list.txt',
    '',
    'Oars',
    '--x--',
    '',
  ].join('\r\n')

test('does not move a message out of a folder that is not shared, even if the mail server would allow it', async () => {
  const { id, mailboxIds } = mail.deliver(ann.login, createMessage('Salaries'))
  // A copy, so that a change to the message's own set of folders can't change the expected value
  // too.
  const before = [...mailboxIds]
  const targetId = mail.account(ann.login).mailboxAt('Club').id
  // The target is the folder Ben has full rights to, and the expected folders are the real ones.
  // The refusal with status 409 thus comes neither from the target nor from an outdated list.
  const action = { id, kind: 'add', targetId, expectedMailboxIds: before }
  expect((await client.post('api/mail-membership', { accountId, action })).status).toBe(409)
  // Read from the store instead of through Tavro, which shows that nothing changed on the mail
  // server either.
  expect([...mail.account(ann.login).messages.get(id)!.mailboxIds]).toEqual(before)
})

test('downloads, exports and imports mail in a shared folder', async () => {
  const { id } = mail.deliver(ann.login, createMessage('Boat'), 'Club')
  const { body } = await client.get<{ attachments: { partId: string }[] }>('api/message', { accountId, id })
  const partId = body.attachments[0]!.partId
  const info = await client.get('api/mail-download-check', { accountId, id, partId })
  expect(info.body).toMatchObject({ name: 'list.txt', size: 4 })

  const mailboxId = mail.account(ann.login).mailboxAt('Club').id
  const { files } = await exportMail(client, accountId, { scope: { kind: 'folder', mailboxId } })
  // The whole folder is compared, so "Club" must hold nothing but this message at that point. That
  // is why the import of a second message into it comes after the export.
  expect([...files.values()].map(String)).toEqual([createMessage('Boat')])

  const importer = new Importer(client, accountId)
  const { uploadId } = (await importer.upload('letter.eml', createMessage('New'))).body
  const { item } = (await importer.review({ uploadId, mailboxId, seen: false, useMessageDate: false })).body
  expect((await importer.execute(item)).body).toMatchObject({ phase: 'imported' })
})

test('imports vCards into a shared address book, and reads calendar files for a shared calendar', async () => {
  const vcard = 'BEGIN:VCARD\r\nVERSION:3.0\r\nUID:dia\r\nFN:Dia\r\nEND:VCARD\r\n'
  // "a" is the id of Ann's address book in the store, the one shared during setup.
  const contacts = { accountId, records: [{ content: vcard }], bookId: 'a' }
  const preview = await client.post<{ items: ContactPreviewItem[] }>('api/contact-import-preview', contacts)
  expect(preview.body.items).toMatchObject([{ name: 'Dia' }])
  const [contact] = preview.body.items
  // The cast narrows the item to the variants with an operation id, but checks nothing at run
  // time. The id and the card from the preview have to be passed on to the request that creates
  // the contact.
  const { card, operationId } = contact as Extract<ContactPreviewItem, { operationId: string }>
  const action = { bookId: 'a', mode: 'create', operationId, card }
  expect(await client.post('api/contact-import-entry', { accountId, action })).toMatchObject({ status: 200 })

  const lines = ['BEGIN:VCALENDAR', 'BEGIN:VEVENT', 'UID:walk', 'SUMMARY:Walk', 'DTSTART:20320512T100000Z']
  const text = [...lines, 'END:VEVENT', 'END:VCALENDAR', ''].join('\r\n')
  const file = { accountId, format: 'ics', text }
  // This request only turns the file into records; no event is saved in the calendar here.
  const { body } = await client.post<{ records: CalendarImportRecord[] }>('api/calendar-import-file', file)
  expect(body.records).toMatchObject([{ entry: { title: 'Walk' } }])
})

test('lists an account that shares only files under files only', async () => {
  const { body } = await client.get<PublicSession>('api/session', { refresh: '1' })
  // Sorted, so that the order in which the session lists accounts doesn't matter.
  const names = (accounts: { name: string }[]) => accounts.map(({ name }) => name).sort()
  const shared = [ann.login, ben.login]
  const { accounts, contactAccounts, calendarAccounts, fileAccounts } = body
  // Ann shares mail, contacts and a calendar but no files, and Anna shares only a file. Each
  // therefore appears beside Ben only in the lists where she has something to offer.
  expect([accounts, contactAccounts, calendarAccounts, fileAccounts].map(names)).toEqual([
    shared,
    shared,
    shared,
    [anna.login, ben.login],
  ])
})
