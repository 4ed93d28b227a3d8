import type { Client } from '../e2e/tavro.ts'
import type { Mailbox, MessagePage } from '../shared/mail.ts'
import type { PublicSession } from '../shared/session.ts'
import { addedTime } from './added-time.ts'
import { startGreatMailServer } from './mail-server.ts'
import type { Measurement } from './run.ts'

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
  const [added] = await addedTime(mail, prepare, { distance: 10 })
  return [
    {
      name: 'a page of a folder of 100,000 messages, over the same calls made directly to a mail server 10 ms away',
      ratio: added!.time,
      most: 1.25,
    },
  ]
}
