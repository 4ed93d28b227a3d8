/*
 * Runs one end-to-end scenario against each listed IMAP server that is installed. Setup starts a
 * mail server with a sample account, then Tavro connected to it, and signs a client in; the
 * account id from that sign-in goes into each later request. Changes are made through Tavro's HTTP
 * API, and the moved message is then read from the mail server itself. The steps build on each
 * other: the folder must exist before the move, and be emptied before its deletion.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import type { Mailbox, MessagePage } from '../shared/mail/mail.ts'
import type { MessageActionResult } from '../shared/mail/organizing.ts'
import { imapServers, serverEntry } from './backend.ts'
import { Client, startTavro, type Tavro } from './tavro.ts'

describe.each(imapServers)('organizing mail at $name', ({ start, isInstalled }) => {
  if (!isInstalled) return test.skip('is not installed')
  const { messages = [], ...account } = sampleAccounts(new Date())[0]!
  let server: Awaited<ReturnType<typeof start>>
  let tavro: Tavro
  let client: Client
  let accountId: string

  beforeAll(async () => {
    server = await start()
    await server.addAccount({ ...account, messages: [...messages].slice(0, 20) })
    tavro = await startTavro([serverEntry(server)])
    client = new Client(tavro.url)
    accountId = (await client.signIn(account.login, account.password)).primaryAccountId
  }, 60_000)
  afterAll(async () => {
    // If setup fails partway, these variables are still undefined, so the optional calls let
    // cleanup close whatever did start.
    await tavro?.close()
    await server?.close()
  })

  async function act<T = { id: string }>(path: string, action: object): Promise<T> {
    const reply = await client.post<T>(path, { accountId, action })
    // The reply body is passed as the assertion message, so a failed action shows the server's
    // answer and not just a status mismatch.
    expect(reply, JSON.stringify(reply.body)).toMatchObject({ status: 200 })
    return reply.body
  }

  test('makes changes that other programs see', async () => {
    const folders = async () => (await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })).body.items
    const inbox = (await folders()).find(({ role }) => role === 'inbox')!
    // At IMAP servers, the id of a folder depends on its name, and some servers have all folders in the Inbox.
    const findFolder = async (name: string) => (await folders()).find((folder) => folder.name === name)!
    await act('api/mailbox-action', { kind: 'create', name: 'Caf\u00e9 & Co', parentId: null })
    const rename = async (expectedName: string, name: string) => {
      // Looks the folder up afresh for each rename, since the id from before the previous rename
      // may no longer be valid.
      const { id, parentId } = await findFolder(expectedName)
      const action = { kind: 'update', id, name, parentId, expectedName, expectedParentId: parentId }
      return act('api/mailbox-action', action)
    }
    await rename('Caf\u00e9 & Co', 'visits')
    // Changes only the case of a letter, which a server that compares names without case could
    // take for a clash.
    await rename('visits', 'Visits')
    const { id: folder, parentId } = await findFolder('Visits')

    const page = (await client.get<MessagePage>('api/messages', { accountId, mailboxId: inbox.id })).body
    const { id, keywords } = page.items[0]!
    const move = { id, kind: 'move', sourceId: inbox.id, targetId: folder, expectedMailboxIds: [inbox.id] }
    expect(await act('api/mail-membership', move)).toMatchObject({ mailboxIds: { [folder]: true } })
    // Repeating the same move still names the Inbox as the expected place, yet must succeed as
    // unchanged rather than conflict.
    expect(await act('api/mail-membership', move)).toMatchObject({ unchanged: true })
    await act('api/mail-flag', { id, keyword: '$flagged', value: true, expectedValue: keywords.$flagged === true })
    const tag = { id, keyword: 'trip', value: true, expectedValue: false }
    expect((await act<MessageActionResult>('api/mail-tag', tag)).keywords).toMatchObject({ trip: true })

    const moved = await server.messagesIn(account.login, 'Visits')
    expect(moved).toHaveLength(1)
    expect(moved[0]?.flags).toEqual(expect.arrayContaining(['\\Flagged', 'trip']))

    const deletion = { kind: 'delete', id: folder, expectedName: 'Visits', expectedParentId: parentId }
    // Posts directly because act would fail on any status but 200.
    const rejected = await client.post('api/mailbox-action', { accountId, action: deletion })
    expect(rejected).toMatchObject({ status: 409, body: { code: 'MAILBOX_NOT_EMPTY' } })
    await act('api/mail-membership', { id, kind: 'restore', targetIds: [inbox.id], expectedMailboxIds: [folder] })
    await act('api/mailbox-action', deletion)
    expect((await folders()).map(({ name }) => name)).not.toContain('Visits')
  })
})
