/*
 * Turns the text of an iCalendar feed into the events that fall within a time range. The range is
 * validated first; then the text is parsed, repeated uids are replaced, entries without a usable
 * start are set aside, and the recurrence of the rest is expanded. Limits on bytes, entries,
 * occurrences and description text bound the work. Input that breaks one of them is thrown as a
 * `Failure` with the code FEED_PARSE, whereas entries that cannot be shown are only counted.
 */
import { hash } from 'node:crypto'
import sanitizeHtml from 'sanitize-html'
import type { FeedEvent, FeedExpansion, FeedRange } from '../../../shared/calendar/calendar-feeds.ts'
import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import {
  type Component,
  type ICalendar,
  isAboutExisting,
  isEventOrTask,
  parseIcalendar,
  valueIn,
} from '../conversion/icalendar-text.ts'
import { contentUid, withContentUid } from '../conversion/parse-calendar-file.ts'
import { readableEntries, uidOf } from '../conversion/readable-entries.ts'
import { isLocalTime, isZone } from '../local-time.ts'
import { type Occurrence, type OccurrenceWindow, occurrences } from '../recurrence/occurrences.ts'
import { FEED_BYTES } from './feed-address.ts'

/**
 * 366 days, so that a whole leap year fits.
 */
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
  // Checked before the text, so that a wrong range costs no parsing.
  const window = feedWindow(range)
  const calendar = parseFeed(source)
  // Here `unreadable` is a list of entries. It hides the function of the same name below, so
  // errors in this function come from `tooComplex`.
  const { entries, unreadable } = readableEntries(calendar)
  const feedEntries = entries.filter((entry) => entry['@type'] !== 'Task')
  // An entry without a local start has no place in time. It is counted in `skippedOthers`, as the
  // difference between `feedEntries` and `dated`.
  const dated = feedEntries.filter(({ start }) => isLocalTime(start)).map(withoutInvalidEnds)
  const events: FeedEvent[] = []
  let descriptionLength = 0
  for (const entry of dated) {
    checkRules(entry, window)
    const inRange = occurrencesOf(entry, window)
    // The limit is for the whole feed: 1500 occurrences of one series and 600 of another are
    // rejected together. Canceled ones count too, since they are filtered out afterwards.
    if (!inRange || events.length + inRange.length > MAX_OCCURRENCES) throw tooComplex()
    for (const occurrence of inRange.filter(({ object }) => object.status !== 'cancelled')) {
      const event = feedEvent(entry, occurrence)
      descriptionLength += event.description.length
      if (descriptionLength > MAX_TOTAL_DESCRIPTION_LENGTH) throw tooComplex()
      events.push(event)
    }
  }
  // ISO times in UTC sort as text in the order of time. The id decides between events with the
  // same start, so the order does not depend on the feed.
  const sortKey = ({ utcStart, id }: FeedEvent) => `${utcStart} ${id}`
  return {
    events: events.sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1)),
    skippedTasks: entries.length - feedEntries.length,
    skippedOthers:
      calendar.entries.filter((entry) => !isEventOrTask(entry)).length +
      unreadable.length +
      (feedEntries.length - dated.length),
  }
}

/** Validates a range, and drops all other properties. */
export function feedWindow(value: unknown): FeedRange {
  const { from, to, timeZone } = objectOf(value)
  // `from` needs no upper limit of its own, since it must be less than `to`.
  const isValid =
    isWholeNumber(from, MIN_TIME) && isWholeNumber(to, MIN_TIME, MAX_TIME) && from < to && to - from <= MAX_RANGE_MS
  if (!isValid) throw unreadable('Choose a calendar range of at most one year.')
  if (!isZone(timeZone)) throw unreadable('Choose a valid calendar time zone.')
  return { from, to, timeZone }
}

function parseFeed(source: unknown): ICalendar {
  // The size is measured in bytes, before any parsing. The pattern is tested on each line, so the
  // calendar may begin after blank lines, a byte order mark or indentation.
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
  if (entries.length > MAX_ENTRIES) throw unreadable('The feed contains too many entries.')
  return { ...calendar, entries: withUniqueUids(entries) }
}

/** Websites omit uids, or repeat the same one. Returns identical events only once. */
function withUniqueUids(entries: Component[]): Component[] {
  // Events with the same content share a key. The last of them is kept, at the position of the
  // first.
  const events = new Map(entries.filter(({ name }) => name === 'VEVENT').map((event) => [contentUid(event), event]))
  const identities = new Set<string>()
  // The iterator is lazy: `identities` is filled while the result is spread below.
  const uniqueEvents = events.values().map((event) => {
    const uid = uidOf(event)
    // Changed occurrences share the uid of their series, so the uid alone does not show a
    // repetition. A series `team` and its change with a RECURRENCE-ID both keep their uid, but a
    // second `club` without one gets a uid from its content.
    const identity = JSON.stringify([uid, valueIn(event, 'RECURRENCE-ID')])
    if (!isNonEmptyString(uid, MAX_UID_LENGTH) || identities.has(identity)) return withContentUid(event)
    identities.add(identity)
    return event
  })
  return [...uniqueEvents, ...entries.filter(({ name }) => name !== 'VEVENT')]
}

/** Websites write the end of "20:00 to 0:00" on the same day as the start. */
function withoutInvalidEnds(entry: JsonObject): JsonObject {
  const withoutInvalidEnd = ({ duration, ...members }: JsonObject): JsonObject => {
    if (!duration) return members
    // From 9:00 to 0:00 on the same day is minus nine hours, so the duration is removed, and
    // `feedEvent` shows PT0S. A duration of zero has the sign 0 and is kept.
    if (Temporal.Duration.from(String(duration)).sign >= 0) return { ...members, duration }
    return members.showWithoutTime === true ? { ...members, duration: 'P1D' } : members
  }
  return withOverrides(withoutInvalidEnd(entry), withoutInvalidEnd)
}

/** Checks each rule by itself: an exclusion rule could hide how many occurrences have to be evaluated. */
function checkRules(entry: JsonObject, window: FeedRange): void {
  const { recurrenceRules, excludedRecurrenceRules, recurrenceOverrides: _, ...single } = entry
  // Exclusion rules are expanded as if they were ordinary rules. If a rule for every minute is
  // excluded by the same rule, nothing remains to count, but each rule alone exceeds the limit
  // within two days (2880 minutes).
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
  // Exactly 2000 occurrences are allowed; the 2001st proves that there are more.
  const window: OccurrenceWindow = { ...range, limit: MAX_OCCURRENCES + 1 }
  try {
    return occurrences(entry, window)
  } catch {
    return undefined
  }
}

function feedEvent(entry: JsonObject, { object: occurrence, start, end, ...listed }: Occurrence): FeedEvent {
  // A single event has no recurrence id, unless the feed itself names one without the series.
  const isSeries = Boolean(entry.recurrenceRules) || Object.keys(overridesOf(entry)).length > 0
  // Google publishes only single occurrences of some series.
  const recurrenceId = isSeries ? listed.recurrenceId : isNonEmptyString(entry.recurrenceId) ? entry.recurrenceId : null
  // Contains nothing that depends on the range, so an occurrence keeps its id when another range
  // is requested.
  const identity = [entry.uid, recurrenceId]
  const locations = Object.values(objectOf(occurrence.locations)).filter(isObject)
  return {
    id: hash('sha256', JSON.stringify(identity)),
    uid: String(entry.uid),
    recurrenceId,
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
    recurring: recurrenceId !== null,
    readOnly: true,
  }
}

const ENTITIES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' }

function descriptionOf({ description, descriptionContentType }: JsonObject): string {
  const text = shortText(description, MAX_DESCRIPTION_LENGTH)
  if (descriptionContentType !== 'text/html') return text
  // Without allowed tags, only text remains: `<b>Fish &amp; chips</b>` becomes `Fish &amp; chips`.
  const plain = sanitizeHtml(text, { allowedTags: [], allowedAttributes: {} })
  // Replaces everything in a single pass, so `&amp;lt;` becomes `&lt;` and not `<`. The result may
  // contain `<` again, so it must be treated as text, not as HTML.
  return plain.replace(/&(amp|lt|gt|quot);/g, (entity) => ENTITIES[entity]!)
}

const tooComplex = () => unreadable('This feed is too complex for the selected range. Choose a shorter calendar range.')
const unreadable = (message: string) => new Failure(422, 'FEED_PARSE', message)
