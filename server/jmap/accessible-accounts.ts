import type { JsonObject } from '../../shared/lib/json.ts'
import { CALENDARS, CONTACTS, FILES, MAIL } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import type { JmapDiscovery } from './discovery.ts'
import { batches } from './ids.ts'
import { methodOutcome, postMethods } from './method-call.ts'

/** The parts of an account that can be shared, and the method that shows whether the user has access. */
const PARTS = [
  { list: 'accounts', primary: 'primaryAccountId', capability: MAIL, method: 'Mailbox/get' },
  { list: 'contactAccounts', primary: 'primaryContactAccountId', capability: CONTACTS, method: 'AddressBook/get' },
  { list: 'calendarAccounts', primary: 'primaryCalendarAccountId', capability: CALENDARS, method: 'Calendar/get' },
  { list: 'fileAccounts', primary: 'primaryFileAccountId', capability: FILES, method: 'FileNode/get' },
] as const

type AccountLists = Pick<JmapDiscovery, (typeof PARTS)[number]['list']>

const MAX_CALLS = 16

/**
 * Removes accounts that the user can't open from the session's lists. Some servers list all parts of an account as soon
 * as one file in it is shared, but deny access to the others. An account stays in its list if the server doesn't
 * respond.
 */
export async function findAccessibleAccounts(connection: JmapConnection): Promise<AccountLists> {
  const { session } = connection
  const others = PARTS.flatMap(({ list, primary, capability, method }) =>
    session[list].flatMap(({ id }) => (id === session[primary] ? [] : { list, capability, method, id })),
  )
  const forbidden = await Promise.all(
    batches(others, MAX_CALLS).map(async (batch) => {
      const using = [...new Set(batch.map(({ capability }) => capability))]
      const calls = batch.map(({ method, id }, index): [string, JsonObject, string] => [
        method,
        { accountId: id, ids: [] },
        `${index}`,
      ])
      const responses = await postMethods(connection, using, calls).catch(() => [])
      return batch.filter(({ method, id }, index) => {
        const outcome = methodOutcome(responses, method, id, `${index}`)
        return outcome.kind === 'error' && outcome.type === 'forbidden'
      })
    }),
  )
  const inaccessible = forbidden.flat()
  const lists = PARTS.map(({ list }) => {
    const isInaccessible = (id: string) => inaccessible.some((account) => account.list === list && account.id === id)
    return [list, session[list].filter(({ id }) => !isInaccessible(id))]
  })
  return Object.fromEntries(lists) as AccountLists
}
