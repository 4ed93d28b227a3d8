import { MethodError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../shared/lib/json.ts'
import { type Occurrence, occurrencesOf, spanOf } from '../calendar/occurrences.ts'
import type { Context } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sorted } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { hasWords, wantedIn } from '../store/words.ts'

/** An event that a query finds, or one date of it. */
interface Hit {
  event: CalendarEvent
  /** Which of the event's dates; nothing in a query for whole events. */
  index?: number
  occurrence?: Occurrence
  /** In milliseconds; an event without a time has none. */
  from: number
  to: number
}

const MOST_HITS = 3000

export function findEvents(account: Account, args: JsonObject, context: Context): Hit[] {
  const filter = asObject(args.filter)
  const expands = args.expandRecurrences === true
  if (expands && !(names(filter, 'after') && names(filter, 'before'))) {
    throw new MethodError('invalidArguments', 'Give a range to expand recurrences in.')
  }
  if (expands && 'operator' in filter && context.switches.plainFilters)
    throw new MethodError('invalidArguments', 'Give a range to expand recurrences in.')
  const zone = typeof args.timeZone === 'string' ? args.timeZone : 'Etc/UTC'
  const events = account.calendars.eventsFor(context.user)
  const fits = compileFilter(filter, conditions(zone))
  const hits = events.flatMap((event) => (expands ? dates : whole)(event, context.standard, zone)).filter(fits)
  if (expands && hits.length > MOST_HITS) throw new MethodError('invalidArguments', 'The range has too many dates.')
  return sorted(hits, args.sort, comparisons)
}

function names(filter: JsonObject, condition: string): boolean {
  if (!Array.isArray(filter.conditions)) return condition in filter
  return filter.conditions.filter(isObject).some((inner) => names(inner, condition))
}

function dates(event: CalendarEvent, standard: boolean, zone: string): Hit[] {
  return occurrencesOf(event, standard).flatMap((occurrence, index) => {
    const { endsNever, ...span } = spanOf(occurrence, zone)
    return endsNever && !standard ? [] : [{ event, index, occurrence, ...span }]
  })
}

function whole(event: CalendarEvent, standard: boolean, zone: string): Hit[] {
  const all = occurrencesOf(event, standard).map((date) => spanOf(date, zone))
  if (all.length === 0) return [{ event, from: Number.NaN, to: Number.NaN }]
  return [{ event, from: Math.min(...all.map(({ from }) => from)), to: Math.max(...all.map(({ to }) => to)) }]
}

const conditions = (zone: string): Conditions<Hit> => {
  const instant = (time: string) => Temporal.PlainDateTime.from(time).toZonedDateTime(zone).epochMilliseconds
  const isAddress = (participant: JsonObject, value: string) =>
    String(participant.calendarAddress).toLowerCase().includes(value.toLowerCase())
  return {
    after: (value: string) => {
      const after = instant(value)
      return ({ to }) => to > after
    },
    before: (value: string) => {
      const before = instant(value)
      return ({ from }) => from < before
    },
    inCalendar: (value: string) => (hit) => hit.event.calendarIds.has(value),
    uid: (value: string) => (hit) => hit.event.content.uid === value,
    text: words(({ title, description, locations }) => [title, description, ...placeNames(locations)].join(' ')),
    title: words(({ title }) => title),
    description: words(({ description }) => description),
    location: words(({ locations }) => placeNames(locations).join(' ')),
    owner: (value: string) => (hit) =>
      entries(hit.event.content.participants).some(
        (one) => trueKeys(one.roles).includes('owner') && isAddress(one, value),
      ),
    attendee: (value: string) => (hit) => entries(hit.event.content.participants).some((one) => isAddress(one, value)),
  }
}

function words(textOf: (content: JsonObject) => unknown) {
  return (value: string) => {
    const wanted = wantedIn(value)
    return ({ event }: Hit) => hasWords(String(textOf(event.content) ?? ''), wanted)
  }
}

const entries = (map: unknown) => (isObject(map) ? Object.values(map).filter(isObject) : [])
const placeNames = (locations: unknown) => entries(locations).map(({ name }) => name)

const byText = (textOf: (hit: Hit) => unknown): Comparison<Hit> => {
  return (a, b) => {
    const [first, second] = [a, b].map((hit) => String(textOf(hit) ?? '')) as [string, string]
    return first < second ? -1 : first > second ? 1 : 0
  }
}

const comparisons: Record<string, Comparison<Hit>> = {
  start: (a, b) => a.from - b.from,
  recurrenceId: byText(({ occurrence }) => occurrence?.recurrenceId),
  uid: byText(({ event }) => event.content.uid),
  created: byText(({ event }) => event.content.created),
  updated: byText(({ event }) => event.content.updated),
}
