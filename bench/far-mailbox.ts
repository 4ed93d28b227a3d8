import { randomUUID } from 'node:crypto'
import { realServers } from '../e2e/backend.ts'
import { startDovecot, testsDovecot } from '../e2e/dovecot.ts'
import { FarLine } from '../e2e/far-line.ts'
import { startSmtpListener } from '../e2e/smtp.ts'
import { Client, startTavro, testProvider } from '../e2e/tavro.ts'
import type { SeedAccount, SeedMessage } from '../mailserver/seed.ts'
import type { DraftUpload, SavedDraft } from '../shared/mail/drafts.ts'
import type { Mailbox, MessagePage, MessageRecord, WritingOptions } from '../shared/mail/mail.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

/** Milliseconds there and back, and the longest that anybody waits. */
const AWAY = 40
const LONGEST = 1000
const FOLDERS = 60
const MESSAGES = 15
const RUNS = 3
/** Milliseconds between two steps of somebody who reads what is there: what was told before has become old by then. */
const THOUGHT = 4000

const WITH_FILE = [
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

/** Somebody with many folders, of which most hold something that is starred, unread, tagged or has a file. */
export function manyFolders(login: string): SeedAccount {
  const paths = Array.from({ length: FOLDERS - 6 }, (_, index) => `Projects ${index}`)
  const places = ['INBOX', 'Archive', ...paths]
  const messages = places.flatMap((path, folder) =>
    Array.from({ length: MESSAGES }, (_, index): SeedMessage => {
      const keywords = [index % 5 ? '$seen' : '', index === 3 ? '$flagged' : '', index === 4 ? 'boat' : '']
      const rest = index === 6 ? WITH_FILE : `\r\nThe boat of ${index % 4 ? 'Ben' : 'Cleo'}.\r\n`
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

interface Took {
  step: string
  /** Milliseconds, each time that it was done. */
  times: number[]
}

/** Does what people do with their mail each day, several times over. */
export async function dailyWork(
  { client, accountId, think }: { client: Client; accountId: string; think: () => void },
  runs: number,
  told: (step: string, began: number) => void = () => {},
): Promise<Took[]> {
  const steps = new Map<string, number[]>()
  const step = async <T>(name: string, work: () => Promise<T>): Promise<T> => {
    think()
    const began = performance.now()
    const result = await work()
    steps.getOrInsertComputed(name, () => []).push(performance.now() - began)
    told(name, began)
    return result
  }
  const answered = <T>({ status, body }: { status: number; body: T }): T => {
    if (status !== 200) throw new Error(JSON.stringify(body))
    return body
  }
  const get = async <T>(path: string, query: Record<string, string> = {}) =>
    answered(await client.get<T>(`api/${path}`, { accountId, ...query }))
  const post = async <T>(path: string, body: object) =>
    answered(await client.post<T>(`api/${path}`, { accountId, ...body }))
  const change = async (path: string, action: { id: string }) => {
    const { items } = await post<{ items: { code?: string }[] }>(path, { actions: [action] })
    if (items[0]?.code) throw new Error(items[0].code)
  }

  for (let run = 0; run < runs; run++) {
    const { items: folders } = await step('list of folders', () => get<{ items: Mailbox[] }>('mailboxes'))
    const of = (role: string) => folders.find((folder) => folder.role === role)!.id
    const [inbox, trash] = [of('inbox'), of('trash')]
    const page = (query: Record<string, string>) => get<MessagePage>('messages', { collapse: 'true', ...query })
    const inFolder = { mailboxId: inbox, excludeMailboxId: trash }
    const { items: rows } = await step('folder', () => page(inFolder))
    const project = folders.find(({ name }) => name === `Projects ${run}`)!.id
    await step('another folder', () => page({ ...inFolder, mailboxId: project }))
    const message = await step('message', () => get<MessageRecord>('message', { id: rows[0]!.id }))

    await step('unread ones of a folder', () => page({ ...inFolder, filter: 'unread' }))
    await step('starred ones of a folder', () => page({ ...inFolder, filter: 'starred' }))
    await step('those with files of a folder', () => page({ ...inFolder, filter: 'attachments' }))
    const found = async (name: string, least: number, query: Record<string, string>) => {
      const { items } = await step(name, () => page({ mailboxId: inbox, ...query }))
      if (items.length < least) throw new Error(`${name}: ${items.length} messages`)
    }
    const search = (criteria: object) => ({ search: JSON.stringify(criteria) })
    await found('words in a folder', 1, search({ subject: 'Letter', mailboxId: project }))
    // Other words each time, so that no list is there already.
    await found('words everywhere', 50, { query: ['boat', 'Letter', 'shop'][run % 3]! })
    await found('rare words everywhere', 1, { query: `"Letter ${run}-3"` })
    await found('a sender everywhere', 50, search({ from: ['Ben', 'shop', 'example'][run % 3] }))
    await found('starred everywhere', 50, search({ starred: true }))
    await found('unread everywhere', 50, search({ unread: true }))
    await found('with files everywhere', 50, search({ attachments: true }))
    await found('a tag everywhere', 50, search({ keyword: 'boat' }))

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
    const move = (id: string, targetId: string) => {
      const action = { id, kind: 'move', sourceId: inbox, targetId, expectedMailboxIds: [inbox] }
      return change('mail-memberships', action)
    }
    await step('archive', () => move(id, of('archive')))
    await step('move', () => move(second!.id, project))
    await step('delete', () => move(third!.id, trash))

    const options = await step('open the composer', () => get<WritingOptions>('writing-options'))
    const write = { identityId: options.identities[0]!.id, mailboxId: options.draftMailboxes[0]!.id }
    const save = (draft: object) =>
      post<SavedDraft>('draft-save', { draft: { ...write, ...draft, operationId: randomUUID() } })
    const text = { draftId: randomUUID(), subject: 'The boat', body: 'Hello', to: 'ben@shop.example' }
    const saved = await step('save a draft', () => save(text))
    const again = await step('save it again', () => save({ ...text, body: 'Hello Ben', id: saved.id }))
    const query = new URLSearchParams({ accountId, name: 'boat.bin', type: 'application/octet-stream' })
    const init = { method: 'POST', body: new Uint8Array(100_000).fill(run + 1) }
    const upload = await step('attach a file', async () =>
      answered(await client.request<DraftUpload>(`api/draft-upload?${query}`, init)),
    )
    const withFile = await step('save it with the file', () =>
      save({ ...text, body: 'Hello Ben', id: again.id, attachments: [upload] }),
    )
    const last = await step('save it with the file again', () =>
      save({ ...text, body: 'Hello Ben!', id: withFile.id, attachments: withFile.attachments }),
    )
    const send = async (name: string, { id, draftId }: SavedDraft) => {
      const { status, warning } = await step(name, () =>
        post<{ status: string; warning?: string }>('send', { draft: { id, draftId } }),
      )
      if (status !== 'accepted' || warning) throw new Error(`${status} ${warning}`)
    }
    await send('send it', last)
    const answer = { draftId: randomUUID(), subject: 'Re: Letter', body: '> The boat', to: 'ben@shop.example' }
    const reply = await step('save a reply', () => save({ ...answer, inReplyTo: message.messageId ?? [] }))
    await send('send the reply', reply)
    await step('open a draft', async () => get('draft', { id: (await save({ ...text, draftId: randomUUID() })).id }))
  }
  return Array.from(steps, ([step, times]) => ({ step, times }))
}

/** Whether nobody waits long for a provider on another continent. */
export async function farMailbox(): Promise<Measurement[]> {
  const plain = { name: 'a plain IMAP server', start: () => startDovecot({ isPlain: true }), isThere: testsDovecot }
  const slowest: Measurement[] = []
  for (const { name, start } of [...realServers, plain].filter(({ isThere }) => isThere)) {
    const server = await start()
    const account = manyFolders('ada@tavro.test')
    await server.addAccount(account)
    const work = await farAway(server.imapPort, account)
    const took = await dailyWork(work, RUNS)
    await work.close()
    await server.close()
    const [longest] = took
      .map(({ step, times }) => ({ step, time: median(times) }))
      .sort((one, other) => other.time - one.time)
    slowest.push({
      name: `${longest!.step}, the slowest of a day's work with ${FOLDERS} folders at ${name}, ${AWAY} ms away, over a second`,
      ratio: longest!.time / LONGEST,
      // Without any extension, sending takes so many ways that a busy machine makes it longer.
      most: name === plain.name ? 1.1 : 1,
    })
  }
  return slowest
}

/** Signs in to a provider that is far away. */
export async function farAway(imapPort: number, { login, password }: Pick<SeedAccount, 'login' | 'password'>) {
  const smtp = await startSmtpListener()
  const lines = { imap: await FarLine.to(imapPort, AWAY), smtp: await FarLine.to(smtp.port, AWAY) }
  let ahead = 0
  const now = () => Date.now() + ahead
  const tavro = await startTavro([testProvider(lines.imap.port, lines.smtp.port)], { now })
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryAccountId } = await client.signIn(login, password)
  return {
    client,
    accountId: primaryAccountId!,
    lines,
    think() {
      ahead += THOUGHT
    },
    async close() {
      await tavro.close()
      await smtp.close()
      for (const line of Object.values(lines)) line.close()
    },
  }
}
