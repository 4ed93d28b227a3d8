/*
 * Fills an Inbox at a local Dovecot with 100,000 messages, and compares Tavro with direct IMAP
 * commands for the first page and for archiving. It also measures how long that page blocks the
 * event loop. The direct commands go through the IMAP class from the server's own code. Archiving
 * comes last, because the check of the page insists on all 100,000 messages being in the Inbox.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { startDovecot, testsDovecot } from '../e2e/dovecot.ts'
import { ImapClient } from '../e2e/imap.ts'
import { Client, startTavro } from '../e2e/tavro.ts'
import { bulkMessages } from '../mailserver/bulk-messages.ts'
import type { SeedMessage } from '../mailserver/seed.ts'
import { mailboxId } from '../server/bridge/ids.ts'
import { ImapMailbox } from '../server/bridge/imap/imap-mailbox.ts'
import type { MessagePage } from '../shared/mail/mail.ts'
import { user } from './mail-server.ts'
import { median, ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const MESSAGES = 100_000
/**
 * Has to divide the number of messages evenly, as fillInbox appends full batches: 100,000 / 5000
 * makes 20.
 */
const BATCH_SIZE = 5000
const MAX_TASK_MS = 50

/** Measures the first page of a large Inbox at an IMAP provider, and archiving. Needs Dovecot. */
export async function imapPage(): Promise<Measurement[]> {
  // Without Dovecot, there are no results rather than a failure.
  if (!testsDovecot) return []
  const provider = await startDovecot()
  await provider.addAccount(user)
  await fillInbox(provider.imapPort)
  const imap = { host: '127.0.0.1', port: provider.imapPort, security: 'none' } as const
  const tavro = await startTavro([
    { id: 'mail', kind: 'imap', password: true, mailActions: true, allowLoopbackHttp: true, imap },
  ])
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryAccountId } = await client.signIn(user.login, user.password)
  const direct = ImapMailbox.at(imap, { user: user.login, pass: user.password })

  let lists = 0
  const page = async () => {
    // A different query each time, so that the list isn't cached.
    const query = { mailboxId: mailboxId('INBOX'), excludeMailboxId: mailboxId(`No folder ${lists++}`) }
    const { body } = await client.get<MessagePage>('api/messages', { accountId: primaryAccountId!, ...query })
    if (body.items.length !== 50 || body.total !== MESSAGES) throw new Error(`A page of ${body.items.length} messages`)
  }
  // The baseline sorts the whole Inbox, then fetches the rows of the first 50 messages with up to
  // 2048 bytes of part 1.
  const sortAndFetch = async () => {
    const uids = await direct.sort('INBOX', { and: [] })
    const rows = { flags: true, internalDate: true, bodyStructure: true, headers: ['From', 'To', 'Subject'] }
    await direct.fetch('INBOX', uids.slice(0, 50), { ...rows, parts: [{ key: '1', maxLength: 2048 }] })
  }
  // One untimed run of each, so that the work of a first request doesn't distort the ratio.
  await page()
  await sortAndFetch()
  const time = await ratio(9, page, sortAndFetch)
  const tasks: number[] = []
  for (let run = 0; run < 5; run++) {
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    await page()
    delay.disable()
    // The delay is in nanoseconds: 30,000,000 becomes 30 ms. It covers this whole process, so the
    // client's own work counts too.
    tasks.push(delay.max / 1e6)
  }

  const archiving = await archive(client, primaryAccountId!, direct)

  direct.close()
  await tavro.close()
  await provider.close()
  return [
    {
      name: 'first page of 100,000 messages at an IMAP server: time relative to SORT and FETCH',
      ratio: time,
      limit: 2,
    },
    {
      name: 'archiving 50 messages there: time relative to MOVE and LIST with 100 folders',
      ratio: archiving,
      limit: 2,
    },
    {
      name: `longest task of Tavro for that page, relative to ${MAX_TASK_MS} ms`,
      ratio: median(tasks) / MAX_TASK_MS,
      limit: 1,
    },
  ]
}

async function archive(client: Client, accountId: string, direct: ImapMailbox): Promise<number> {
  for (let folder = 0; folder < 100; folder++) await direct.createFolder(`Folder ${folder}`)
  const [inbox, target] = [mailboxId('INBOX'), mailboxId('Archive')]
  const { items } = (await client.get<MessagePage>('api/messages', { accountId, mailboxId: inbox })).body
  const ids = items.map(({ id }) => id)
  const move = async (sourceId: string, targetId: string) => {
    const actions = ids.map((id) => ({ id, kind: 'move', sourceId, targetId, expectedMailboxIds: [sourceId] }))
    const { body } = await client.post<{ items: object[] }>('api/mail-memberships', { accountId, actions })
    if (body.items.some((item) => 'code' in item)) throw new Error(JSON.stringify(body.items[0]))
  }
  let isArchived = false
  // Moves the same 50 messages there and back. The direction changes after a successful move, so
  // that the expected folder is right the next time.
  const moveThere = async () => {
    await (isArchived ? move(target, inbox) : move(inbox, target))
    isArchived = !isArchived
  }
  // Takes the messages at positions 100 to 149, which don't overlap with the 50 of the first page
  // that Tavro moves.
  let uids = (await direct.sort('INBOX', { and: [] })).slice(100, 150)
  let [from, to] = ['INBOX', 'Archive']
  const moveDirectly = async () => {
    const moved = await direct.move(from, uids, to)
    await direct.list()
    // A moved message gets a new UID in its new folder, so the move back needs the UIDs returned
    // here. The IDs sent to Tavro stay the same.
    uids = [...moved.uids!.values()]
    ;[from, to] = [to, from]
  }
  return ratio(9, moveThere, moveDirectly, { pause: 50 })
}

async function fillInbox(port: number): Promise<void> {
  const owner = await ImapClient.connect(port, user.login, user.password)
  const messages = bulkMessages({ count: MESSAGES, until: new Date() })
  for (let count = 0; count < MESSAGES; count += BATCH_SIZE)
    await owner.append(
      'INBOX',
      Array.from({ length: BATCH_SIZE }, () => messages.next().value as SeedMessage),
    )
  await owner.close()
}
