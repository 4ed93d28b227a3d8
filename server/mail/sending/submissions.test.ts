/*
 * Checks that a draft counts as sent once a copy with its draft ID header is in the Sent folder,
 * whether the draft itself is gone or still in Drafts.
 */
import { expect, test } from 'vitest'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { emailId } from '../../bridge/ids.ts'
import { TestMailbox } from '../../bridge/imap/test-mailbox.ts'
import { connectionTo } from '../../bridge/testing.ts'
import { Submissions } from './submissions.ts'

const draftId = '11111111-2222-4333-8444-555555555555'

test('finds a message that another device has sent, even if the provider cannot search for our headers', async () => {
  const mailbox = new TestMailbox({ INBOX: {}, Drafts: {}, Sent: {} })
  const connection = await connectionTo(mailbox)
  const accountId = connection.session.primaryAccountId
  const { uidValidity } = mailbox.folders.get('Drafts')!
  const id = emailId({ path: 'Drafts', uidValidity, uid: 1 })
  const status = () => new Submissions(connection, accountId).status(id, draftId, Date.now())
  // The header filter then matches nothing, so the copy has to be found among the newest messages
  // in Sent.
  mailbox.search = async () => []
  // Neither folder has a message yet, so the error for the missing draft is passed on.
  await expect(status()).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
  mailbox.deliver('Sent', `Subject: Hello\r\nX-Tavro-Draft-Id: ${draftId}\r\n\r\nHello\r\n`, ['\\Seen'])
  expect(await status()).toEqual({ status: 'accepted' })

  // The draft could not be moved to the Sent folder, but the provider has saved a copy there.
  const [copy] = mailbox.folders.get('Sent')!.messages
  // Takes UID 1, which `id` already names. Sent is searched only once the reservation is over,
  // hence the age of four hours.
  mailbox.deliver('Drafts', copy!.source, ['\\Draft', SEND_PENDING], new Date(Date.now() - 4 * 3_600_000))
  expect(await status()).toMatchObject({ status: 'accepted', warning: expect.stringContaining('Do not send it again') })
})
