/*
 * Measures the first page of a large folder relative to direct requests to the mail server. One
 * measurement requests the page of a folder with 100,000 messages as it is. Two others, with
 * 10,000 and 100,000 messages, change a message between the runs, so that an earlier answer can't
 * simply be repeated. Latency is added on the way to the mail server, which makes extra round
 * trips show up in the ratio.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import { MAIL } from '../server/jmap/capabilities.ts'
import { SUMMARY_PROPERTIES } from '../server/mail/reading/message-record.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import type { Mailbox, MessagePage } from '../shared/mail/mail.ts'
import { callDirectly, startLargeMailServer, user } from './mail-server.ts'
import { createDistantFetcher, LATENCY_MS, measureOverhead } from './overhead.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const CHANGING_PAGE_RUNS = 41

/** Measures the overhead of the local API for the first page of a large folder. */
export async function folderPage(): Promise<Measurement[]> {
  const mail = await startLargeMailServer({ messages: 100_000 })
  // Gets a client that has signed in, and returns the actions to be measured. There is one action,
  // so the first result below belongs to it.
  const prepare = async (client: Client, { primaryAccountId: accountId }: PublicSession) => {
    const { body: folders } = await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })
    const mailboxId = folders.items.find(({ role }) => role === 'inbox')!.id
    return [
      async () => {
        const { body } = await client.get<MessagePage>('api/messages', { accountId, mailboxId, collapse: 'true' })
        // Stops when the page isn't full, since a short answer would look fast.
        if (body.items.length !== 50) throw new Error(`A page of ${body.items.length} conversations`)
      },
    ]
  }
  const [added] = await measureOverhead(mail, prepare, { latency: LATENCY_MS })
  return [
    {
      name: 'a page of 100,000 messages: time relative to direct requests, with a latency of 10 ms',
      ratio: added!.timeRatio,
      limit: 1.25,
    },
    await changingPage(10_000),
    await changingPage(100_000),
  ]
}

/**
 * Measures how fast the rows of the Inbox are returned after each change of a message. The mail server takes a long
 * time to return conversations, so the page shows the rows first.
 */
async function changingPage(messages: number): Promise<Measurement> {
  const mail = await startLargeMailServer({ messages, threadDelayMs: 200 })
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], {
    fetcher: createDistantFetcher(LATENCY_MS),
  })
  const client = new Client(tavro.url, { keepAlive: true, acceptsCompression: false })
  const { primaryAccountId: accountId } = await client.signIn(user.login, user.password)
  const { items: folders } = (await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })).body
  const folder = (wantedRole: string) => folders.find(({ role }) => role === wantedRole)!.id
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
  // Makes Email/get use the IDs found by the call named q, without a second round trip.
  const ids = { resultOf: 'q', name: 'Email/query', path: '/ids' }
  const properties = SUMMARY_PROPERTIES
  const directly = async () => {
    // The fetcher delays Tavro's requests, so the direct one has to wait as well. Once is enough,
    // because both calls travel together in one request.
    await sleep(LATENCY_MS)
    await callDirectly(
      mail,
      MAIL,
      ['Email/query', list, 'q'],
      ['Email/get', { accountId, '#ids': ids, properties }, 'g'],
    )
  }

  const [{ id } = { id: '' }] = await page()
  let starred = false
  const change = () => {
    // Alternates, so that each call is a real change: the first sets the keyword to true, the
    // second to null, which removes it.
    starred = !starred
    return callDirectly(mail, MAIL, [
      'Email/set',
      { accountId, update: { [id]: { 'keywords/$flagged': starred || null } } },
      's',
    ])
  }
  const time = await ratio(CHANGING_PAGE_RUNS, page, directly, { between: change })
  await tavro.close()
  await mail.close()
  const name = `rows of a changing Inbox of ${messages.toLocaleString('en')} messages: time relative to direct requests, with a latency of ${LATENCY_MS} ms`
  return { name, ratio: time, limit: 1.5 }
}
