import { setTimeout as sleep } from 'node:timers/promises'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import { MAIL } from '../server/jmap/capabilities.ts'
import { SUMMARY_PROPERTIES } from '../server/mail/reading/message-record.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import type { Mailbox, MessagePage } from '../shared/mail/mail.ts'
import { addedTime, DISTANCE, fromAfar } from './added-time.ts'
import { askDirectly, startGreatMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const FRESH_PAGES = 41

/** What the local API adds to a page of a great folder. */
export async function folderPage(): Promise<Measurement[]> {
  const mail = await startGreatMailServer({ messages: 100_000 })
  const prepare = async (client: Client, { primaryAccountId: accountId }: PublicSession) => {
    const { body: folders } = await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })
    const mailboxId = folders.items.find(({ role }) => role === 'inbox')!.id
    return [
      async () => {
        const { body } = await client.get<MessagePage>('api/messages', { accountId, mailboxId, collapse: 'true' })
        if (body.items.length !== 50) throw new Error(`A page of ${body.items.length} conversations`)
      },
    ]
  }
  const [added] = await addedTime(mail, prepare, { distance: DISTANCE })
  return [
    {
      name: 'a page of a folder of 100,000 messages, over the same calls made directly to a mail server 10 ms away',
      ratio: added!.time,
      most: 1.25,
    },
    await freshPage(10_000),
    await freshPage(100_000),
  ]
}

/**
 * The rows of a page as the Inbox shows them first, while messages change, beside the same read from the mail server
 * directly. Its conversations take longer, and nobody waits for them.
 */
async function freshPage(messages: number): Promise<Measurement> {
  const mail = await startGreatMailServer({ messages, conversationsTake: 200 })
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: fromAfar(DISTANCE) })
  const client = new Client(tavro.url, { keepAlive: true, packed: false })
  const { primaryAccountId: accountId } = await client.signIn(user.login, user.password)
  const { items: folders } = (await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })).body
  const folder = (wanted: string) => folders.find(({ role }) => role === wanted)!.id
  const mailboxId = folder('inbox')
  const query = { accountId, mailboxId, excludeMailboxId: folder('trash'), collapse: 'true', rowsFirst: 'true' }
  const page = async () => (await client.get<MessagePage>('api/messages', query)).body.items

  const sort = [{ property: 'receivedAt', isAscending: false }]
  const list = {
    accountId,
    filter: { inMailbox: mailboxId },
    sort,
    limit: 50,
    calculateTotal: true,
    collapseThreads: true,
  }
  const ids = { resultOf: 'q', name: 'Email/query', path: '/ids' }
  const properties = SUMMARY_PROPERTIES
  const directly = async () => {
    await sleep(DISTANCE)
    await askDirectly(
      mail,
      MAIL,
      ['Email/query', list, 'q'],
      ['Email/get', { accountId, '#ids': ids, properties }, 'g'],
    )
  }

  const [{ id } = { id: '' }] = await page()
  let starred = false
  const change = () => {
    starred = !starred
    return askDirectly(mail, MAIL, [
      'Email/set',
      { accountId, update: { [id]: { 'keywords/$flagged': starred || null } } },
      's',
    ])
  }
  const time = await ratio(FRESH_PAGES, page, directly, { between: change })
  await tavro.close()
  await mail.close()
  const name = `the rows of an Inbox of ${messages.toLocaleString('en')} that changes, over the time of a mail server ${DISTANCE} ms away`
  return { name, ratio: time, most: 1.5 }
}
