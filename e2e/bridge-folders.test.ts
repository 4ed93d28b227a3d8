/*
 * Manages folders over HTTP against Dovecot servers that the tests start themselves. The first
 * test uses the account and the page server from beforeAll and works through one chain: create a
 * folder, move another into it, rename it, then try changes that must be refused, so its steps
 * depend on their order. The second test starts its own server with only an inbox and puts a proxy
 * in between to count commands. Without Dovecot, both are skipped.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Mailbox } from '../shared/mail/mail.ts'
import { type Dovecot, startDovecot, testsDovecot, WRONG_PASSWORD } from './dovecot.ts'
import { UnreliableProxy } from './faults/unreliable-proxy.ts'
import { ImapClient } from './imap.ts'
import { Client, startTavro, type Tavro, testProvider } from './tavro.ts'

const login = 'ada@tavro.test'
let provider: Dovecot
let tavro: Tavro

beforeAll(async () => {
  // Leaves both variables unset, which is why afterAll closes them with optional chaining.
  if (!testsDovecot) return
  provider = await startDovecot()
  await provider.addAccount({ login, displayName: 'Ada', password: 'any', mailboxes: [{ path: 'Projects/Garden' }] })
  tavro = await startTavro([
    {
      id: 'mail',
      kind: 'imap',
      password: true,
      mailActions: true,
      allowLoopbackHttp: true,
      imap: { host: '127.0.0.1', port: provider.imapPort, security: 'none' },
    },
  ])
}, 60_000)
afterAll(async () => {
  await tavro?.close()
  await provider?.close()
})

test.runIf(testsDovecot)('signs in to an IMAP mailbox and manages its folders', async () => {
  const client = new Client(tavro.url)
  await expect(client.signIn(login, WRONG_PASSWORD)).rejects.toThrow('Check the username and the password')
  const { primaryAccountId: accountId } = await client.signIn(login, 'any')
  const folders = async () => (await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })).body.items
  const findFolder = async (name: string) => (await folders()).find((folder) => folder.name === name)
  // Folders with a role come first and the others follow by name in one flat list: Garden stands
  // before Projects although it lies inside it.
  expect((await folders()).map(({ name, role }) => role ?? name)).toEqual([
    'inbox',
    'drafts',
    'sent',
    'archive',
    'junk',
    'trash',
    'Garden',
    'Projects',
  ])

  const manage = (action: object) => client.post('api/mailbox-action', { accountId, action })
  // Sends the name and parent of the Mailbox passed in as the expected ones, so the moment at
  // which a test fetched the folder decides what it claims to know. An update repeats both as new
  // values, with the changes laid over them; a delete leaves these out.
  const change = (folder: Mailbox, kind: 'update' | 'delete', changes = {}) => {
    const { id, name, parentId } = folder
    const properties = kind === 'update' ? { name, parentId, ...changes } : {}
    return manage({ kind, id, expectedName: name, expectedParentId: parentId, ...properties })
  }
  expect(await manage({ kind: 'create', name: 'Grün & Co', parentId: null })).toMatchObject({ status: 200 })
  const created = await findFolder('Grün & Co')
  expect(await change((await findFolder('Projects'))!, 'update', { parentId: created!.id })).toMatchObject({
    status: 200,
  })
  // The folder was fetched before Projects moved into it, but its own name and parent are the
  // same, so the expected values still hold. The rename also changes the path of the folders
  // below, so they are looked up again.
  expect(await change(created!, 'update', { name: 'grün & co' })).toMatchObject({ status: 200 })
  const parent = await findFolder('grün & co')
  expect(await findFolder('Projects')).toMatchObject({ parentId: parent!.id })
  expect(await findFolder('Garden')).toMatchObject({ parentId: (await findFolder('Projects'))!.id })

  const invalidName = { status: 409, body: { message: expect.stringContaining('does not allow this name') } }
  // A slash separates the levels of a path here, as in Projects/Garden, so it can't be part of a
  // single name.
  expect(await manage({ kind: 'create', name: 'Kunden/2026', parentId: null })).toMatchObject(invalidName)
  expect(await change((await findFolder('Garden'))!, 'update', { name: 'A/B' })).toMatchObject(invalidName)

  // A message arrives after the page has shown the folder as empty.
  const garden = (await findFolder('Garden'))!
  const other = await ImapClient.connect(provider.imapPort, login, 'any')
  // IMAP writes names in modified UTF-7: ü becomes &APw- and a plain & becomes &-. This is Garden
  // at its new path, after the move and the rename.
  await other.append('gr&APw-n &- co/Projects/Garden', [{ source: Buffer.from('Subject: Seeds\r\n\r\n') }])
  await other.close()
  expect(await change(garden, 'delete')).toMatchObject({ status: 409, body: { code: 'MAILBOX_REJECTED' } })
  expect(await findFolder('Garden')).toMatchObject({ name: 'Garden' })
})

test.runIf(testsDovecot)(
  'creates missing folders in a new mailbox, and lists many folders with few round trips',
  async () => {
    const simple = await startDovecot({ isPlain: true, hasOnlyInbox: true })
    const proxy = await UnreliableProxy.to(simple.imapPort)
    const page = await startTavro([testProvider(proxy.port)])
    try {
      const client = new Client(page.url)
      const { primaryAccountId: accountId } = await client.signIn(login, 'any')
      const folders = async (from = client) =>
        (await from.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })).body.items
      const roles = async () => (await folders()).flatMap(({ role }) => role ?? [])
      expect(await roles()).toEqual(['inbox', 'drafts', 'sent', 'trash'])
      const archive = { kind: 'create', name: 'Archive', parentId: null, role: 'archive' }
      expect(await client.post('api/mailbox-action', { accountId, action: archive })).toMatchObject({ status: 200 })
      expect(await roles()).toContain('archive')
      // Connects to the server's own port and not to the proxy's, so creating 60 folders adds
      // nothing to the commands counted below.
      const other = await ImapClient.connect(simple.imapPort, login, 'any')
      for (let number = 0; number < 60; number++) await other.create(`Folder ${number}`)
      await other.close()
      // The number of packets that the client sends is the number of round trips.
      proxy.breakAt()
      const computer = new Client(page.url)
      await computer.signIn(login, 'other')
      // Inbox, drafts, sent, trash and archive make 5, and the 60 created folders make 65. One
      // command for each folder would far exceed the limit in the next line.
      expect(await folders(computer)).toHaveLength(65)
      expect(proxy.commands.length).toBeLessThan(12)
    } finally {
      await page.close()
      proxy.close()
      await simple.close()
    }
  },
  60_000,
)
