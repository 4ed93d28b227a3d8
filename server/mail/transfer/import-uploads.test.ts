/*
 * Uploads a message for a shared account to a local mail server and checks which account the
 * upload address names. The recording fetcher passes requests on, so the real upload path runs.
 */
import { Readable } from 'node:stream'
import { afterAll, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { uploadMessage } from './import-uploads.ts'
import { TransferMail } from './transfer-mail.ts'

const mail = await startMailServer({ accounts: [anna, ben] })
afterAll(() => mail.close())

test.each([
  ['the own account at Stalwart', true, anna],
  ['the shared account at other servers, such as Cyrus', false, ben],
])('uploads messages for a shared account to %s', async (_, isStalwart, { login }) => {
  const [own, shared] = [mail.account(anna.login), mail.account(ben.login)]
  // Must happen before the session is read below, since `TransferMail` throws for an account that
  // the session doesn't list.
  shared.mailboxAt('Team/Plans').shareWith.set(own.id, allRights(MAILBOX_RIGHTS))
  const urls: string[] = []
  const fetcher: Fetcher = (url, init) => {
    urls.push(url)
    return fetch(url, init)
  }
  const connection = await connectionFor(mail, anna)
  const session = { ...connection.session, legacyCalendarAlerts: isStalwart }
  const account = new TransferMail(withChanges(connection, { session, fetcher }), shared.id)
  const source = Buffer.from('Subject: Hello\r\n\r\nHello\r\n')
  // `uploadMessage` refuses other file extensions and empty files before it sends anything, which
  // would leave `urls` empty.
  const file = { name: 'hello.eml', size: source.length, content: Readable.from([source]) }
  // The test server imitates Stalwart, so uploads in a shared account can't be read.
  await uploadMessage(account, file, Date.now, new AbortController().signal).catch(() => {})
  // The first address belongs to the upload, because parsing needs the blob id that the upload
  // returns.
  expect(urls[0]).toContain(`/${mail.account(login).id}/`)
})
