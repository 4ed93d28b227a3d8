import { expect, test } from 'vitest'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { createBridge } from '../../bridge/bridge.ts'
import { emailId } from '../../bridge/ids.ts'
import { TestMailbox } from '../../bridge/imap/test-mailbox.ts'
import { bridgedServer } from '../../bridge/providers/bridged-server.ts'
import type { ServerEntry } from '../../config-types.ts'
import { JmapConnection } from '../../jmap/connection.ts'
import { parseSession } from '../../jmap/discovery.ts'
import { basicAuthorization } from '../../jmap/protocol.ts'
import { Submissions } from './submissions.ts'

const draftId = '11111111-2222-4333-8444-555555555555'

test('finds a message that another device has sent, even if the provider cannot search for our headers', async () => {
  const endpoint = { host: 'mail.test', port: 993 }
  const entry = { id: 'mail', password: true, sending: true, imap: endpoint, smtp: { ...endpoint, port: 465 } }
  const server = bridgedServer(entry, false) as ServerEntry
  const mailbox = new TestMailbox({ INBOX: {}, Drafts: {}, Sent: {} })
  const submit = () => Promise.reject(new Error('Nothing is sent here.'))
  const { fetcher } = createBridge(
    { servers: [server] },
    { now: Date.now, fetcher: fetch, connect: () => ({ mailbox, submit }) },
  )
  const authorization = basicAuthorization('ada@tavro.test', 'x')
  const session = await (await fetcher(server.sessionUrl, { headers: { authorization } })).json()
  const connection = new JmapConnection(server, parseSession(server, session), async () => authorization, fetcher)
  const [accountId] = Object.keys((session as { accounts: object }).accounts)
  const { uidValidity } = mailbox.folders.get('Drafts')!
  const id = emailId({ path: 'Drafts', uidValidity, uid: 1 })
  const status = () => new Submissions(connection, accountId).status(id, draftId, Date.now())
  mailbox.search = async () => []
  await expect(status()).rejects.toMatchObject({ code: 'DRAFT_CHANGED' })
  mailbox.deliver('Sent', `Subject: Hello\r\nX-Tavro-Draft-Id: ${draftId}\r\n\r\nHello\r\n`, ['\\Seen'])
  expect(await status()).toEqual({ status: 'accepted' })

  // The draft could not be moved to the Sent folder, but the provider has saved a copy there.
  const [copy] = mailbox.folders.get('Sent')!.messages
  mailbox.deliver('Drafts', copy!.source, ['\\Draft', SEND_PENDING], new Date(Date.now() - 4 * 3_600_000))
  expect(await status()).toMatchObject({ status: 'accepted', warning: expect.stringContaining('Do not send it again') })
})
