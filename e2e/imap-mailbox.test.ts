/*
 * Runs ImapMailbox against real mail servers and checks the outcome through a second client or the
 * server's own list of messages. The first group runs for each entry of imapServers. Its tests
 * share one account, one mailbox and one client, and they depend on their order, because the
 * messages and UIDs that one test leaves in the Inbox are the starting point of the next. The
 * tests after the group need Dovecot and start a server of their own. Most of them connect through
 * an UnreliableProxy, which breaks or delays the connection at a chosen command.
 */
import { X509Certificate } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ImapMailbox } from '../server/bridge/imap/imap-mailbox.ts'
import { flagsFromKeyword } from '../server/bridge/keywords.ts'
import type { MailEndpoint } from '../server/config-types.ts'
import { imapServers } from './backend.ts'
import { testsCourier } from './courier.ts'
import { startDovecot, testsDovecot, WRONG_PASSWORD } from './dovecot.ts'
import { UnreliableProxy } from './faults/unreliable-proxy.ts'
import { ImapClient } from './imap.ts'

const login = 'bridge@tavro.test'
const account = { login, displayName: 'Bridge', password: 'any', mailboxes: [{ path: 'Projects' }] }
const message = (subject: string) => ({
  source: Buffer.from(`From: ada@tavro.test\r\nSubject: ${subject}\r\n\r\nThe text of ${subject}\r\n`),
})

if (!testsCourier)
  console.warn('SKIPPED: the tests with Courier, which is not installed. Run tools/install-courier.sh to install it.')

describe.each(imapServers)('a mailbox at $name', ({ name, start, isInstalled }) => {
  // Returning early also skips the hooks below, so nothing tries to start a server that isn't
  // installed.
  if (!isInstalled) return test.skip('is not installed')
  let server: Awaited<ReturnType<typeof start>>
  let mailbox: ImapMailbox
  let other: ImapClient
  /** The prefix of all folders except the Inbox. */
  let prefix = ''

  beforeAll(async () => {
    server = await start()
    await server.addAccount(account)
    const endpoint: MailEndpoint = { host: '127.0.0.1', port: server.imapPort, security: 'none' }
    mailbox = ImapMailbox.at(endpoint, { user: login, pass: 'any' })
    other = await ImapClient.connect(server.imapPort, login, 'any')
    ;({ prefix } = await mailbox.list())
  }, 60_000)
  afterAll(async () => {
    // If beforeAll fails half way, some of these variables are still unset. The optional calls
    // skip those and still close the rest.
    mailbox?.close()
    await other?.close()
    await server?.close()
  })

  // ImapMailbox expects full paths: with the prefix 'INBOX.', 'Projects' becomes 'INBOX.Projects'.
  // The other client gets names without the prefix, because it adds one itself.
  const at = (name: string) => prefix + name
  // Lists the folders anew on each call, so it shows the current counts. The result is undefined
  // if the folder doesn't exist.
  const status = async (path: string) => (await mailbox.list()).folders.find((folder) => folder.path === path)?.status
  const subjects = async (path: string) =>
    (await server.messagesIn(login, path)).map(({ source }) => /Subject: (.*)\r/.exec(String(source))?.[1])

  test('immediately shows what another program delivers, flags and deletes in the open folder', async () => {
    await mailbox.select('INBOX')
    await other.append('INBOX', [message('one'), message('two')])
    expect(await status('INBOX')).toMatchObject({ messages: 2, unseen: 2, uidNext: 3 })
    await other.append('INBOX', [message('three')])
    // The Inbox was empty at the start, so 'one', 'two' and 'three' have the UIDs 1, 2 and 3. The
    // following tests rely on these numbers too.
    expect(await mailbox.search('INBOX', { field: 'subject', value: 'three' })).toEqual([3])
    const sorted = await mailbox.sort('INBOX', { and: [] })
    // Courier doesn't keep the order of messages from the same second.
    expect(name === 'Courier' ? sorted.toSorted().reverse() : sorted).toEqual([3, 2, 1])
    await other.append('INBOX', [message('four')])
    // No message has the UID 99. It is left out of the result instead of making the whole call
    // fail.
    expect(await mailbox.fetch('INBOX', [2, 4, 99], { size: true })).toHaveLength(2)
    await other.remove('INBOX', 'two')
    // A server doesn't give the UID of a deleted message to another one, so the removal of 'two'
    // leaves a gap.
    expect(await mailbox.search('INBOX', { and: [] })).toEqual([1, 3, 4])
    expect(await status('INBOX')).toMatchObject({ messages: 3 })
  })

  test('counts the messages of folders with unusual names', async () => {
    const names = ['a"b', 'a\\b', '日本語', 'NIL', 'A & B']
    for (const folder of names) {
      // Cyrus accepts neither quotes nor backslashes.
      const path = await mailbox.createFolder(at(folder)).catch(() => undefined)
      if (path === undefined) continue
      await mailbox.append(path, { ...message(folder), flags: [], receivedAt: new Date() })
      expect(await status(path), folder).toMatchObject({ messages: 1, unseen: 1 })
      // Deleting a folder takes Courier two seconds.
      if (name !== 'Courier') await mailbox.deleteFolder(path)
    }
  })

  test('reads in many folders at the same time, and continues in the one that was open', async () => {
    await other.addFlag('INBOX', 'one', '\\Flagged')
    await mailbox.select('INBOX')
    // The Inbox comes first and last, with a missing folder in between, so a failed search must
    // not disturb those that follow it.
    const paths = ['INBOX', at('Projects'), at('No such folder'), at('Drafts'), 'INBOX']
    // The searches start without waiting for each other. Each failure is turned into its kind, as
    // Promise.all would otherwise reject and hide the other results.
    const searches = paths.map((path) =>
      mailbox.search(path, { flag: '\\Flagged', set: true }).catch(({ kind }) => kind),
    )
    // This starts while the searches are still pending. UID 1 is only 'one' in the Inbox, so
    // reading it in whichever folder a search has opened would give a wrong or empty result.
    const read = mailbox.fetch('INBOX', [1], { headers: ['Subject'] })
    expect(await Promise.all(searches)).toEqual([[1], [], 'missing', [], [1]])
    expect(String((await read)[0]!.headers)).toContain('one')
    expect(await mailbox.store('INBOX', [1], { remove: ['\\Flagged'] })).toEqual([])
    expect(await mailbox.search('INBOX', { flag: '\\Flagged', set: true })).toEqual([])
  })

  test('lets only one of two clients change a message at the same time', async ({ skip }) => {
    if (!mailbox.capabilities.has('CONDSTORE')) skip('impossible without CONDSTORE')
    const [before] = await mailbox.fetch('INBOX', [1], { flags: true })
    // Both clients name the same modseq. The change that arrives first raises it, so the condition
    // no longer holds for the other one.
    const change = { add: ['tavro-send-pending'], unchangedSince: before!.modseq }
    const second = ImapMailbox.at(
      { host: '127.0.0.1', port: server.imapPort, security: 'none' },
      { user: login, pass: 'any' },
    )
    const skipped = await Promise.all([mailbox.store('INBOX', [1], change), second.store('INBOX', [1], change)])
    second.close()
    // The result of store holds the UIDs it had to skip: none for the winner and [1] for the
    // loser. Sorting is needed because either client can win.
    expect(skipped.toSorted()).toEqual([[], [1]])
  })

  test('does not delete messages that another program has flagged as deleted', async () => {
    // In IMAP, a plain EXPUNGE removes all messages with this flag, and so does closing a folder
    // with CLOSE. The steps below delete, move and change folders, and 'one' has to survive each
    // of them.
    await other.addFlag('INBOX', 'one', '\\Deleted')
    await mailbox.expunge('INBOX', [3])
    const { uids } = await mailbox.move('INBOX', [4], at('Projects'))
    // The map leads from the old UID of a moved message to its UID in the target folder. The last
    // line of this test compares its values with what the renamed folder contains.
    expect([...uids!.keys()]).toEqual([4])
    await mailbox.renameFolder(at('Projects'), at('Grün & Co'))
    await mailbox.select('INBOX')
    await mailbox.createFolder(at('Empty'))
    await mailbox.deleteFolder(at('Empty'))
    const [remaining] = await server.messagesIn(login, 'INBOX')
    expect(await subjects('INBOX')).toEqual(['one'])
    expect(remaining?.flags).toContain('\\Deleted')
    expect(await mailbox.search(at('Grün & Co'), { and: [] })).toEqual([...uids!.values()])
  })

  test('finds messages by tags with long names', async () => {
    const flags = flagsFromKeyword('tavro-paid-and-checked-196bd903-5e5a-4f3a-b486-25af280ee470')
    const [uid] = (await mailbox.search('INBOX', { and: [] })) as [number]
    // Only the first of the flags is stored, while the search accepts any of them. The message
    // must be found although the others are absent.
    await mailbox.store('INBOX', [uid], { add: flags.slice(0, 1) })
    const search = { or: flags.map((flag) => ({ flag, set: true })) }
    expect(await mailbox.search('INBOX', search)).toEqual([uid])
    if (mailbox.capabilities.has('SORT')) expect(await mailbox.sort('INBOX', search)).toEqual([uid])
  })

  test('renames a folder while its subfolder is open', async () => {
    // Servers separate folder names differently, for example with a slash or a dot, so the
    // separator is taken from the server's list.
    const { delimiter } = (await mailbox.list()).folders[0]!
    for (const path of ['Invoices', `Invoices${delimiter}2026`]) await mailbox.createFolder(at(path))
    // Renaming the parent also changes the path of this open folder. Afterwards it must be found
    // under its new path.
    await mailbox.select(at(`Invoices${delimiter}2026`))
    await mailbox.renameFolder(at('Invoices'), at('Receipts'))
    expect(await status(at(`Receipts${delimiter}2026`))).toMatchObject({ messages: 0 })
  })

  test('moves the remaining messages and loses none while another program moves some of them', async () => {
    for (const folder of ['Kept', 'Elsewhere']) await mailbox.createFolder(at(folder))
    await other.append('INBOX', ['first', 'second', 'third'].map(message))
    const uids = await mailbox.search('INBOX', { field: 'text', value: 'The text of' })
    // The text also occurs in 'one', which is still in the Inbox. The search therefore returns [1,
    // 5, 6, 7], and the last three are the new messages.
    const [first, second, third] = uids.slice(-3) as [number, number, number]
    await other.move('INBOX', 'second', 'Elsewhere')
    // The server has not yet reported this message on our connection.
    await other.append('INBOX', [message('fourth')])
    // UIDs increase by one here, so third + 1 is the UID of 'fourth': 8 after 7. It must be moved
    // although the mailbox learned of it from no search.
    const { gone } = await mailbox.move('INBOX', [first, second, third, third + 1], at('Kept'))
    // Only 'second' is reported as gone, because the other client has already moved it away. The
    // rest must still arrive in the target folder.
    expect(gone).toEqual([second])
    expect((await subjects('Kept')).toSorted()).toEqual(['first', 'fourth', 'third'])
    expect(await subjects('Elsewhere')).toEqual(['second'])
    expect(await subjects('INBOX')).toEqual(['one'])
  })

  test('does not flag another message when another program has replaced the folder', async () => {
    await other.create('Again')
    await other.append('Again', [message('old')])
    await mailbox.select(at('Again'))
    await mailbox.list()
    await other.delete('Again')
    await other.create('Again')
    // The new message gets the UID 1, just like the old one. Only the folder's UIDVALIDITY can
    // tell that the number now means something else.
    await other.append('Again', [message('new')])
    // This may fail or succeed. What counts is that the calls below refuse to use the old UID.
    await mailbox.select(at('Again')).catch(() => {})
    await expect(mailbox.store(at('Again'), [1], { add: ['\\Flagged'] })).rejects.toThrow()
    await expect(mailbox.move(at('Again'), [1], 'INBOX')).rejects.toThrow()
    // Nor is the new message taken for the old one on another connection.
    await expect(mailbox.inBackground().fetch(at('Again'), [1], { size: true })).rejects.toThrow()
    expect((await server.messagesIn(login, 'Again')).map(({ flags }) => flags.includes('\\Flagged'))).toEqual([false])
    // Listing the folders again makes the mailbox accept the replacement. The same change that was
    // rejected above now succeeds and skips no message.
    await mailbox.list()
    expect(await mailbox.store(at('Again'), [1], { add: ['\\Flagged'] })).toEqual([])
  })

  test('reports why an operation fails', async () => {
    await expect(mailbox.select(at('Nowhere'))).rejects.toMatchObject({ kind: 'missing' })
    await expect(mailbox.move('INBOX', [1], at('Nowhere'))).rejects.toMatchObject({ kind: 'missing' })
    const nobody = ImapMailbox.at({ host: '127.0.0.1', port: 1, security: 'none' }, { user: login, pass: 'any' })
    await expect(nobody.verify()).rejects.toMatchObject({ kind: 'unavailable' })
    // Closes the mailbox that the whole group shares, so no test that uses it can follow this one.
    mailbox.close()
    await expect(mailbox.verify()).rejects.toMatchObject({ kind: 'unavailable' })
  })
})

test.runIf(testsDovecot)('accepts only the imported certificate, whatever its host name', async () => {
  const server = await startDovecot()
  const tls = { certificate: server.certificate, fingerprint: new X509Certificate(server.certificate).fingerprint256 }
  // The given settings override the defaults, so each call below changes just what it is about.
  // The mailbox is closed whether or not verify succeeds, and the error still reaches the caller.
  const verify = (endpoint: Partial<MailEndpoint>, pass = 'any') => {
    const mailbox = ImapMailbox.at(
      { host: '127.0.0.1', port: server.imapsPort, security: 'tls', ...endpoint },
      { user: login, pass },
    )
    return mailbox.verify().finally(() => mailbox.close())
  }
  try {
    await verify({ tls })
    // STARTTLS begins on the unencrypted port and switches to TLS there, so it needs the other
    // port number.
    await verify({ tls, port: server.imapPort, security: 'starttls' })
    await expect(verify({ tls }, WRONG_PASSWORD)).rejects.toMatchObject({ kind: 'auth' })
    // From here on, one condition is broken at a time: a fingerprint that doesn't match, no
    // imported certificate, and an address that isn't public. The password is right in each case,
    // so the kind must not be 'auth'.
    await expect(verify({ tls: { ...tls, fingerprint: 'AA:BB' } })).rejects.toMatchObject({ kind: 'unavailable' })
    await expect(verify({})).rejects.toMatchObject({ kind: 'unavailable' })
    await expect(verify({ tls, guard: { classes: ['public'] } })).rejects.toMatchObject({ kind: 'unavailable' })
  } finally {
    await server.close()
  }
})

// Each row has the simulated idle time and the longest real time the replacement may take, both in
// milliseconds. After a minute without use, a lost connection has to be replaced within 9 seconds;
// one that was just in use gets 19.
test.runIf(testsDovecot).each([
  ['while it was idle', 60_000, 9000],
  ['while it was in use', 0, 19_000],
])('replaces a connection that a firewall has dropped %s', { timeout: 40_000 }, async (_, idleTime, maxDuration) => {
  const server = await startDovecot()
  onTestFinished(() => server.close())
  const proxy = await UnreliableProxy.to(server.imapPort)
  onTestFinished(() => proxy.close())
  const endpoint: MailEndpoint = { host: '127.0.0.1', port: proxy.port, security: 'none' }
  const mailbox = ImapMailbox.at(endpoint, { user: login, pass: 'any' })
  await mailbox.select('INBOX')
  // The connection is not closed but goes silent, so only a missing answer can reveal that it is
  // lost.
  proxy.breakAt({ at: 0, how: 'silent' })
  const start = performance.now()
  // Only Date is replaced, which makes the connection look idle without waiting. Timers and
  // performance.now() stay real, so timeouts still fire and the measured duration is true.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + idleTime })
  onTestFinished(() => void vi.useRealTimers())
  expect(await mailbox.select('INBOX')).toMatchObject({ exists: 0 })
  expect(performance.now() - start).toBeLessThan(maxDuration)
  mailbox.close()
})

test.runIf(testsDovecot)(
  'keeps a connection that is only slow, even after it was idle',
  { timeout: 60_000 },
  async () => {
    const server = await startDovecot()
    onTestFinished(() => server.close())
    const proxy = await UnreliableProxy.to(server.imapPort)
    onTestFinished(() => proxy.close())
    const endpoint: MailEndpoint = { host: '127.0.0.1', port: proxy.port, security: 'none' }
    const mailbox = ImapMailbox.at(endpoint, { user: login, pass: 'any' })
    await mailbox.select('Drafts')
    // Set after the first select, so that only later commands are slow. Each one waits eight
    // seconds but does get its answer.
    proxy.beforeCommand = () => sleep(8000)
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
    onTestFinished(() => void vi.useRealTimers())
    await mailbox.append('Drafts', { ...message('slow'), flags: [], receivedAt: new Date() })
    // If the mailbox had given up on the slow connection and repeated the command on a new one,
    // there could be two copies.
    expect(await server.messagesIn(login, 'Drafts')).toHaveLength(1)
    mailbox.close()
  },
)

test.runIf(testsDovecot)(
  'restores flags that had to be removed at an old server, wherever the connection breaks',
  async () => {
    const server = await startDovecot({ isPlain: true })
    await server.addAccount(account)
    const proxy = await UnreliableProxy.to(server.imapPort)
    const endpoint: MailEndpoint = { host: '127.0.0.1', port: proxy.port, security: 'none' }
    const mailbox = ImapMailbox.at(endpoint, { user: login, pass: 'any' })
    const other = await ImapClient.connect(server.imapPort, login, 'any')
    await other.append('INBOX', [{ ...message('marked'), flags: ['\\Deleted'] }])
    // Deletes a new message while the connection breaks at the given command, then checks that
    // 'marked' still has its flag. Without a fault it shows how many commands the operation takes,
    // which gives the positions for the later runs.
    const expunge = async (fault?: { at: number; how: 'before' | 'after' }) => {
      await other.append('INBOX', [message('unwanted')])
      const uids = await mailbox.search('INBOX', { field: 'subject', value: 'unwanted' })
      proxy.breakAt(fault)
      await mailbox.expunge('INBOX', uids).catch(() => {})
      // Counted before the folder is selected again, so that the commands of the recovery aren't
      // included.
      const commands = proxy.commands.length
      proxy.breakAt()
      // A lost connection may show only with the next command.
      await mailbox.select('INBOX').catch(() => mailbox.select('INBOX'))
      // 'marked' was stored first, so it comes before any 'unwanted' message that a fault has left
      // behind. The next run finds such leftovers by their subject and deletes them as well.
      const [remaining] = await server.messagesIn(login, 'INBOX')
      expect([String(remaining?.source), remaining?.flags.includes('\\Deleted')]).toEqual([
        String(message('marked').source),
        true,
      ])
      return commands
    }
    const commands = await expunge()
    // Breaks the connection before and after each command of the undisturbed run. If that took 5
    // commands, 10 more runs follow.
    for (let at = 0; at < commands; at++) for (const how of ['before', 'after'] as const) await expunge({ at, how })
    mailbox.close()
    await other.close()
    proxy.close()
    await server.close()
  },
  60_000,
)

test.runIf(testsDovecot)(
  'keeps one copy of each message at a server without MOVE, wherever the connection breaks',
  async () => {
    const server = await startDovecot({ isPlain: true })
    onTestFinished(() => server.close())
    const proxy = await UnreliableProxy.to(server.imapPort)
    onTestFinished(() => proxy.close())
    const mailbox = ImapMailbox.at(
      { host: '127.0.0.1', port: proxy.port, security: 'none' },
      { user: login, pass: 'any' },
    )
    onTestFinished(() => mailbox.close())
    const other = await ImapClient.connect(server.imapPort, login, 'any')
    // Moves two new messages with an optional fault and then, without one, whatever is still in
    // the Inbox. The second attempt must neither lose a message nor copy one again that has
    // already arrived.
    const move = async (fault?: { at: number; how: 'before' | 'after' }) => {
      await other.append('INBOX', ['one', 'two'].map(message))
      const uids = await mailbox.search('INBOX', { and: [] })
      proxy.breakAt(fault)
      await mailbox.move('INBOX', uids, 'Archive').catch(() => {})
      const commands = proxy.commands.length
      proxy.breakAt()
      const remaining = await mailbox.search('INBOX', { and: [] })
      if (remaining.length > 0) await mailbox.move('INBOX', remaining, 'Archive')
      return commands
    }
    const commands = await move()
    for (let at = 0; at < commands; at++) for (const how of ['before', 'after'] as const) await move({ at, how })
    expect(await server.messagesIn(login, 'INBOX')).toEqual([])
    // There is one run without a fault and two for each command, and each brings two messages.
    // With 6 commands that makes 2 * 13 = 26, and a lost or doubled message changes the total.
    expect(await server.messagesIn(login, 'Archive')).toHaveLength(2 * (2 * commands + 1))
    await other.close()
  },
  60_000,
)
