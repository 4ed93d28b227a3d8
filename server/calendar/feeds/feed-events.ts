import { hash } from 'node:crypto'
import sanitizeHtml from 'sanitize-html'
import type { FeedEvent, FeedExpansion, FeedRange } from '../../../shared/calendar/calendar-feeds.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object, text, whole } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/answers.ts'
import { Failure } from '../../lib/failure.ts'
import { type ICalendar, isAboutKnown, isEventOrTask, parseIcalendar, valueIn } from '../conversion/icalendar-text.ts'
import { readableEntries } from '../conversion/readable-entries.ts'
import { isLocalTime, isZone } from '../local-time.ts'
import { type Occurrence, type OccurrenceWindow, occurrences } from '../recurrence/occurrences.ts'
import { FEED_BYTES } from './feed-address.ts'

const LONGEST_RANGE = 31_622_400_000
/** The years that a date can have, from 1 to 9998. */
const FIRST = Date.parse('0001-01-01T00:00:00Z')
const LAST = Date.parse('9999-01-01T00:00:00Z')
const MOST_ENTRIES = 5000
const MOST_DATES = 2000
const LONGEST_UID = 2048
const LONGEST_NAME = 1000
const LONGEST_PLACES = 2000
const LONGEST_DESCRIPTION = 32_000
/** Of all dates together: a series repeats its description on each, so that a small feed could fill the memory. */
const MOST_DESCRIPTIONS = 16_777_216

/** The dates of a subscribed calendar within a range. To be called in a worker only: nobody knows what the text is. */
export function parseCalendarFeed(source: unknown, range: unknown): FeedExpansion {
  const window = feedWindow(range)
  const calendar = feedCalendar(source)
  const { entries, unreadable } = readableEntries(calendar)
  const events: FeedEvent[] = []
  let described = 0
  for (const entry of entries) {
    if (entry['@type'] === 'Task') continue
    checkTimes(entry)
    checkRules(entry, window)
    const dates = datesOf(entry, window)
    if (!dates || events.length + dates.length > MOST_DATES) throw tooComplex()
    for (const date of dates.filter(({ object }) => object.status !== 'cancelled')) {
      const event = feedEvent(entry, date)
      described += event.description.length
      if (described > MOST_DESCRIPTIONS) throw tooComplex()
      events.push(event)
    }
  }
  const order = ({ utcStart, id }: FeedEvent) => `${utcStart} ${id}`
  return {
    events: events.sort((a, b) => (order(a) < order(b) ? -1 : 1)),
    skippedTasks: entries.filter((entry) => entry['@type'] === 'Task').length,
    skippedOthers: calendar.entries.length - calendar.entries.filter(isEventOrTask).length + unreadable.length,
  }
}

/** The range alone, checked. */
export function feedWindow(value: unknown): FeedRange {
  const { from, to, timeZone } = object(value) ? value : {}
  const isRange = whole(from, FIRST) && whole(to, FIRST, LAST) && from < to && to - from <= LONGEST_RANGE
  if (!isRange) throw unreadable('Choose a calendar range of at most one year.')
  if (!isZone(timeZone)) throw unreadable('Choose a valid calendar time zone.')
  return { from, to, timeZone }
}

function feedCalendar(source: unknown): ICalendar {
  if (!text(source) || Buffer.byteLength(source) > FEED_BYTES || !/^[\uFEFF \t]*BEGIN:VCALENDAR\s*$/im.test(source))
    throw unreadable('Use one iCalendar feed up to 4 MiB.')
  const calendar = parseIcalendar(source)
  const { method, entries } = calendar
  if (isAboutKnown(method))
    throw unreadable('A subscription must contain calendar events, not invitation replies or cancellations.')
  const events = entries.filter(({ name }) => name === 'VEVENT')
  if (entries.length > MOST_ENTRIES) throw unreadable('The feed contains too many entries.')
  const identities = events.map((event) => [valueIn(event, 'UID'), valueIn(event, 'RECURRENCE-ID') ?? null])
  if (!identities.every(([uid]) => text(uid, LONGEST_UID)))
    throw unreadable('Every feed event needs a stable identity.')
  if (new Set(identities.map((identity) => JSON.stringify(identity))).size < identities.length)
    throw unreadable('The feed contains duplicate event identities.')
  const originals = new Set(identities.flatMap(([uid, date]) => (date === null ? [uid] : [])))
  if (!identities.every(([uid]) => originals.has(uid)))
    throw unreadable('A repeating event is missing its original event.')
  return calendar
}

function checkTimes({ start, duration = 'PT0S' }: JsonObject): void {
  if (!isLocalTime(start) || Temporal.Duration.from(String(duration)).sign < 0)
    throw unreadable('The feed contains an unreadable event date or duration.')
}

/** Each rule by itself: one that excludes dates must not hide how many there are to go through. */
function checkRules(entry: JsonObject, window: FeedRange): void {
  const { recurrenceRules, excludedRecurrenceRules, recurrenceOverrides: _, ...single } = entry
  for (const rule of [recurrenceRules, excludedRecurrenceRules].flat().filter(object)) {
    const dates = datesOf({ ...single, recurrenceRules: [rule] }, window)
    if (!dates || dates.length > MOST_DATES)
      throw unreadable('A repeat rule is too dense for this range. Choose a shorter calendar range.')
  }
}

/** One date more than allowed tells that there are too many; nothing where they cannot be found. */
function datesOf(entry: JsonObject, range: FeedRange): Occurrence[] | undefined {
  const window: OccurrenceWindow = { ...range, limit: MOST_DATES + 1 }
  try {
    return occurrences(entry, window)
  } catch {
    return undefined
  }
}

function feedEvent(entry: JsonObject, { object: date, start, end, recurrenceId }: Occurrence): FeedEvent {
  if (!(end >= start)) throw unreadable('The feed contains an unreadable event time.')
  const recurring = Boolean(entry.recurrenceRules) || Object.keys(overridesOf(entry)).length > 0
  const identity = [entry.uid, recurring ? recurrenceId : null]
  const places = Object.values(object(date.locations) ? date.locations : {}).filter(object)
  return {
    id: hash('sha256', JSON.stringify(identity)),
    uid: String(entry.uid),
    recurrenceId: recurring ? recurrenceId : null,
    title: shortText(date.title, LONGEST_NAME) || 'Untitled event',
    start: String(date.start),
    duration: text(date.duration) ? date.duration : 'PT0S',
    timeZone: text(date.timeZone) ? date.timeZone : null,
    showWithoutTime: date.showWithoutTime === true,
    utcStart: new Date(start).toISOString(),
    utcEnd: new Date(end).toISOString(),
    description: descriptionOf(date),
    descriptionContentType: 'text/plain',
    location: shortText(
      places
        .map(({ name }) => shortText(name, LONGEST_NAME))
        .filter((name) => name !== '')
        .join(', '),
      LONGEST_PLACES,
    ),
    recurring,
    readOnly: true,
  }
}

const ENTITIES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' }

function descriptionOf({ description, descriptionContentType }: JsonObject): string {
  const given = shortText(description, LONGEST_DESCRIPTION)
  if (descriptionContentType !== 'text/html') return given
  const plain = sanitizeHtml(given, { allowedTags: [], allowedAttributes: {} })
  return plain.replace(/&(amp|lt|gt|quot);/g, (entity) => ENTITIES[entity]!)
}

const tooComplex = () => unreadable('This feed is too complex for the selected range. Choose a shorter calendar range.')
const unreadable = (message: string) => new Failure(422, 'FEED_PARSE', message)
