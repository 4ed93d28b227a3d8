import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonObject, object, trueKeys } from '../../shared/lib/json.ts'
import { fromAnswer } from './joint-reads.ts'
import type { Confirmed } from './object-write.ts'
import type { ReadCall } from './read-call.ts'

/** How long a write can go on that began before the place was gone, in milliseconds. */
const WRITES_END = 250
const MOST_CHANGES = 500

/** What lies in a folder, a calendar or an address book, and the member that names the places of each. */
interface Contents {
  call: ReadCall
  type: 'Email' | 'CalendarEvent' | 'ContactCard'
  member: 'mailboxIds' | 'calendarIds' | 'addressBookIds'
  /** The place for what has no other. */
  home: string | undefined
}

/**
 * Destroys a place that is empty. Mail servers look first and write a moment later: what somebody puts there in between
 * is kept in a place that is gone, where nobody finds it. `move` takes each of these to the places that are left to it.
 */
export async function destroyEmptied(
  place: string,
  { call, type, member, home }: Contents,
  destroy: () => Promise<Confirmed>,
  move: (id: string, places: JsonObject) => Promise<unknown>,
): Promise<Confirmed> {
  const { state } = await call(`${type}/get`, { ids: [], properties: ['id'] })
  const destroyed = await destroy()
  await sleep(WRITES_END)
  const changes = call(`${type}/changes`, { sinceState: state, maxChanges: MOST_CHANGES })
  const read = ['/created', '/updated'].map((path) =>
    call(`${type}/get`, { ids: fromAnswer(changes, path), properties: ['id', member] }),
  )
  // The place is gone also where a mail server does not tell what has changed.
  const answers = await Promise.all(read).catch(() => [])
  for (const { list } of answers)
    for (const { id, [member]: held } of Array.isArray(list) ? list.filter(object) : []) {
      const left = trueKeys(held).filter((each) => each !== place)
      const places = left.length > 0 ? left : home === undefined ? [] : [home]
      if (trueKeys(held).includes(place) && places.length > 0)
        await move(String(id), { [member]: Object.fromEntries(places.map((each) => [each, true])) })
    }
  return destroyed
}
