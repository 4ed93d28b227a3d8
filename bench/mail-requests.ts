import { randomUUID } from 'node:crypto'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import type { DraftSaveInput, SavedDraft } from '../shared/mail/drafts.ts'
import type { Mailbox, MessagePage, MessageSummary, WritingOptions } from '../shared/mail/mail.ts'
import type { KeywordAction, MembershipAction, MessageActionOutcome } from '../shared/mail/organizing.ts'
import { startLargeMailServer, user } from './mail-server.ts'
import type { Measurement } from './run.ts'

const MESSAGE_COUNT = 50
const LARGE_MOVE_COUNT = 600

/** Counts the requests to the mail server for common actions, since each of them takes a round trip. */
export async function mailRequests(): Promise<Measurement[]> {
  const mail = await startLargeMailServer({ messages: 2000 })
  let requests = 0
  const countingFetch: Fetcher = (url, init) => {
    requests++
    return fetch(url, init)
  }
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: countingFetch })
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryAccountId: accountId } = await client.signIn(user.login, user.password)
  const get = async <T>(route: string, query: Record<string, string> = {}) =>
    (await client.get<T>(`api/${route}`, { accountId, ...query })).body
  const post = async <T>(route: string, body: object) => {
    const reply = await client.post<T>(`api/${route}`, { accountId, ...body })
    if (reply.status !== 200) throw new Error(`${route} answered ${JSON.stringify(reply.body)}`)
    return reply.body
  }
  const measure = async (work: () => Promise<unknown>) => {
    requests = 0
    const began = performance.now()
    await work()
    return { requests, time: performance.now() - began }
  }

  const { items: folders } = await get<{ items: Mailbox[] }>('mailboxes')
  const folder = (role: string) => folders.find((each) => each.role === role)!.id
  const [inbox, trash] = [folder('inbox'), folder('trash')]
  const list = (position: number) =>
    get<MessagePage>('messages', { mailboxId: inbox, collapse: 'true', position: String(position) })
  const page = await measure(() => list(0))
  const again = await measure(() => list(0))

  const messages: MessageSummary[] = []
  for (let position = 0; messages.length < LARGE_MOVE_COUNT + 2 * MESSAGE_COUNT; position += 50)
    messages.push(...(await list(position)).items)
  const star = ({ id }: MessageSummary): KeywordAction => ({
    id,
    keyword: '$flagged',
    value: true,
    expectedValue: false,
  })
  const unstarred = messages.find(({ keywords }) => !keywords.$flagged)!
  const flagging = await measure(() => post('mail-flag', { action: star(unstarred) }))

  const move = ({ id }: MessageSummary, from: string, to: string): MembershipAction => {
    return { id, kind: 'move', sourceId: from, targetId: to, expectedMailboxIds: [from] }
  }
  const moveAll = async (moved: MessageSummary[], from: string, to: string) => {
    const actions = moved.map((each) => move(each, from, to))
    const { items } = await post<{ items: MessageActionOutcome[] }>('mail-memberships', { actions })
    if (items.some((item) => 'code' in item)) throw new Error('A message was not moved')
  }
  const [together, apart] = [messages.slice(0, MESSAGE_COUNT), messages.slice(MESSAGE_COUNT, 2 * MESSAGE_COUNT)]
  const archived = await measure(() => moveAll(together, inbox, trash))
  const undone = await measure(() => moveAll(together, trash, inbox))
  const oneByOne = await measure(async () => {
    for (const each of apart) await post('mail-membership', { action: move(each, inbox, trash) })
  })
  await moveAll(messages.slice(2 * MESSAGE_COUNT, 2 * MESSAGE_COUNT + LARGE_MOVE_COUNT), inbox, trash)

  const { identities, draftMailboxes } = await get<WritingOptions>('writing-options')
  const text: DraftSaveInput = {
    draftId: randomUUID(),
    operationId: randomUUID(),
    identityId: identities[0]!.id,
    mailboxId: draftMailboxes[0]!.id,
    subject: 'Pond',
    body: 'Frogs',
    to: user.login,
  }
  let { id } = await post<SavedDraft>('draft-save', { draft: text })
  const saving = await measure(async () => {
    const draft = { ...text, id, operationId: randomUUID(), body: 'More frogs' }
    id = (await post<SavedDraft>('draft-save', { draft })).id
  })
  const sending = await measure(() => post('send', { draft: { id, draftId: text.draftId } }))

  await tavro.close()
  await mail.close()
  return [
    // One of them reads the messages' attachments, which are cached.
    { name: 'requests for the first page of the Inbox', ratio: page.requests, limit: 2 },
    { name: 'requests for the same page again', ratio: again.requests, limit: 1 },
    { name: 'requests to flag a message', ratio: flagging.requests, limit: 2 },
    { name: 'requests to save a draft again', ratio: saving.requests, limit: 4 },
    { name: 'requests to send it', ratio: sending.requests, limit: 5 },
    { name: `requests to move ${MESSAGE_COUNT} messages`, ratio: archived.requests, limit: 4 },
    { name: 'requests to move them back', ratio: undone.requests, limit: 4 },
    {
      name: `time to move ${MESSAGE_COUNT} messages, relative to moving them one by one`,
      ratio: archived.time / oneByOne.time,
      limit: 0.1,
    },
  ]
}
