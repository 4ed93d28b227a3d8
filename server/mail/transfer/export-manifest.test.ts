/*
 * Tests scopeManifest with two kinds of mail servers. The first tests share one running server and
 * alter its responses on the way back, to show that an inconsistent index stops the export. The
 * last one uses an in-memory IMAP mailbox with Gmail's labels.
 */
import { afterAll, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { mailboxId } from '../../bridge/ids.ts'
import { TestMailbox } from '../../bridge/imap/test-mailbox.ts'
import { connectionTo } from '../../bridge/testing.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { scopeManifest } from './export-manifest.ts'
import { TransferMail } from './transfer-mail.ts'

const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const connection = await connectionFor(mail, anna)
/**
 * Delivered while the file loads, because the table of cases below already needs the id of a
 * message.
 */
const messages = Array.from({ length: 12 }, (_, index) =>
  mail.deliver(anna.login, `Subject: ${index}\r\n\r\nHello\r\n`),
)
afterAll(() => mail.close())

// A total of 1000 can't be reached with 12 messages. In the second case, the pattern matches the
// id of a returned message but not a plain list of ids, so that message stays expected and never
// arrives.
test.each([
  ['counts too many messages', /"total":\d+/g, '"total":1000', { status: 502 }],
  [
    'lists one that it never returns',
    `"id":"${messages[5]!.id}"`,
    '"id":"zzz"',
    { status: 409, code: 'EXPORT_CHANGED' },
  ],
])('stops preparing an export if the index of the mail server %s', async (_, pattern, replacement, error) => {
  const fetcher: Fetcher = async (url, init) => {
    const response = await fetch(url, init)
    return new Response((await response.text()).replaceAll(pattern, replacement), response)
  }
  const account = new TransferMail(withChanges(connection, { fetcher }), mail.account(anna.login).id)
  const manifest = scopeManifest(account, { kind: 'account' }, AbortSignal.timeout(5000))
  await expect(manifest).rejects.toMatchObject(error)
})

test('a backup of a Gmail account contains the labels of messages, and that of a folder starts with it', async () => {
  const mailbox = new TestMailbox({ INBOX: {}, All: { specialUse: '\\All' }, Sent: { specialUse: '\\Sent' }, Boat: {} })
  // Must be set before connecting.
  mailbox.capabilities.add('X-GM-EXT-1')
  mailbox.deliver('All', 'Subject: Oars\r\nX-Labels: \\Sent,Boat\r\n\r\nHello\r\n')
  const gmail = await connectionTo(mailbox)
  const account = new TransferMail(gmail, gmail.session.primaryAccountId)
  const foldersIn = async (scope: object) => {
    const { backup } = await scopeManifest(account, scope, AbortSignal.timeout(5000))
    const names = new Map(backup.mailboxes.map(({ id, name }) => [id, name]))
    return backup.messages.map(({ mailboxIds }) => mailboxIds.map((id) => names.get(id)))
  }
  expect(await foldersIn({ kind: 'account' })).toEqual([['Sent', 'Boat']])
  // The exported folder comes first, then the labels. The account export above has no such folder,
  // so "All" is absent there.
  expect(await foldersIn({ kind: 'folder', mailboxId: mailboxId('All') })).toEqual([['All', 'Sent', 'Boat']])
})
