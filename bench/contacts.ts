/*
 * Times two reads of a large address book through the local API, one without a search word and one
 * with. The list sorted by name is built beforehand, outside the measured work.
 */
import type { ContactPage } from '../shared/contacts/contacts.ts'
import { startLargeMailServer } from './mail-server.ts'
import { measureOverhead } from './overhead.ts'
import type { Measurement } from './run.ts'

/** Measures the overhead of the local API for a large address book. */
export async function contacts(): Promise<Measurement[]> {
  const mail = await startLargeMailServer({ contacts: 10_000 })
  const [opening, searching] = await measureOverhead(mail, async (client, { primaryContactAccountId }) => {
    const list = { accountId: primaryContactAccountId!, subscribedOnly: 'true' }
    const read = async (options: Record<string, string>) => {
      const { body } = await client.get<ContactPage>('api/contacts', { ...list, ...options })
      return body
    }
    let page = await read({ sort: 'name' })
    // Asks again with the view and state of the last answer until the server has finished
    // building, so that this work doesn't slow the measured reads.
    while (page.building) page = await read({ sort: 'name', viewId: page.viewId!, state: page.state })
    return ['', 'anna'].map((query) => async () => {
      const { items } = await read({ query })
      // Both reads must fill a page of exactly 25, or the times would describe less work.
      if (items.length !== 25) throw new Error(`A page of ${items.length} contacts`)
    })
  })
  const unit = 'time relative to direct requests'
  return [
    { name: `the newest of 10,000 contacts: ${unit}`, ratio: opening!.timeRatio, limit: 2 },
    { name: `a search in 10,000 cached contacts: ${unit}`, ratio: searching!.timeRatio, limit: 8 },
  ]
}
