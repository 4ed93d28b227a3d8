import { randomUUID } from 'node:crypto'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import type { DraftSaveInput, SavedDraft } from '../shared/mail/drafts.ts'
import type { Mailbox, MessagePage, MessageSummary, WritingOptions } from '../shared/mail/mail.ts'
import type { KeywordAction, MembershipAction, MessageActionOutcome } from '../shared/mail/organising.ts'
import { startGreatMailServer, user } from './mail-server.ts'
import type { Measurement } from './run.ts'

const MANY = 50
const VERY_MANY = 600

/** How often the mail server is asked for what people do all day: each time costs a way there and back. */
export async function mailRequests(): Promise<Measurement[]> {
  const mail = await startGreatMailServer({ messages: 2000 })
  let requests = 0
  const counting: Fetcher = (url, init) => {
    requests++
    return fetch(url, init)
  }
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: counting })
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryAccountId: accountId } = await client.signIn(user.login, user.password)
  const get = async <T>(route: string, query: Record<string, string> = {}) =>
    (await client.get<T>(`api/${route}`, { accountId, ...query })).body
  const post = async <T>(route: string, body: object) => {
    const reply = await client.post<T>(`api/${route}`, { accountId, ...body })
    if (reply.status !== 200) throw new Error(`${route} answered ${JSON.stringify(reply.body)}`)
    return reply.body
  }
  const counted = async (work: () => Promise<unknown>) => {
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
  const page = await counted(() => list(0))
  const again = await counted(() => list(0))

  const letters: MessageSummary[] = []
  for (let position = 0; letters.length < VERY_MANY + 2 * MANY; position += 50)
    letters.push(...(await list(position)).items)
  const star = ({ id }: MessageSummary): KeywordAction => ({
    id,
    keyword: '$flagged',
    value: true,
    expectedValue: false,
  })
  const unstarred = letters.find(({ keywords }) => !keywords.$flagged)!
  const marking = await counted(() => post('mail-flag', { action: star(unstarred) }))

  const move = ({ id }: MessageSummary, from: string, to: string): MembershipAction => {
    return { id, kind: 'move', sourceId: from, targetId: to, expectedMailboxIds: [from] }
  }
  const moveAll = async (wanted: MessageSummary[], from: string, to: string) => {
    const actions = wanted.map((each) => move(each, from, to))
    const { items } = await post<{ items: MessageActionOutcome[] }>('mail-memberships', { actions })
    if (items.some((item) => 'code' in item)) throw new Error('A message was not moved')
  }
  const [together, apart] = [letters.slice(0, MANY), letters.slice(MANY, 2 * MANY)]
  const archived = await counted(() => moveAll(together, inbox, trash))
  const undone = await counted(() => moveAll(together, trash, inbox))
  const oneByOne = await counted(async () => {
    for (const each of apart) await post('mail-membership', { action: move(each, inbox, trash) })
  })
  await moveAll(letters.slice(2 * MANY, 2 * MANY + VERY_MANY), inbox, trash)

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
  const saving = await counted(async () => {
    const draft = { ...text, id, operationId: randomUUID(), body: 'More frogs' }
    id = (await post<SavedDraft>('draft-save', { draft })).id
  })
  const sending = await counted(() => post('send', { draft: { id, draftId: text.draftId } }))

  await tavro.close()
  await mail.close()
  return [
    // One is for the files of the letters, which stay known.
    { name: 'requests for a page of the Inbox that is new', ratio: page.requests, most: 2 },
    { name: 'requests for a page of the Inbox', ratio: again.requests, most: 1 },
    { name: 'requests to mark a message', ratio: marking.requests, most: 2 },
    { name: 'requests to save a draft again', ratio: saving.requests, most: 4 },
    { name: 'requests to send it', ratio: sending.requests, most: 5 },
    { name: `requests to move ${MANY} messages`, ratio: archived.requests, most: 4 },
    { name: 'requests to move them back', ratio: undone.requests, most: 4 },
    { name: `the time to move ${MANY} messages, over one by one`, ratio: archived.time / oneByOne.time, most: 0.1 },
  ]
}
