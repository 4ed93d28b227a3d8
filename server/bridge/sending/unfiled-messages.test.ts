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
const LETTER = 'Subject: Hello\r\nMessage-ID: <one@tavro.test>\r\n\r\nHello\r\n'
const endpoint = { host: 'mail.test', port: 993 }
const server = bridgedServer(
  { id: 'mail', password: true, sending: true, imap: endpoint, smtp: { ...endpoint, port: 465 } },
  false,
)

test.each([
  ['comes back', false, 'Sent'],
  ['comes back after a restart of this server', true, 'Sent'],
  ['comes back with another name for the sent mail', true, 'Gesendet'],
  ['comes back with a copy of its own, which it does not find by its id', true, 'Sent', LETTER],
])(
  'a letter that left just before the provider went away counts as sent, and is filed once it %s',
  async (_, isNew, name, copy = '') => {
    const mailbox = new TestMailbox({ INBOX: {}, Drafts: { specialUse: '\\Drafts' }, Sent: { specialUse: '\\Sent' } })
    const { move } = mailbox
    const [directory, key] = [mkdtempSync(join(tmpdir(), 'tavro-unfiled-')), randomBytes(32)]
    const submit = async () => {
      mailbox.move = () => Promise.reject(new BridgeError('busy'))
      return { outcome: 'sent' as const, rejected: new Map(), reply: '250 Kept' }
    }
    const start = () => {
      const options = { now: () => 0, fetcher: fetch, unfiled: storedUnfiledMessages(directory, key) }
      return createBridge(
        { servers: [server as ServerEntry] },
        { ...options, createClients: () => ({ mailbox, submit }) },
      )
    }
    let bridge = start()
    const ask = async (path: string, init: RequestInit = {}) => {
      const headers = { authorization: basicAuthorization(ADA, 'x') }
      return (await bridge.fetcher(new URL(path, server.sessionUrl).href, { headers, ...init })).json()
    }
    const [accountId] = Object.keys(((await ask('/session')) as { accounts: object }).accounts)
    // Nothing is left from before.
    await sleep(10)
    const call = async (method: string, args: JsonObject) => {
      const body = JSON.stringify({ using: [MAIL, SUBMISSION], methodCalls: [[method, { accountId, ...args }, 'a']] })
      return ((await ask('/api', { method: 'POST', body })) as { methodResponses: [[string, JsonObject]] })
        .methodResponses[0][1]
    }

    const uid = mailbox.deliver('Drafts', LETTER, ['\\Draft'])
    const id = emailId({ path: 'Drafts', uidValidity: 1001, uid })
    const envelope = { mailFrom: { email: ADA }, rcptTo: [{ email: 'ben@pond.example' }] }
    const filing = { mailboxIds: { [mailboxId('Sent')]: true }, 'keywords/$draft': null }
    const { created } = await call('EmailSubmission/set', {
      create: { one: { emailId: id, identityId: 'primary', envelope } },
      onSuccessUpdateEmail: { '#one': filing },
    })
    expect(created).toMatchObject({ one: { undoStatus: 'final' } })

    if (name !== 'Sent') await mailbox.renameFolder('Sent', name)
    if (isNew) {
      bridge.close()
      bridge = start()
    }
    expect((await call('EmailSubmission/query', { filter: { emailIds: [id] } })).ids).toHaveLength(1)
    const held = () => ['Drafts', name].map((path) => mailbox.folders.get(path)!.messages.length)
    expect(held()).toEqual([1, 0])
    mailbox.search = async () => []
    if (copy) mailbox.deliver(name, copy)
    mailbox.move = move
    await vi.waitFor(() => expect(held()).toEqual([0, 1]))
    await vi.waitFor(() => expect(storedUnfiledMessages(directory, key)(['mail', ADA]).list()).toEqual([]))
  },
)

test('a provider that files nothing fills no more than the room of its own mailbox', () => {
  const lettersOf = unfiledMessagesInMemory()
  const letter = (emailId: string) => ({ emailId, messageId: null, sentAt: 0, patch: {} })
  lettersOf(['mail', 'ben@tavro.test']).add(letter('other'))
  for (let number = 0; number < 300; number++) lettersOf(['mail', ADA]).add(letter(String(number)))
  const kept = lettersOf(['mail', ADA]).list()
  expect([kept.length, kept.at(-1)?.emailId]).toEqual([200, '299'])
  expect(lettersOf(['mail', 'ben@tavro.test']).list()).toHaveLength(1)
})

test('a letter that cannot be noted on the disk is filed all the same', () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-unfiled-'))
  const letters = storedUnfiledMessages(directory, randomBytes(32))(['mail', ADA])
  const letter = { emailId: 'a', messageId: null, sentAt: 0, patch: {} }
  rmSync(directory, { recursive: true })
  letters.add(letter)
  expect(letters.list()).toEqual([letter])
  letters.delete(letter)
  expect(letters.list()).toEqual([])
})
