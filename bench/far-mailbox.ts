/*
 * Plays through a day of reading, searching, sorting and writing mail with a distant IMAP
 * provider, and reports the slowest step for each server that is installed. For each one,
 * farMailbox seeds an account, connects Tavro to it through delaying proxies, and lets simulateDay
 * repeat the steps. Later steps use what earlier ones return, such as folder ids, rows and saved
 * drafts, so their order matters. Tavro's clock is moved forward between steps instead of waiting,
 * while the steps themselves are timed with the real clock.
 */
import { randomUUID } from 'node:crypto'
import { realServers } from '../e2e/backend.ts'
import { startDovecot, testsDovecot } from '../e2e/dovecot.ts'
import { LatencyProxy } from '../e2e/latency-proxy.ts'
import { startSmtpListener } from '../e2e/smtp.ts'
import { Client, startTavro, testProvider } from '../e2e/tavro.ts'
import type { SeedAccount, SeedMessage } from '../mailserver/seed.ts'
import type { DraftUpload, SavedDraft } from '../shared/mail/drafts.ts'
import type { Mailbox, MessagePage, MessageRecord, WritingOptions } from '../shared/mail/mail.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

/** The time of a round trip to the provider. */
const LATENCY_MS = 40
/** How long the user may have to wait for any step. */
const MAX_STEP_MS = 1000
const FOLDERS = 60
const MESSAGES_PER_FOLDER = 15
const RUNS = 3
/** The pause between two steps, long enough for cached data to expire. */
const PAUSE_MS = 4000

/**
 * Starts with header lines, because it is appended directly to the headers of a seeded message.
 * The 3000 bytes of the file become 4000 base64 characters, wrapped into 52 lines of 76 and one of
 * 48.
 */
const MULTIPART_MESSAGE = [
  'Content-Type: multipart/mixed; boundary=b',
  '',
  '--b',
  '',
  'The plan.',
  '--b',
  'Content-Type: application/pdf; name="plan.pdf"',
  'Content-Disposition: attachment',
  'Content-Transfer-Encoding: base64',
  '',
  Buffer.alloc(3000).toString('base64').replace(/.{76}/g, '$&\r\n'),
  '--b--',
  '',
].join('\r\n')

/**
 * Creates an account with many folders, most of which contain starred, unread and tagged messages, and one with a file.
 */
function createAccount(login: string): SeedAccount {
  // Makes 54 project folders. With INBOX and Archive, 56 folders get 15 messages each, 840 in all.
  // The searches in simulateDay that expect 50 results depend on these numbers.
  const paths = Array.from({ length: FOLDERS - 6 }, (_, index) => `Projects ${index}`)
  const places = ['INBOX', 'Archive', ...paths]
  const messages = places.flatMap((path, folder) =>
    Array.from({ length: MESSAGES_PER_FOLDER }, (_, index): SeedMessage => {
      // In each folder, messages 0, 5 and 10 are unread, 3 is starred, 4 is tagged and 6 has a
      // file. Over 56 folders, that makes 168 unread messages and 56 of each other kind.
      const keywords = [index % 5 ? '$seen' : '', index === 3 ? '$flagged' : '', index === 4 ? 'boat' : '']
      // The plain text begins with an empty line, which ends the headers. The multipart message
      // brings more headers and its own empty line.
      const rest = index === 6 ? MULTIPART_MESSAGE : `\r\nThe boat of ${index % 4 ? 'Ben' : 'Cleo'}.\r\n`
      // Messages of a folder are a day apart, so number 14 is the newest. The folder number serves
      // as the hour, and Date.UTC carries hours above 23 into the next days: message 14 of folder
      // 55 arrives on 17 January at 07:00.
      return {
        mailboxes: [path],
        keywords: keywords.filter(Boolean),
        receivedAt: new Date(Date.UTC(2026, 0, 1 + index, folder)),
        source: Buffer.from(
          `From: Ben <ben@shop.example>\r\nTo: ${login}\r\nMessage-ID: <${folder}.${index}@shop.example>\r\nSubject: Letter ${folder}-${index}\r\n${rest}`,
        ),
      }
    }),
  )
  return { login, password: 'any', displayName: 'Ada', mailboxes: paths.map((path) => ({ path })), messages }
}

interface StepTimes {
  step: string
  /** How long the step took each time, in milliseconds. */
  times: number[]
}

/** Does what people do with their mail every day, `runs` times. */
async function simulateDay(
  { client, accountId, pause }: { client: Client; accountId: string; pause: () => void },
  runs: number,
): Promise<StepTimes[]> {
  const steps = new Map<string, number[]>()
  // Moves the clock before the timer starts, and collects the times of all runs under the step's
  // name. If the work throws, no time is kept and the whole simulation ends.
  const step = async <T>(name: string, work: () => Promise<T>): Promise<T> => {
    pause()
    const start = performance.now()
    const result = await work()
    steps.getOrInsertComputed(name, () => []).push(performance.now() - start)
    return result
  }
  const expectSuccess = <T>({ status, body }: { status: number; body: T }): T => {
    if (status !== 200) throw new Error(JSON.stringify(body))
    return body
  }
  const get = async <T>(path: string, query: Record<string, string> = {}) =>
    expectSuccess(await client.get<T>(`api/${path}`, { accountId, ...query }))
  const post = async <T>(path: string, body: object) =>
    expectSuccess(await client.post<T>(`api/${path}`, { accountId, ...body }))
  // A response with status 200 can still carry an error code for the single action, so the item is
  // checked as well.
  const change = async (path: string, action: { id: string }) => {
    const { items } = await post<{ items: { code?: string }[] }>(path, { actions: [action] })
    if (items[0]?.code) throw new Error(items[0].code)
  }

  for (let run = 0; run < runs; run++) {
    const { items: folders } = await step('list of folders', () => get<{ items: Mailbox[] }>('mailboxes'))
    const findFolder = (role: string) => folders.find((folder) => folder.role === role)!.id
    const [inbox, trash] = [findFolder('inbox'), findFolder('trash')]
    const page = (query: Record<string, string>) => get<MessagePage>('messages', { collapse: 'true', ...query })
    const inboxQuery = { mailboxId: inbox, excludeMailboxId: trash }
    const { items: rows } = await step('folder', () => page(inboxQuery))
    // Another project in each run, so that the folder wasn't opened in an earlier one.
    const project = folders.find(({ name }) => name === `Projects ${run}`)!.id
    await step('another folder', () => page({ ...inboxQuery, mailboxId: project }))
    const message = await step('message', () => get<MessageRecord>('message', { id: rows[0]!.id }))

    await step('unread messages of a folder', () => page({ ...inboxQuery, filter: 'unread' }))
    await step('starred messages of a folder', () => page({ ...inboxQuery, filter: 'starred' }))
    await step('messages with files of a folder', () => page({ ...inboxQuery, filter: 'attachments' }))
    // Throws when too few messages are found, since a search that misses them could look fast.
    const search = async (name: string, minCount: number, query: Record<string, string>) => {
      const { items } = await step(name, () => page({ mailboxId: inbox, ...query }))
      if (items.length < minCount) throw new Error(`${name}: ${items.length} messages`)
    }
    const searchQuery = (criteria: object) => ({ search: JSON.stringify(criteria) })
    await search('search in a folder', 1, searchQuery({ subject: 'Letter', mailboxId: project }))
    // Different words each time, so that no result is cached.
    await search('search in all folders', 50, { query: ['boat', 'Letter', 'shop'][run % 3]! })
    // Run 2 searches for "Letter 2-3", which is message 3 of the third folder, Projects 0. That
    // message is starred, and the steps below move only messages that aren't.
    await search('search for a rare phrase', 1, { query: `"Letter ${run}-3"` })
    await search('search for a sender', 50, searchQuery({ from: ['Ben', 'shop', 'example'][run % 3] }))
    await search('search for starred messages', 50, searchQuery({ starred: true }))
    await search('search for unread messages', 50, searchQuery({ unread: true }))
    await search('search for messages with files', 50, searchQuery({ attachments: true }))
    await search('search for a tag', 50, searchQuery({ keyword: 'boat' }))

    // Starring expects a message without a star, so starred rows are left out. Each run moves
    // three messages out of the Inbox, so three runs use up 9 of its 14 without a star. More runs
    // need more messages per folder.
    const [first, second, third] = rows.filter(({ keywords }) => !keywords?.$flagged) as [
      (typeof rows)[0],
      (typeof rows)[0],
      (typeof rows)[0],
    ]
    const { id } = first!
    await step('star', () =>
      change('mail-flags', { id, keyword: '$flagged', value: true, expectedValue: false } as { id: string }),
    )
    await step('tag', () =>
      change('mail-tags', { id, keyword: 'garden', value: true, expectedValue: false } as { id: string }),
    )
    // The expected folders tell the server what the client believes before the move: the message
    // is in the Inbox alone.
    const move = (id: string, targetId: string) => {
      const action = { id, kind: 'move', sourceId: inbox, targetId, expectedMailboxIds: [inbox] }
      return change('mail-memberships', action)
    }
    await step('archive', () => move(id, findFolder('archive')))
    await step('move', () => move(second!.id, project))
    await step('delete', () => move(third!.id, trash))

    const options = await step('open the composer', () => get<WritingOptions>('writing-options'))
    const write = { identityId: options.identities[0]!.id, mailboxId: options.draftMailboxes[0]!.id }
    // Every save is an operation with an id of its own, while draftId stays the same through all
    // versions of a draft.
    const save = (draft: object) =>
      post<SavedDraft>('draft-save', { draft: { ...write, ...draft, operationId: randomUUID() } })
    const text = { draftId: randomUUID(), subject: 'The boat', body: 'Hello', to: 'ben@shop.example' }
    const saved = await step('save a draft', () => save(text))
    // Names the version it replaces by the id that the save before returned. The later saves and
    // the sending continue this chain.
    const again = await step('save it again', () => save({ ...text, body: 'Hello Ben', id: saved.id }))
    const query = new URLSearchParams({ accountId, name: 'boat.bin', type: 'application/octet-stream' })
    // The bytes differ in each run, 1 in the first and 2 in the second, so no run uploads the same
    // file as another.
    const init = { method: 'POST', body: new Uint8Array(100_000).fill(run + 1) }
    const upload = await step('attach a file', async () =>
      expectSuccess(await client.request<DraftUpload>(`api/draft-upload?${query}`, init)),
    )
    const withFile = await step('save it with the file', () =>
      save({ ...text, body: 'Hello Ben', id: again.id, attachments: [upload] }),
    )
    // Passes on the attachments as the saved draft lists them, no longer the record of the upload.
    const last = await step('save it with the file again', () =>
      save({ ...text, body: 'Hello Ben!', id: withFile.id, attachments: withFile.attachments }),
    )
    const send = async (name: string, { id, draftId }: SavedDraft) => {
      const { status, warning } = await step(name, () =>
        post<{ status: string; warning?: string }>('send', { draft: { id, draftId } }),
      )
      // A warning counts as a failure too, even if the message was accepted.
      if (status !== 'accepted' || warning) throw new Error(`${status} ${warning}`)
    }
    await send('send it', last)
    const replyText = { draftId: randomUUID(), subject: 'Re: Letter', body: '> The boat', to: 'ben@shop.example' }
    const reply = await step('save a reply', () => save({ ...replyText, inReplyTo: message.messageId ?? [] }))
    await send('send the reply', reply)
    // Saves a new draft first, because the others have been sent by now. The time of this step
    // covers both the saving and the opening.
    await step('open a draft', async () => get('draft', { id: (await save({ ...text, draftId: randomUUID() })).id }))
  }
  return Array.from(steps, ([step, times]) => ({ step, times }))
}

/** Measures the slowest step of a typical day with an IMAP provider on another continent. */
export async function farMailbox(): Promise<Measurement[]> {
  const plain = { name: 'a plain IMAP server', start: () => startDovecot({ isPlain: true }), isInstalled: testsDovecot }
  const slowest: Measurement[] = []
  for (const { name, start } of [...realServers, plain].filter(({ isInstalled }) => isInstalled)) {
    const server = await start()
    const account = createAccount('ada@tavro.test')
    await server.addAccount(account)
    const work = await connectToDistantProvider(server.imapPort, account)
    const steps = await simulateDay(work, RUNS)
    await work.close()
    await server.close()
    // Takes the median of each step before comparing, so one slow run doesn't decide: 300, 900 and
    // 400 ms count as 400, a ratio of 0.4.
    const [longest] = steps
      .map(({ step, times }) => ({ step, time: median(times) }))
      .sort((one, other) => other.time - one.time)
    slowest.push({
      name: `slowest step with ${FOLDERS} folders at ${name} (${longest!.step}), relative to 1 s, with a latency of ${LATENCY_MS} ms`,
      ratio: longest!.time / MAX_STEP_MS,
      // Without extensions, sending takes so many round trips that it exceeds a second on a busy machine.
      limit: name === plain.name ? 1.1 : 1,
    })
  }
  return slowest
}

/** Signs in to an IMAP provider through a proxy that adds latency. */
async function connectToDistantProvider(
  imapPort: number,
  { login, password }: Pick<SeedAccount, 'login' | 'password'>,
) {
  const smtp = await startSmtpListener()
  const proxies = {
    imap: await LatencyProxy.to(imapPort, LATENCY_MS),
    smtp: await LatencyProxy.to(smtp.port, LATENCY_MS),
  }
  // Tavro reads the time through this function, so each pause ages its cached data by 4 seconds
  // without any waiting.
  let clockOffset = 0
  const now = () => Date.now() + clockOffset
  const tavro = await startTavro([testProvider(proxies.imap.port, proxies.smtp.port)], { now })
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryAccountId } = await client.signIn(login, password)
  return {
    client,
    accountId: primaryAccountId!,
    pause() {
      clockOffset += PAUSE_MS
    },
    async close() {
      // Tavro stops first, while the listener and the proxies that it is connected to still run.
      await tavro.close()
      await smtp.close()
      for (const proxy of Object.values(proxies)) proxy.close()
    },
  }
}
