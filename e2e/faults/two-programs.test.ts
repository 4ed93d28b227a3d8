/*
 * Archives four messages at a time through Tavro while a second IMAP client moves one of them
 * elsewhere, just before a different command in each round. The proxy between Tavro and Dovecot
 * supplies the moment of this interruption; the second client is connected directly, so its own
 * commands aren't counted. After each round, the messages are looked up in three folders by their
 * subject, and unexpected places are collected, to be reported together at the end.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { Mailbox, MessagePage } from '../../shared/mail/mail.ts'
import { startDovecot, testsDovecot } from '../dovecot.ts'
import { ImapClient } from '../imap.ts'
import { Client, startTavro, testProvider } from '../tavro.ts'
import { UnreliableProxy } from './unreliable-proxy.ts'

const login = 'anna@tavro.test'
const MAX_COMMANDS = 40

test.runIf(testsDovecot).each([
  ['all extensions', undefined],
  ['MOVE', 'MOVE'],
  ['UIDPLUS', 'UIDPLUS'],
  ['CONDSTORE', 'CONDSTORE'],
  ['no extension', ''],
])(
  'at a server with %s, archives all messages except one that another program removes at any command, and loses none',
  { timeout: 60_000 },
  async (_, extensions) => {
    // Without MOVE, another program can change the messages between the copy and the deletion of the originals.
    const moves = extensions === undefined || extensions === 'MOVE'
    const provider = await startDovecot({ isPlain: extensions !== undefined, extensions })
    onTestFinished(() => provider.close())
    await provider.addAccount({ login, password: 'any', displayName: 'Anna', mailboxes: [{ path: 'Projects' }] })
    const other = await ImapClient.connect(provider.imapPort, login, 'any')
    // The dash after the number keeps `Letter-1-` from being found in the source of `Letter-12-`.
    const message = (_: unknown, number: number) => ({ source: Buffer.from(`Subject: Letter-${number}-\r\n\r\n`) })
    await other.append('INBOX', Array.from({ length: 4 * MAX_COMMANDS }, message))
    const proxy = await UnreliableProxy.to(provider.imapPort)
    const tavro = await startTavro([testProvider(proxy.port)])
    onTestFinished(async () => {
      await tavro.close()
      proxy.close()
    })
    const client = new Client(tavro.url, { keepAlive: true })
    const { primaryAccountId: accountId } = await client.signIn(login, 'any')
    const { items: folders } = (await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })).body
    const [inbox, archive] = ['inbox', 'archive'].map(
      (folderRole) => folders.find(({ role }) => role === folderRole)!.id,
    )

    const wrong: object[] = []
    const codes = new Set<string | undefined>()
    for (let at = 0; at < MAX_COMMANDS; at++) {
      const page = (await client.get<MessagePage>('api/messages', { accountId, mailboxId: inbox! })).body
      const move = { kind: 'move', sourceId: inbox, targetId: archive, expectedMailboxIds: [inbox] }
      const chosen = page.items.slice(0, 4)
      const names = chosen.map(({ subject }) => String(subject))
      const actions = chosen.map(({ id }) => ({ ...move, id }))

      // Counts the commands of this round only. With `at` = 2, the other program acts once, before
      // the third command.
      let commands = 0
      proxy.beforeCommand = async () => {
        // It fails if the message is already in the archive.
        if (commands++ === at) await other.move('INBOX', names[1]!, 'Projects').catch(() => {})
      }
      const { body } = await client.post<{ items: { code?: string }[] }>('api/mail-memberships', { accountId, actions })
      for (const { code } of body.items) codes.add(code)
      proxy.beforeCommand = async () => {}
      const places: string[][] = [[], [], [], []]
      for (const folder of ['INBOX', 'Archive', 'Projects'])
        for (const { source } of await other.fetch(folder))
          places[names.findIndex((name) => source.includes(name))]?.push(folder)
      // The message at index 1 is the one moved by the other program. With MOVE, it has to be in
      // exactly one folder. Otherwise a second copy is tolerated, but not a loss.
      const [first, movedCopies = [], ...rest] = places
      const isSound = moves ? movedCopies.length === 1 : movedCopies.length > 0
      // A message in two folders, or in none, adds a name or an empty entry to the joined text, so
      // the comparison covers both cases.
      if ([first, ...rest].join() !== 'Archive,Archive,Archive' || !isSound) wrong.push({ at, places })
      // If a round takes 12 commands, rounds 0 to 11 are disturbed. Round 12 runs undisturbed and
      // ends the loop.
      if (commands <= at) break
    }
    await other.close()
    expect(wrong).toEqual([])
    // No user is told that they lack permissions.
    expect([...codes].toSorted()).toEqual(['MESSAGE_CHANGED', undefined])
  },
)
