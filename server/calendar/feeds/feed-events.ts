import { hash } from 'node:crypto'
import sanitizeHtml from 'sanitize-html'
import type { FeedEvent, FeedExpansion, FeedRange } from '../../../shared/calendar/calendar-feeds.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import {
  type ICalendar,
  isAboutExisting,
  isEventOrTask,
  parseIcalendar,
  valueIn,
} from '../conversion/icalendar-text.ts'
import { readableEntries } from '../conversion/readable-entries.ts'
import { isLocalTime, isZone } from '../local-time.ts'
import { type Occurrence, type OccurrenceWindow, occurrences } from '../recurrence/occurrences.ts'
import { FEED_BYTES } from './feed-address.ts'

const MAX_RANGE_MS = 31_622_400_000
/** Years can be from 1 to 9998. */
const MIN_TIME = Date.parse('0001-01-01T00:00:00Z')
const MAX_TIME = Date.parse('9999-01-01T00:00:00Z')
const MAX_ENTRIES = 5000
const MAX_OCCURRENCES = 2000
const MAX_UID_LENGTH = 2048
const MAX_NAME_LENGTH = 1000
const MAX_LOCATION_LENGTH = 2000
const MAX_DESCRIPTION_LENGTH = 32_000
/**
 * For all occurrences together. Each repeats the description of its series, so that a small feed could fill the memory.
 */
const MAX_TOTAL_DESCRIPTION_LENGTH = 16_777_216

/**
 * Parses a feed, and returns its occurrences within a range. Only call this in a thread, since anyone can write the
 * feed.
 */
export function parseCalendarFeed(source: unknown, range: unknown): FeedExpansion {
  const window = feedWindow(range)
  const calendar = parseFeed(source)
  const { entries, unreadable } = readableEntries(calendar)
  const events: FeedEvent[] = []
  let descriptionLength = 0
  for (const entry of entries) {
    if (entry['@type'] === 'Task') continue
    checkTimes(entry)
    checkRules(entry, window)
    const inRange = occurrencesOf(entry, window)
    if (!inRange || events.length + inRange.length > MAX_OCCURRENCES) throw tooComplex()
    for (const occurrence of inRange.filter(({ object }) => object.status !== 'cancelled')) {
      const event = feedEvent(entry, occurrence)
      descriptionLength += event.description.length
      if (descriptionLength > MAX_TOTAL_DESCRIPTION_LENGTH) throw tooComplex()
      events.push(event)
    }
  }
  const sortKey = ({ utcStart, id }: FeedEvent) => `${utcStart} ${id}`
  return {
    events: events.sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1)),
    skippedTasks: entries.filter((entry) => entry['@type'] === 'Task').length,
    skippedOthers: calendar.entries.length - calendar.entries.filter(isEventOrTask).length + unreadable.length,
  }
}

/** Validates a range, and drops all other properties. */
export function feedWindow(value: unknown): FeedRange {
  const { from, to, timeZone } = objectOf(value)
  const isValid =
    isWholeNumber(from, MIN_TIME) && isWholeNumber(to, MIN_TIME, MAX_TIME) && from < to && to - from <= MAX_RANGE_MS
  if (!isValid) throw unreadable('Choose a calendar range of at most one year.')
  if (!isZone(timeZone)) throw unreadable('Choose a valid calendar time zone.')
  return { from, to, timeZone }
}

function parseFeed(source: unknown): ICalendar {
  if (
    !isNonEmptyString(source) ||
    Buffer.byteLength(source) > FEED_BYTES ||
    !/^[\uFEFF \t]*BEGIN:VCALENDAR\s*$/im.test(source)
  )
    throw unreadable('Use one iCalendar feed up to 4 MiB.')
  const calendar = parseIcalendar(source)
  const { method, entries } = calendar
  if (isAboutExisting(method))
    throw unreadable('A subscription must contain calendar events, not invitation replies or cancellations.')
  const events = entries.filter(({ name }) => name === 'VEVENT')
  if (entries.length > MAX_ENTRIES) throw unreadable('The feed contains too many entries.')
  const identities = events.map((event) => [valueIn(event, 'UID'), valueIn(event, 'RECURRENCE-ID') ?? null])
  if (!identities.every(([uid]) => isNonEmptyString(uid, MAX_UID_LENGTH)))
    throw unreadable('Every feed event needs a stable identity.')
  if (new Set(identities.map((identity) => JSON.stringify(identity))).size < identities.length)
    throw unreadable('The feed contains duplicate event identities.')
  const seriesUids = new Set(identities.flatMap(([uid, recurrenceId]) => (recurrenceId === null ? [uid] : [])))
  if (!identities.every(([uid]) => seriesUids.has(uid)))
    throw unreadable('A repeating event is missing its original event.')
  return calendar
}

function checkTimes({ start, duration = 'PT0S' }: JsonObject): void {
  if (!isLocalTime(start) || Temporal.Duration.from(String(duration)).sign < 0)
    throw unreadable('The feed contains an unreadable event date or duration.')
}

/** Checks each rule by itself: an exclusion rule could hide how many occurrences have to be evaluated. */
function checkRules(entry: JsonObject, window: FeedRange): void {
  const { recurrenceRules, excludedRecurrenceRules, recurrenceOverrides: _, ...single } = entry
  for (const rule of [recurrenceRules, excludedRecurrenceRules].flat().filter(isObject)) {
    const inRange = occurrencesOf({ ...single, recurrenceRules: [rule] }, window)
    if (!inRange || inRange.length > MAX_OCCURRENCES)
      throw unreadable('A repeat rule is too dense for this range. Choose a shorter calendar range.')
  }
}

/**
 * Returns at most one occurrence more than allowed, which shows that there are too many. Undefined if the rule is
 * invalid.
 */
function occurrencesOf(entry: JsonObject, range: FeedRange): Occurrence[] | undefined {
  const window: OccurrenceWindow = { ...range, limit: MAX_OCCURRENCES + 1 }
  try {
    return occurrences(entry, window)
  } catch {
    return undefined
  }
}

function feedEvent(entry: JsonObject, { object: occurrence, start, end, recurrenceId }: Occurrence): FeedEvent {
  if (!(end >= start)) throw unreadable('The feed contains an unreadable event time.')
  const recurring = Boolean(entry.recurrenceRules) || Object.keys(overridesOf(entry)).length > 0
  const identity = [entry.uid, recurring ? recurrenceId : null]
  const locations = Object.values(objectOf(occurrence.locations)).filter(isObject)
  return {
    id: hash('sha256', JSON.stringify(identity)),
    uid: String(entry.uid),
    recurrenceId: recurring ? recurrenceId : null,
    title: shortText(occurrence.title, MAX_NAME_LENGTH) || 'Untitled event',
    start: String(occurrence.start),
    duration: isNonEmptyString(occurrence.duration) ? occurrence.duration : 'PT0S',
    timeZone: isNonEmptyString(occurrence.timeZone) ? occurrence.timeZone : null,
    showWithoutTime: occurrence.showWithoutTime === true,
    utcStart: new Date(start).toISOString(),
    utcEnd: new Date(end).toISOString(),
    description: descriptionOf(occurrence),
    descriptionContentType: 'text/plain',
    location: shortText(
      locations
        .map(({ name }) => shortText(name, MAX_NAME_LENGTH))
        .filter((name) => name !== '')
        .join(', '),
      MAX_LOCATION_LENGTH,
    ),
    recurring,
    readOnly: true,
  }
}

const ENTITIES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' }

function descriptionOf({ description, descriptionContentType }: JsonObject): string {
  const text = shortText(description, MAX_DESCRIPTION_LENGTH)
  if (descriptionContentType !== 'text/html') return text
  const plain = sanitizeHtml(text, { allowedTags: [], allowedAttributes: {} })
  return plain.replace(/&(amp|lt|gt|quot);/g, (entity) => ENTITIES[entity]!)
}

const tooComplex = () => unreadable('This feed is too complex for the selected range. Choose a shorter calendar range.')
const unreadable = (message: string) => new Failure(422, 'FEED_PARSE', message)
