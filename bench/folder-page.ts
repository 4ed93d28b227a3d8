import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import { bulkMessages } from '../mailserver/bulk.ts'
import { type MethodCall, TestClient } from '../mailserver/client.ts'
import { startMailServer } from '../mailserver/server.ts'
import type { MessagePage } from '../shared/mail.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const WARM_UP = 50
const RUNS = 201
const user = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }

/** What the local API adds to a page of a great folder. */
export async function folderPage(): Promise<Measurement[]> {
  const messages = bulkMessages({ count: 100_000, until: new Date() })
  const mail = await startMailServer({ accounts: [{ ...user, messages }], rateLimits: false })
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  const client = new Client(tavro.url, { keepAlive: true })
  await client.signIn(user.login, user.password)
  const account = mail.account(user.login)
  const mailboxId = account.mailboxAt('Inbox').id
  const readPage = async () => {
    const { body } = await client.get<MessagePage>('api/messages', {
      accountId: account.id,
      mailboxId,
      collapse: 'true',
    })
    if (body.items.length !== 50) throw new Error(`A page of ${body.items.length} conversations`)
  }

  mail.seen.length = 0
  await readPage()
  const calls = mail.seen.flatMap(({ at, args }) => (args ? [[at, args, '0'] satisfies MethodCall] : []))
  const direct = new TestClient(mail, user.login, user.password)
  const readDirectly = async () => {
    for (const call of calls) await direct.request(call)
  }
  await ratio(WARM_UP, readPage, readDirectly)
  const added = await ratio(RUNS, readPage, readDirectly)
  await tavro.close()
  await mail.close()
  return [
    { name: 'a page of a folder of 100,000 messages, over the same calls made directly', ratio: added, most: 1.25 },
  ]
}
