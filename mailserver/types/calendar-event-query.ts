import { MethodError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../shared/lib/json.ts'
import { type Occurrence, occurrencesOf, spanOf } from '../calendar/occurrences.ts'
import type { Context } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { matchesSearch, parseSearch } from '../store/search-words.ts'

/** An event that matches a query, or one occurrence of it. */
interface EventMatch {
  event: CalendarEvent
  /** The index of the occurrence. Undefined in a query for whole events. */
  index?: number
  occurrence?: Occurrence
  /** In milliseconds, or NaN for an event without a time. */
  from: number
  to: number
}

const MAX_MATCHES = 3000

export function findEvents(account: Account, args: JsonObject, context: Context): EventMatch[] {
  const filter = objectOf(args.filter)
  const expands = args.expandRecurrences === true
  const timeZone = typeof args.timeZone === 'string' ? args.timeZone : 'Etc/UTC'
  // Stalwart ignores a limit that clocks repeat or skip.
  const isLimit = (time: unknown) => context.isStandard || isUniqueTime(String(time), timeZone)
  if (expands && !(hasCondition(filter, 'after', isLimit) && hasCondition(filter, 'before', isLimit))) {
    throw new MethodError('invalidArguments', 'Expanding recurrences requires a range.')
  }
  if (expands && 'operator' in filter && context.switches.plainFilters)
    throw new MethodError('invalidArguments', 'Expanding recurrences requires a range.')
  const events = account.calendars.eventsFor(context.user)
  const isMatch = compileFilter(filter, createConditions(timeZone))
  const matches = events
    .flatMap((event) => (expands ? matchOccurrences : matchWholeEvent)(event, context.isStandard, timeZone))
    .filter(isMatch)
  if (expands && matches.length > MAX_MATCHES)
    throw new MethodError('invalidArguments', 'The range has too many occurrences.')
  return sortItems(matches, args.sort, comparisons)
}

function hasCondition(filter: JsonObject, condition: string, isValid: (value: unknown) => boolean): boolean {
  if (!Array.isArray(filter.conditions)) return condition in filter && isValid(filter[condition])
  return filter.conditions.filter(isObject).some((inner) => hasCondition(inner, condition, isValid))
}

function isUniqueTime(time: string, timeZone: string): boolean {
  const [earlier, later] = (['earlier', 'later'] as const).map((disambiguation) =>
    Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone, { disambiguation }),
  )
  return earlier!.equals(later!)
}

function matchOccurrences(event: CalendarEvent, isStandard: boolean, timeZone: string): EventMatch[] {
  return occurrencesOf(event, isStandard).flatMap((occurrence, index) => {
    const { isSkipped, ...span } = spanOf(occurrence, timeZone)
    return isSkipped && !isStandard ? [] : [{ event, index, occurrence, ...span }]
  })
}

function matchWholeEvent(event: CalendarEvent, isStandard: boolean, timeZone: string): EventMatch[] {
  const all = occurrencesOf(event, isStandard).map((occurrence) => spanOf(occurrence, timeZone))
  // Stalwart finds events without a time in 1970.
  const unknown = isStandard ? Number.NaN : 0
  if (all.length === 0) return [{ event, from: unknown, to: unknown }]
  return [{ event, from: Math.min(...all.map(({ from }) => from)), to: Math.max(...all.map(({ to }) => to)) }]
}

const createConditions = (timeZone: string): Conditions<EventMatch> => {
  const toMilliseconds = (time: string) => Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone).epochMilliseconds
  const isAddress = (participant: JsonObject, value: string) =>
    String(participant.calendarAddress).toLowerCase().includes(value.toLowerCase())
  return {
    after: (value: string) => {
      const after = toMilliseconds(value)
      return ({ to }) => to > after
    },
    before: (value: string) => {
      const before = toMilliseconds(value)
      return ({ from }) => from < before
    },
    inCalendar: (value: string) => (hit) => hit.event.calendarIds.has(value),
    uid: (value: string) => (hit) => hit.event.content.uid === value,
    text: wordCondition(({ title, description, locations }) =>
      [title, description, ...placeNames(locations)].join(' '),
    ),
    title: wordCondition(({ title }) => title),
    description: wordCondition(({ description }) => description),
    location: wordCondition(({ locations }) => placeNames(locations).join(' ')),
    owner: (value: string) => (hit) =>
      entries(hit.event.content.participants).some(
        (one) => trueKeys(one.roles).includes('owner') && isAddress(one, value),
      ),
    attendee: (value: string) => (hit) => entries(hit.event.content.participants).some((one) => isAddress(one, value)),
  }
}

function wordCondition(textOf: (content: JsonObject) => unknown) {
  return (value: string) => {
    // Stalwart changes the search to lower case before it compares the words.
    const terms = parseSearch(value.toLowerCase())
    return ({ event }: EventMatch) => matchesSearch(String(textOf(event.content) ?? ''), terms)
  }
}

const entries = (map: unknown) => (isObject(map) ? Object.values(map).filter(isObject) : [])
const placeNames = (locations: unknown) => entries(locations).map(({ name }) => name)

const byText = (textOf: (hit: EventMatch) => unknown): Comparison<EventMatch> => {
  return (a, b) => {
    const [first, second] = [a, b].map((hit) => String(textOf(hit) ?? '')) as [string, string]
    return first < second ? -1 : first > second ? 1 : 0
  }
}

const comparisons: Record<string, Comparison<EventMatch>> = {
  start: (a, b) => a.from - b.from,
  recurrenceId: byText(({ occurrence }) => occurrence?.recurrenceId),
  uid: byText(({ event }) => event.content.uid),
  created: byText(({ event }) => event.content.created),
  updated: byText(({ event }) => event.content.updated),
}
