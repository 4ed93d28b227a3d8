import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import type { Mailbox, MessagePage } from '../shared/mail.ts'
import { startGreatMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const WARM_UP = 50
const RUNS = 201

/** What the local API adds to a page of a great folder. */
export async function folderPage(): Promise<Measurement[]> {
  const mail = await startGreatMailServer(100_000)
  const requests: [url: string, init: RequestInit][] = []
  const noting: Fetcher = (url, init) => {
    requests.push([url, { method: init.method, headers: init.headers, body: init.body }])
    return fetch(url, init)
  }
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: noting })
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryAccountId: accountId } = await client.signIn(user.login, user.password)
  const { body: folders } = await client.get<{ items: Mailbox[] }>('api/mailboxes', { accountId })
  const mailboxId = folders.items.find(({ role }) => role === 'inbox')!.id
  const readPage = async () => {
    const { body } = await client.get<MessagePage>('api/messages', { accountId, mailboxId, collapse: 'true' })
    if (body.items.length !== 50) throw new Error(`A page of ${body.items.length} conversations`)
  }

  requests.length = 0
  await readPage()
  const calls = requests.slice()
  const readDirectly = async () => {
    for (const [url, init] of calls) await (await fetch(url, init)).json()
  }
  await ratio(WARM_UP, readPage, readDirectly)
  const added = await ratio(RUNS, readPage, readDirectly)
  await tavro.close()
  await mail.close()
  return [
    { name: 'a page of a folder of 100,000 messages, over the same calls made directly', ratio: added, most: 1.25 },
  ]
}
