import type { JsonObject } from '../../../shared/lib/json.ts'
import { whole } from '../../../shared/lib/json.ts'
import { foundIds, inOrder } from '../../jmap/answers.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
import { type CalendarsJmap, stateOf } from '../reading/calendars.ts'
import { crowdingSeries, type Stretch } from './crowding-series.ts'

const COMPLAINT = 'The event list could not load.'
const SHORTEST = 60_000
const KEPT = 5 * 60_000
const MOST_KEPT = 8

/** What is asked of a stretch of days. */
interface Question {
  /** With the beginning and the end of the stretch, and whatever else events have to be. */
  filter: Stretch & JsonObject
  timeZone: string
  position: number
  /** What the page before ended with. */
  last: string | undefined
  limit: number
  withGuests: boolean
}

interface Crowd {
  state: string
  /** In the order in which the dates begin. */
  ids: string[]
  leftOut: JsonObject[]
}

/** The next pages ask for the same. */
const crowdsOf = perPerson(() => new ShortMemory<Crowd>({ lifetime: KEPT, most: MOST_KEPT }))

/** What a mail server refuses when a stretch of days has too many dates. */
export function isCrowded(error: unknown): boolean {
  return error instanceof Failure && ['CALENDAR_REFUSED', 'CALENDAR_EXPANSION_FAILED'].includes(error.code)
}

/**
 * A page of a stretch that has more dates than the mail server lists at once: it is asked for shorter ones. Series that
 * would fill the calendar alone, which anybody can send, are left out.
 */
export async function readCrowdedPage(calendars: CalendarsJmap, question: Question) {
  const { filter, timeZone, last, limit, withGuests } = question
  const probe = await calendars.call('CalendarEvent/get', { ids: [], properties: ['id'] })
  const state = stateOf(probe, COMPLAINT)
  const memory = crowdsOf(calendars.connection.session)
  const key = JSON.stringify([calendars.accountId, filter, timeZone])
  const known = memory.get(key)
  // A list shows one moment to its end, whatever comes meanwhile.
  const isKnown = known && (question.position > 0 || known.state === state)
  const crowd = isKnown ? known : { state, ...(await crowdWithin(calendars, filter, timeZone)) }
  memory.set(key, crowd)

  const before = last === undefined ? -1 : crowd.ids.indexOf(last)
  const position = question.position > 0 && before >= 0 ? before + 1 : question.position
  const ids = crowd.ids.slice(position, position + limit)
  const listed = withGuests ? 'with guests' : 'without guests'
  const { list } = await calendars.readEvents(ids, timeZone, { listed })
  return { ids, position, total: crowd.ids.length, events: inOrder(ids, list), leftOut: crowd.leftOut }
}

async function crowdWithin(
  calendars: CalendarsJmap,
  stretch: Stretch & JsonObject,
  timeZone: string,
): Promise<Omit<Crowd, 'state'>> {
  const leftOut = await crowdingSeries(calendars, stretch, timeZone)
  const wanted = (filter: JsonObject) => datesWithin(calendars, { stretch, timeZone, filter })
  if (leftOut.length === 0) return { ids: [...(await wanted({}))], leftOut }
  try {
    const without = { operator: 'NOT', conditions: leftOut.map(({ uid }) => ({ uid })) }
    return { ids: [...(await wanted(without))], leftOut }
  } catch (error) {
    if (!(error instanceof Failure) || error.status === 401) throw error
    // Some mail servers take no such filter.
    const [all, ...unwanted] = await Promise.all([wanted({}), ...leftOut.map(({ uid }) => wanted({ uid }))])
    return { ids: [...all.difference(new Set(unwanted.flatMap((dates) => [...dates])))], leftOut }
  }
}

interface Dates {
  stretch: Stretch & JsonObject
  timeZone: string
  /** What else the events have to be. */
  filter: JsonObject
}

async function datesWithin(calendars: CalendarsJmap, { stretch, timeZone, filter: more }: Dates): Promise<Set<string>> {
  const filter = 'operator' in more ? { operator: 'AND', conditions: [stretch, more] } : { ...stretch, ...more }
  try {
    const sort = [{ property: 'start', isAscending: true }]
    const args = { filter, timeZone, expandRecurrences: true, calculateTotal: true, sort }
    const found = await calendars.call('CalendarEvent/query', args)
    const ids = foundIds(found, COMPLAINT)
    if (!whole(found.total) || ids.length >= found.total) return new Set(ids)
  } catch (error) {
    if (!isCrowded(error)) throw error
  }
  const { after, before } = stretch
  const length = Date.parse(`${before}Z`) - Date.parse(`${after}Z`)
  if (length <= SHORTEST)
    throw new Failure(422, 'CALENDAR_CROWDED', 'This calendar has more events in one minute than can be listed.')
  const middle = new Date(Date.parse(`${after}Z`) + length / 2).toISOString().slice(0, 19)
  // One after the other: a stretch can have many parts.
  const half = (part: Partial<Stretch>) =>
    datesWithin(calendars, { stretch: { ...stretch, ...part }, timeZone, filter: more })
  return (await half({ before: middle })).union(await half({ after: middle }))
}
