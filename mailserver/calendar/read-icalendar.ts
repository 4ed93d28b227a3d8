/*
 * Converts iCalendar text into JSCalendar objects. ical.js splits the text into nested arrays, and
 * `readEntry` hands each property of an event or task to `readProperty`. The readers write to one
 * shared `ReadState`: members go to `entry`, notes on the form used in the file go to `converted`,
 * and a property whose reader returns false is kept in `rows`. The start has to be read before the
 * rest, because later times depend on `entry.timeZone` and `entry.start`. Once the entries are
 * complete, `mergeExceptions` folds changed occurrences into their series.
 */
import { hash } from 'node:crypto'
import ICAL from 'ical.js'
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { findTimeZone, isUnambiguous, isZone } from '../store/stored-event.ts'

/** A property in jCal (RFC 7265): its name, parameters, type and values. */
type Row = [name: string, parameters: Record<string, string>, type: string, ...values: unknown[]]
type Component = [name: string, properties: Row[], components: Component[]]

/**
 * Reads the events and tasks of an iCalendar file as JSCalendar objects. Exceptions become part of their series.
 * Everything without an equivalent in JSCalendar is in `iCalendar`. Returns undefined if the text isn't such a file.
 */
export function readIcalendar(text: string): JsonObject[] | undefined {
  const [name, properties, components] = parseFirstCalendar(text) ?? []
  if (name !== 'vcalendar') return undefined
  // Index 3 is the first value of a row, after name, parameters and type. A missing METHOD becomes
  // the text `undefined`, which isn't in the list, so no `method` is set.
  const methodValue = properties?.find((property) => property[0] === 'method')?.[3]
  const method = METHODS.includes(String(methodValue).toLowerCase()) ? methodValue : undefined
  // Events come before tasks, whatever their order in the file. Other components, such as time
  // zones, give no entries.
  const entries = ['vevent', 'vtodo'].flatMap(
    (kind) => components?.filter(([inner]) => inner === kind).map(readEntry) ?? [],
  )
  return mergeExceptions(entries).map((entry) => ({
    ...entry,
    ...(method === undefined ? {} : { method: String(method).toLowerCase() }),
  }))
}

/** Other methods are ignored. */
const METHODS = ['publish', 'request', 'reply', 'add', 'cancel', 'refresh', 'counter', 'declinecounter']

function parseFirstCalendar(text: string): Component | undefined {
  try {
    // A byte order mark would otherwise stand in front of the first BEGIN.
    const parsed = ICAL.parse(text.replace(/^\uFEFF/, '')) as Component | Component[]
    // For a text with several root components, ical.js returns an array of components, so the
    // first element isn't a name. Only the first calendar is read then.
    return (typeof parsed[0] === 'string' ? parsed : parsed[0]) as Component | undefined
  } catch {
    // A syntax error thus looks like a text without a calendar, and the caller gets undefined
    // instead of an exception.
    return undefined
  }
}

/** Moves exceptions into their series, unless their RECURRENCE-ID is only a date. */
function mergeExceptions(entries: JsonObject[]): JsonObject[] {
  const exceptions = entries.filter((entry) => entry.recurrenceId !== undefined)
  const others = entries.filter((entry) => !exceptions.includes(entry))
  // A date-only RECURRENCE-ID is a kept property and not a `recurrenceId` member, so its entry
  // lands in `others`. Without this test, it would take in exceptions that share its uid.
  const isSeries = (entry: JsonObject) => !keptProperty(entry, 'recurrence-id')
  // Exceptions whose series isn't in the file stay entries of their own, with `recurrenceId` and
  // `uid` intact.
  const orphans = exceptions.filter(
    (exception) => !others.some((entry) => entry.uid === exception.uid && isSeries(entry)),
  )
  const series = others.map((entry) => {
    const ownExceptions = exceptions.filter(({ uid }) => uid === entry.uid)
    if (ownExceptions.length === 0 || !isSeries(entry)) return entry
    // The patch has all other members of the exception, including those that equal the series. The
    // members that identify the occurrence are dropped, since the key of the override replaces
    // them.
    const changedOccurrences = ownExceptions.map(
      ({ recurrenceId, recurrenceIdTimeZone: _, uid: __, '@type': ___, ...patch }) => {
        const { timeZone, ...rest } = patch
        const isInOtherZone = timeZone && entry.timeZone && timeZone !== entry.timeZone && !rest.showWithoutTime
        // Unlike one that was written over JMAP, such an exception is listed in the zone of its series.
        if (isInOtherZone) Object.assign(rest, { timeZone, recurrenceIdTimeZone: entry.timeZone })
        // `readRecurrenceId` put the id of an all-day exception in UTC, but the keys of a timed
        // series are in its own zone. For a series in Europe/Berlin, 2024-06-10T07:00:00 has to
        // become 2024-06-10T09:00:00 to hit the occurrence at nine.
        const isDayOfTimedSeries = rest.showWithoutTime === true && entry.showWithoutTime !== true
        return [isDayOfTimedSeries ? toEntryZone(entry, 'UTC', String(recurrenceId)) : String(recurrenceId), rest]
      },
    )
    // Exceptions are spread last, so they replace an override that EXDATE or RDATE made for the
    // same time.
    const overrides = {
      ...(entry.recurrenceOverrides as JsonObject | undefined),
      ...Object.fromEntries(changedOccurrences),
    }
    return { ...entry, recurrenceOverrides: overrides }
  })
  return [...series, ...orphans]
}

/** Returns a property that has no equivalent in JSCalendar. */
export function keptProperty({ iCalendar }: JsonObject, propertyName: string): Row | undefined {
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? (iCalendar.properties as Row[]) : []
  return rows.find(([name]) => name === propertyName)
}

/**
 * What the readers of one entry share and modify in place. It lives for one call of `readEntry`.
 */
interface ReadState {
  entry: JsonObject
  isTask: boolean
  /** How members were written in the file, if the members don't show that. */
  converted: JsonObject
  /** The properties without an equivalent in JSCalendar. */
  rows: Row[]
}

function readEntry([name, properties, components]: Component): JsonObject {
  const isTask = name === 'vtodo'
  const state: ReadState = { entry: { '@type': isTask ? 'Task' : 'Event' }, isTask, converted: {}, rows: [] }
  // The start comes first because other times are converted to its time zone.
  const isStart = ([property]: Row) => property === 'dtstart'
  for (const row of [...properties.filter(isStart), ...properties.filter((one) => !isStart(one))]) {
    // A refused property isn't lost: it is kept with its parameters and its value as text.
    if (!readProperty(state, row)) state.rows.push([row[0], row[1], 'unknown', toFileValue(row)])
  }
  // Alert ids count from `k1` in file order, so they depend on position and not on content.
  const alerts = components
    .filter(([inner]) => inner === 'valarm')
    .map((alarm, index) => [`k${index + 1}`, readAlert(alarm)])
  if (alerts.length > 0) state.entry.alerts = Object.fromEntries(alerts)
  const iCalendar = toFileForm(name, state.converted, state.rows)
  return { ...state.entry, ...(iCalendar && { iCalendar }) }
}

/**
 * Returns undefined if there is nothing to keep, so that callers can leave out `iCalendar`
 * altogether.
 */
function toFileForm(name: string, converted: JsonObject, properties: Row[]): JsonObject | undefined {
  const parts = {
    ...(Object.keys(converted).length > 0 && { convertedProperties: converted }),
    ...(properties.length > 0 && { properties }),
  }
  return Object.keys(parts).length > 0 ? { ...parts, name } : undefined
}

const TEXT_MEMBERS: Record<string, string> = { uid: 'uid', color: 'color', description: 'description' }
const NUMBER_MEMBERS: Record<string, string> = {
  sequence: 'sequence',
  priority: 'priority',
  'percent-complete': 'percentComplete',
}
const INSTANT_MEMBERS: Record<string, string> = { created: 'created', dtstamp: 'updated' }
const PRIVACIES: Record<string, string> = { PUBLIC: 'public', PRIVATE: 'private', CONFIDENTIAL: 'secret' }

/** Adds a property to the entry. Returns false if it has no equivalent there. */
function readProperty(state: ReadState, row: Row): boolean {
  // Names are in lower case here, as jCal has them. Returning true without setting a member would
  // drop the property silently, because only refused ones reach `rows`.
  const { entry, isTask } = state
  const [name, parameters, type, value] = row
  // An empty value sets no member, but the property is still kept.
  if (value === '') return false
  if (TEXT_MEMBERS[name]) return setMember(entry, TEXT_MEMBERS[name], String(value))
  if (NUMBER_MEMBERS[name]) return setMember(entry, NUMBER_MEMBERS[name], Number(value))
  if (INSTANT_MEMBERS[name]) return setMember(entry, INSTANT_MEMBERS[name], String(value))
  switch (name) {
    case 'summary':
      if (parameters.language) entry.locale = parameters.language
      return setMember(entry, 'title', String(value))
    case 'dtstart':
    case 'due':
      return readTime(state, name === 'due' ? 'due' : 'start', row)
    case 'dtend':
      return readEnd(state, row)
    case 'duration':
      return setMember(entry, isTask ? 'estimatedDuration' : 'duration', String(value))
    case 'rrule':
      // The rule needs the entry as well, because UNTIL is converted to the zone that DTSTART has
      // set.
      return setMember(entry, 'recurrenceRule', convertRule(value as JsonObject, entry))
    case 'exdate':
    case 'rdate':
      return readDates(state, row)
    case 'recurrence-id':
      return readRecurrenceId(state, row)
    case 'class':
      // A class outside the table counts as private, not public.
      return setMember(entry, 'privacy', PRIVACIES[String(value)] ?? 'private')
    case 'status':
      return setMember(entry, isTask ? 'progress' : 'status', String(value).toLowerCase())
    case 'transp':
      return setMember(entry, 'freeBusyStatus', value === 'TRANSPARENT' ? 'free' : 'busy')
    case 'location':
      return setMember(entry, 'locations', { [createId(String(value))]: { '@type': 'Location', name: value } })
    case 'categories':
      return setMember(entry, 'keywords', Object.fromEntries(row.slice(3).map((word) => [String(word), true])))
    case 'attach': {
      // Inline data becomes a data URL, so a link has an `href` in both cases.
      const href = parameters.value === 'BINARY' || type === 'binary' ? `data:;base64,${value}` : value
      const contentType = parameters.fmttype ? { contentType: parameters.fmttype } : {}
      const link = { '@type': 'Link', href, rel: 'enclosure', ...contentType }
      // Earlier links are spread in, so several attachments add up. The id comes from the `href`,
      // so the same one twice leaves one link.
      return setMember(entry, 'links', { ...objectOf(entry.links), [createId(String(href))]: link })
    }
    case 'organizer':
      // The organizer is stored twice: as an address, and as a participant with the owner role.
      entry.organizerCalendarAddress = value
      return readParticipant(entry, row, { owner: true })
    case 'attendee':
      // A missing or unknown role gives undefined, and the attendee then gets no role from this
      // property.
      return readParticipant(entry, row, ROLES[parameters.role ?? ''])
    case 'jsprop':
      return setMember(entry, parameters.jsptr!, JSON.parse(String(value)))
    default:
      return false
  }
}

/**
 * Returns true so that a reader can set a member and report success in one statement.
 */
function setMember(entry: JsonObject, name: string, value: unknown): true {
  entry[name] = value
  return true
}

function timeZoneOf([, { tzid }, , value]: Row): string | undefined {
  // A trailing Z takes precedence over a TZID. A time with neither is floating and has no zone.
  if (String(value).endsWith('Z')) return 'Etc/UTC'
  return tzid ? findTimeZone(tzid) : undefined
}

/** Returns the local time of a value. Dates start at midnight, even if the file declares them as times. */
function toLocalTime(value: unknown): string {
  // `2024-06-10T09:30:00Z` gives `2024-06-10T09:30:00`, without the Z. `2024-06-10` and
  // `2024-06-10T::` both give midnight.
  const [date, time] = String(value).split('T')
  return `${date}T${time && !time.startsWith(':') ? time.slice(0, 8) : '00:00:00'}`
}

/** Whether a value is a date, even if the file declares it as a time. */
const isDate = ([, , type, value]: Row) => type === 'date' || String(value).endsWith('T::')

/** Whether clocks repeat or skip a time. Stalwart can't convert it. */
export function isRepeatedOrSkipped(row: Row): boolean {
  const timeZone = timeZoneOf(row)
  return timeZone !== undefined && !isDate(row) && !isUnambiguous(toLocalTime(row[3]), timeZone)
}

function readTime({ entry, converted }: ReadState, member: string, row: Row): boolean {
  // If DTSTART is refused here, `entry.start` stays unset, and `readEnd` then refuses DTEND too.
  if (isRepeatedOrSkipped(row)) return false
  const [, { tzid }, , value] = row
  const timeZone = timeZoneOf(row)
  // A stored time doesn't show whether the file had a date, or a TZID other than the zone found
  // for it, so either is noted in `converted`.
  if (isDate(row)) {
    entry.showWithoutTime = true
    converted[member] = { parameters: { value: 'DATE' } }
  } else if (timeZone !== tzid && tzid !== undefined) converted[member] = { parameters: { tzid } }
  // The first zone wins. A DUE in another zone doesn't replace that of DTSTART.
  if (timeZone) entry.timeZone ??= timeZone
  return setMember(entry, member, toLocalTime(value))
}

function readEnd({ entry, converted }: ReadState, row: Row): boolean {
  if (isRepeatedOrSkipped(row) || !entry.start) return false
  const [, { tzid }, , value] = row
  const parameters = isDate(row) ? { value: 'DATE' } : tzid && !isZone(tzid) ? { tzid } : undefined
  const end = Temporal.PlainDateTime.from(toLocalTime(value))
  const start = Temporal.PlainDateTime.from(String(entry.start))
  // Each side uses its own zone: from 10:00 in Europe/Berlin to 11:00 in Europe/London is two
  // hours, `PT2H`. Floating times count as UTC on both sides. Dates are compared without zones, so
  // June 10 to June 12 is `P2D`.
  const [from, to] = [
    start.toZonedDateTime(String(entry.timeZone ?? 'UTC')),
    end.toZonedDateTime(timeZoneOf(row) ?? 'UTC'),
  ]
  // Stalwart returns 24 hours as a day, even if clocks change in between.
  const length = isDate(row) ? start.until(end) : to.toInstant().since(from.toInstant()).round({ largestUnit: 'day' })
  // An end at or before the start gives no duration, and the property is kept instead.
  if (length.sign < 1) return false
  // Notes that the file had an end, since the entry only has a duration.
  converted.duration = { name: 'dtend', ...(parameters && { parameters }) }
  return setMember(entry, 'duration', length.toString())
}

/** Converts a time of the file to the time zone of the entry. */
function toEntryZone(entry: JsonObject, timeZone: string | undefined, time: string): string {
  // A floating time, or any time in an entry without a zone, has nothing to convert and stays as
  // it is.
  if (!timeZone || !entry.timeZone || timeZone === entry.timeZone) return time
  const zonedTime = Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone).withTimeZone(String(entry.timeZone))
  // Has the same form as the result of `toLocalTime`, so converted and unconverted times can match
  // as override keys.
  return zonedTime.toPlainDateTime().toString({ smallestUnit: 'second' })
}

function readDates({ entry, converted }: ReadState, row: Row): true {
  const [name, , type, ...values] = row
  // The object is modified because a series can have thousands of these properties.
  const overrides = (entry.recurrenceOverrides ?? {}) as JsonObject
  for (const each of values) {
    // A period is a pair of its start and either an end or a duration. Other values stand alone.
    const [value, end] = Array.isArray(each) ? each : [each]
    const timeZone = timeZoneOf([name, row[1], type, value])
    // An entry without a time zone gets this one, even if its start has a TZID that only the file defines.
    if (timeZone && type !== 'date' && entry.showWithoutTime !== true) entry.timeZone ??= timeZone
    const recurrenceId = toEntryZone(entry, timeZone, toLocalTime(value))
    // EXDATE removes an occurrence. An RDATE adds one with an empty patch, or with its own
    // duration if it is a period. A later value for the same time replaces the earlier override.
    overrides[recurrenceId] =
      name === 'exdate' ? { excluded: true } : end ? { duration: durationBetween(value, end) } : {}
    if (type === 'date') converted[`recurrenceOverrides/${recurrenceId}`] = { parameters: { value: 'DATE' } }
  }
  return setMember(entry, 'recurrenceOverrides', overrides)
}

function durationBetween(start: string, end: string): string {
  // The second half of a period may already be a duration.
  if (end.startsWith('P')) return end
  const [from, to] = [start, end].map((time) => Temporal.PlainDateTime.from(toLocalTime(time))) as [
    Temporal.PlainDateTime,
    Temporal.PlainDateTime,
  ]
  // Hours are the largest unit, so 10:00 to 11:00 on the next day is `PT25H` and not `P1DT1H`.
  return from.until(to, { largestUnit: 'hour' }).toString()
}

function readRecurrenceId({ entry, converted }: ReadState, row: Row): boolean {
  const [, { range, tzid }, type, value] = row
  if (type === 'date') return false
  const timeZone = timeZoneOf(row)
  if (range) converted.recurrenceId = { parameters: { range: 'TRUE' } }
  // If no zone is found for the TZID, its name is used as written.
  entry.recurrenceIdTimeZone = timeZone ?? tzid
  // The recurrence id of an all-day entry is converted to UTC, so it can be the day before.
  const series = entry.showWithoutTime === true ? { timeZone: 'UTC' } : entry
  // For an all-day entry, midnight on 2024-06-10 in Europe/Berlin becomes `2024-06-09T22:00:00`.
  return setMember(entry, 'recurrenceId', toEntryZone(series, timeZone, toLocalTime(value)))
}

const RULE_NAMES: Record<string, string> = {
  wkst: 'firstDayOfWeek',
  bymonthday: 'byMonthDay',
  byyearday: 'byYearDay',
  byweekno: 'byWeekNo',
  byhour: 'byHour',
  byminute: 'byMinute',
  bysecond: 'bySecond',
  bysetpos: 'bySetPosition',
}

function convertRule(parts: JsonObject, entry: JsonObject): JsonObject {
  // A rule part with one value may come without an array, but these members are lists: 15 becomes
  // `[15]`.
  const list = (value: unknown) => (Array.isArray(value) ? value : [value])
  return Object.fromEntries(
    Object.entries(parts).map(([name, value]) => {
      if (name === 'freq') return ['frequency', String(value).toLowerCase()]
      // UNTIL in UTC becomes local time of the series: `2024-12-31T22:00:00Z` is
      // `2024-12-31T23:00:00` in Europe/Berlin. Without a Z it isn't converted.
      if (name === 'until')
        return [name, toEntryZone(entry, String(value).endsWith('Z') ? 'UTC' : undefined, toLocalTime(value))]
      if (name === 'bymonth') return ['byMonth', list(value).map(String)]
      if (name === 'byday') return ['byDay', list(value).map(parseWeekday)]
      // ical.js counts weekdays from 1 for Sunday, so 2 is `mo`.
      if (name === 'wkst') return [RULE_NAMES[name], WEEKDAYS[Number(value) - 1]]
      // Parts outside the table, such as `interval` and `count`, keep name and value.
      return RULE_NAMES[name] ? [RULE_NAMES[name], list(value)] : [name, value]
    }),
  )
}

const WEEKDAYS = ['su', 'mo', 'tu', 'we', 'th', 'fr', 'sa']

function parseWeekday(text: string): JsonObject {
  // `-1FR` gives the day `fr` with `nthOfPeriod` -1. `MO` has no number, so that member is left
  // out.
  const [, nth, day] = /^([+-]?\d*)(\w\w)$/.exec(text) ?? []
  return { day: day?.toLowerCase(), ...(nth && { nthOfPeriod: Number(nth) }) }
}

const ROLES: Record<string, JsonObject> = {
  CHAIR: { chair: true },
  'REQ-PARTICIPANT': { required: true },
  'OPT-PARTICIPANT': { optional: true },
  'NON-PARTICIPANT': { informational: true },
}

function readParticipant(entry: JsonObject, row: Row, role: JsonObject | undefined): true {
  const [, { cn, partstat, rsvp, jsid }, , value] = row
  const participants = (entry.participants ?? {}) as JsonObject
  // The id derives from the address unless the file gives one. An organizer who is also listed as
  // an attendee under the same address therefore becomes one participant.
  const key = jsid ?? createId(String(value))
  const before = participants[key]
  const existing: JsonObject = objectOf(before)
  // Roles add up: an owner who is also the chair has both.
  const allRoles = { ...objectOf(existing.roles), ...role }
  // Existing members override the two defaults above them, while parameters of this row override
  // existing members.
  participants[key] = {
    '@type': 'Participant',
    calendarAddress: value,
    ...existing,
    ...(cn && { name: cn }),
    ...(partstat && { participationStatus: partstat.toLowerCase() }),
    ...(rsvp && { expectReply: rsvp === 'TRUE' }),
    ...(Object.keys(allRoles).length > 0 && { roles: allRoles }),
  }
  return setMember(entry, 'participants', participants)
}

function readAlert([, properties]: Component): JsonObject {
  const alert: JsonObject = { '@type': 'Alert' }
  const converted: JsonObject = {}
  const rows: Row[] = []
  for (const row of properties) {
    const [name, { related }, type, value] = row
    // Other actions fall through to the kept properties.
    if (name === 'action' && (value === 'DISPLAY' || value === 'EMAIL')) alert.action = String(value).toLowerCase()
    else if (name === 'acknowledged') alert.acknowledged = value
    else if (name === 'trigger' && type === 'duration') {
      // An offset counts from the start unless this member says otherwise, so only END is noted.
      const relativeTo = related === 'END' ? { relativeTo: 'end' } : {}
      alert.trigger = {
        '@type': 'OffsetTrigger',
        offset: Temporal.Duration.from(String(value)).toString(),
        ...relativeTo,
      }
    } else if (name === 'trigger') {
      alert.trigger = { '@type': 'AbsoluteTrigger', when: value }
      converted.trigger = { parameters: { value: 'DATE-TIME' } }
    } else rows.push([name, row[1], 'unknown', toFileValue(row)])
  }
  const iCalendar = toFileForm('valarm', converted, rows)
  return { ...alert, ...(iCalendar && { iCalendar }) }
}

/** Returns the value as it is in the file. jCal splits it. */
function toFileValue([, , type, ...values]: Row): unknown {
  if (values[0] === '') return []
  // A recurrence rule is an object in jCal and has to be written out as text again.
  if (type === 'recur') return ICAL.Recur.fromData(values[0] as object).toString()
  // jCal writes times with dashes and colons, iCalendar without: `2024-06-10T09:30:00Z` becomes
  // `20240610T093000Z`.
  const texts = values.map((value) => (type.startsWith('date') ? String(value).replace(/[-:]/g, '') : String(value)))
  return texts.join(',').replaceAll('\\n', '\n')
}

/** Creates an id from a text. It is always the same, so that a file that is read twice results in the same objects. */
function createId(text: string): string {
  const digits = hash('sha1', text)
  // Gives the hash the shape of a version 5 UUID. The digits at 12 and 16 are skipped, because the
  // fixed 5 and 8 take their places.
  return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-5${digits.slice(13, 16)}-8${digits.slice(17, 20)}-${digits.slice(20, 32)}`
}
