import type { ContactPage } from '../shared/contacts/contacts.ts'
import { addedTime } from './added-time.ts'
import { startGreatMailServer } from './mail-server.ts'
import type { Measurement } from './run.ts'

/** What the local API adds to the contacts of somebody who knows many. */
export async function contacts(): Promise<Measurement[]> {
  const mail = await startGreatMailServer({ contacts: 10_000 })
  const [opening, searching] = await addedTime(mail, async (client, { primaryContactAccountId }) => {
    const list = { accountId: primaryContactAccountId!, subscribedOnly: 'true' }
    const read = async (options: Record<string, string>) => {
      const { body } = await client.get<ContactPage>('api/contacts', { ...list, ...options })
      return body
    }
    let page = await read({ sort: 'name' })
    while (page.building) page = await read({ sort: 'name', viewId: page.viewId!, state: page.state })
    return ['', 'anna'].map((query) => async () => {
      const { items } = await read({ query })
      if (items.length !== 25) throw new Error(`A page of ${items.length} contacts`)
    })
  })
  const name = 'over the same calls made directly'
  return [
    { name: `the newest of 10,000 contacts, ${name}`, ratio: opening!.time, most: 2 },
    { name: `a search of 10,000 contacts once read, ${name}`, ratio: searching!.time, most: 8 },
  ]
}
