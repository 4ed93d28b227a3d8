import type { JsonObject } from '../../shared/lib/json.ts'
import { CALENDARS, CONTACTS, FILES, MAIL } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import type { JmapDiscovery } from './discovery.ts'
import { batches } from './ids.ts'
import { methodOutcome, postMethods } from './method-call.ts'

/** What of an account can be shared, and what its mail server is asked to see whether it is. */
const PARTS = [
  { list: 'accounts', primary: 'primaryAccountId', capability: MAIL, method: 'Mailbox/get' },
  { list: 'contactAccounts', primary: 'primaryContactAccountId', capability: CONTACTS, method: 'AddressBook/get' },
  { list: 'calendarAccounts', primary: 'primaryCalendarAccountId', capability: CALENDARS, method: 'Calendar/get' },
  { list: 'fileAccounts', primary: 'primaryFileAccountId', capability: FILES, method: 'FileNode/get' },
] as const

type Lists = Pick<JmapDiscovery, (typeof PARTS)[number]['list']>

const MOST_CALLS = 16

/**
 * The accounts that the user can open, by what is in them. Some servers offer all of an account as soon as one file in it
 * is shared, and refuse the rest; whoever cannot be asked for that stays in the lists.
 */
export async function openAccounts(connection: JmapConnection): Promise<Lists> {
  const { session } = connection
  const others = PARTS.flatMap(({ list, primary, capability, method }) =>
    session[list].flatMap(({ id }) => (id === session[primary] ? [] : { list, capability, method, id })),
  )
  const refused = await Promise.all(
    batches(others, MOST_CALLS).map(async (asked) => {
      const using = [...new Set(asked.map(({ capability }) => capability))]
      const calls = asked.map(({ method, id }, index): [string, JsonObject, string] => [
        method,
        { accountId: id, ids: [] },
        `${index}`,
      ])
      const responses = await postMethods(connection, using, calls).catch(() => [])
      return asked.filter(({ method, id }, index) => {
        const outcome = methodOutcome(responses, method, id, `${index}`)
        return outcome.kind === 'error' && outcome.type === 'forbidden'
      })
    }),
  )
  const closed = refused.flat()
  const lists = PARTS.map(({ list }) => {
    const isClosed = (id: string) => closed.some((other) => other.list === list && other.id === id)
    return [list, session[list].filter(({ id }) => !isClosed(id))]
  })
  return Object.fromEntries(lists) as Lists
}
