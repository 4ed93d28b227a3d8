/*
 * Checks that a message which was sent, but couldn't be moved to the Sent folder, stays known and
 * is filed later. The first test drives a whole bridge through JMAP requests, with a mailbox whose
 * move fails from the submission until the test restores it. The other tests use the stores
 * directly, for the limit per mailbox and for a directory that has disappeared.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import { basicAuthorization } from '../../jmap/protocol.ts'
import { createBridge } from '../bridge.ts'
import { BridgeError } from '../bridge-error.ts'
import { emailId, mailboxId } from '../ids.ts'
import { TestMailbox } from '../imap/test-mailbox.ts'
import { bridgedServer } from '../providers/bridged-server.ts'
import { storedUnfiledMessages, unfiledMessagesInMemory } from './unfiled-messages.ts'

const ADA = 'ada@tavro.test'
const MESSAGE = 'Subject: Hello\r\nMessage-ID: <one@tavro.test>\r\n\r\nHello\r\n'
const endpoint = { host: 'mail.test', port: 993 }
const server = bridgedServer(
  { id: 'mail', password: true, sending: true, imap: endpoint, smtp: { ...endpoint, port: 465 } },
  false,
)

test.each([
  ['comes back', false, 'Sent'],
  ['comes back after a restart of this server', true, 'Sent'],
  ['comes back with another name for the Sent folder', true, 'Gesendet'],
  ['comes back with its own copy, which it does not find by Message-ID', true, 'Sent', MESSAGE],
])(
  'a message that was sent just before the provider failed counts as sent, and is filed once it %s',
  async (_, isNew, name, copy = '') => {
    const mailbox = new TestMailbox({ INBOX: {}, Drafts: { specialUse: '\\Drafts' }, Sent: { specialUse: '\\Sent' } })
    const { move } = mailbox
    const [directory, key] = [mkdtempSync(join(tmpdir(), 'tavro-unfiled-')), randomBytes(32)]
    // Moving fails only from here on: the message leaves, but the onSuccessUpdateEmail that
    // follows can't file it.
    const submit = async () => {
      mailbox.move = () => Promise.reject(new BridgeError('busy'))
      return { outcome: 'sent' as const, rejected: new Map(), reply: '250 Kept' }
    }
    // Each bridge gets the same mailbox, directory and key, so after a restart the new one learns
    // of the message from the stored record.
    const start = () => {
      const options = { now: () => 0, fetcher: fetch, unfiled: storedUnfiledMessages(directory, key) }
      return createBridge({ servers: [server as ServerEntry] }, { ...options, connect: () => ({ mailbox, submit }) })
    }
    let bridge = start()
    const ask = async (path: string, init: RequestInit = {}) => {
      const headers = { authorization: basicAuthorization(ADA, 'x') }
      return (await bridge.fetcher(new URL(path, server.sessionUrl).href, { headers, ...init })).json()
    }
    const [accountId] = Object.keys(((await ask('/session')) as { accounts: object }).accounts)
    // Wait until the first attempt to file remaining messages is over.
    await sleep(10)
    const call = async (method: string, args: JsonObject) => {
      const body = JSON.stringify({ using: [MAIL, SUBMISSION], methodCalls: [[method, { accountId, ...args }, 'a']] })
      return ((await ask('/api', { method: 'POST', body })) as { methodResponses: [[string, JsonObject]] })
        .methodResponses[0][1]
    }

    const uid = mailbox.deliver('Drafts', MESSAGE, ['\\Draft'])
    const id = emailId({ path: 'Drafts', uidValidity: 1001, uid })
    const envelope = { mailFrom: { email: ADA }, rcptTo: [{ email: 'ben@pond.example' }] }
    // Puts the message into Sent alone and removes the draft keyword. This patch has to outlast
    // the failure, and in most cases also the restart.
    const filing = { mailboxIds: { [mailboxId('Sent')]: true }, 'keywords/$draft': null }
    const { created } = await call('EmailSubmission/set', {
      create: { one: { emailId: id, identityId: 'primary', envelope } },
      onSuccessUpdateEmail: { '#one': filing },
    })
    expect(created).toMatchObject({ one: { undoStatus: 'final' } })

    // The patch still names the folder by an id made from its old path, yet the message is
    // expected under the new name.
    if (name !== 'Sent') await mailbox.renameFolder('Sent', name)
    if (isNew) {
      bridge.close()
      bridge = start()
    }
    expect((await call('EmailSubmission/query', { filter: { emailIds: [id] } })).ids).toHaveLength(1)
    const messageCounts = () => ['Drafts', name].map((path) => mailbox.folders.get(path)!.messages.length)
    expect(messageCounts()).toEqual([1, 0])
    // No await separates this from restoring move, so no attempt to file can run in between. Once
    // moving works again, the search already finds nothing and any copy is in place.
    mailbox.search = async () => []
    if (copy) mailbox.deliver(name, copy)
    mailbox.move = move
    // With the provider's own copy, a count of one means that the draft has gone without becoming
    // a second message in Sent.
    await vi.waitFor(() => expect(messageCounts()).toEqual([0, 1]))
    // A newly created store has nothing in memory, so this reads the disk. An empty list means
    // that the message won't be filed again.
    await vi.waitFor(() => expect(storedUnfiledMessages(directory, key)(['mail', ADA]).list()).toEqual([]))
  },
)

// Of the ids 0 to 299, the oldest are dropped and 100 to 299 remain. The other mailbox gets its
// message first, and would lose it if both shared one limit.
test('limits the unfiled messages for each mailbox', () => {
  const messagesOf = unfiledMessagesInMemory()
  const unfiledMessage = (emailId: string) => ({ emailId, messageId: null, sentAt: 0, patch: {} })
  messagesOf(['mail', 'ben@tavro.test']).add(unfiledMessage('other'))
  for (let number = 0; number < 300; number++) messagesOf(['mail', ADA]).add(unfiledMessage(String(number)))
  const messages = messagesOf(['mail', ADA]).list()
  expect([messages.length, messages.at(-1)?.emailId]).toEqual([200, '299'])
  expect(messagesOf(['mail', 'ben@tavro.test']).list()).toHaveLength(1)
})

test('files a message even if it cannot be stored on disk', () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-unfiled-'))
  const messages = storedUnfiledMessages(directory, randomBytes(32))(['mail', ADA])
  const message = { emailId: 'a', messageId: null, sentAt: 0, patch: {} }
  // The store was created while the directory existed, and loses it before the first write.
  rmSync(directory, { recursive: true })
  messages.add(message)
  expect(messages.list()).toEqual([message])
  // If removing the record fails as well, an empty list is kept in memory, which takes precedence
  // over the disk.
  messages.delete(message)
  expect(messages.list()).toEqual([])
})
