/*
 * Translates between stored calendar events and the fields of the event editor. `editable` makes
 * the fields from an event, and `eventFields` makes event members from submitted fields. The
 * second calls the first on the stored event, to tell real changes from values that were only
 * simplified for display, and keeps the stored form of the latter. Times come first, then the
 * rule, then the exceptions, which can only be judged once the new times and rule are known. Input
 * that fails a check here throws a `Failure` with status 400.
 */
import type { EventEditorFields, EventLocation, RepeatChoice } from '../../../shared/calendar/calendar.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, isWholeNumber, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { type Check, isBoolean, listOf, nullable, oneOf, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { defaultsForSeriesOnly, reminderFields, reminderSummary } from '../entries/calendar-alerts.ts'
import { durationOf } from '../entries/calendar-records.ts'
import { attendeeView } from '../guests/calendar-attendees.ts'
import { formatLocalTime, isLocalTime, isZone, localTime, toZonedTime } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { differInEndAlone, moveRule } from '../recurrence/move-rule.ts'

/**
 * These limits apply to submitted fields. `editable` does not check them, so events from elsewhere
 * that exceed them can still be shown.
 */
const MAX_EVENT_DAYS = 3660
const MAX_CALENDARS = 100
const MAX_LOCATIONS = 50

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value !== '' ? value : fallback)

/** The lookbehind keeps this fast for long runs of spaces. */
const joinLines = (text: string, separator: string) => text.replace(/(?<!\s)\s*[\r\n]+\s*/g, separator)

/** Titles from other programs can have several lines. */
export const singleLineTitle = ({ title }: JsonObject) => joinLines(textOr(title, ''), ' ')

/** Phones put the name and the address of a location on separate lines. */
const locationName = ({ name }: JsonObject) => joinLines(textOr(name, ''), ', ')

/** The fields of the editor for an event or one occurrence. */
export function editable(event: JsonObject): EventEditorFields {
  // Missing or wrongly typed members get defaults, because `eventFields` also passes an empty
  // object for a new event. Locations without a name are dropped here, and `locationMembers` puts
  // them back on saving.
  return {
    attendees: attendeeView(event),
    title: singleLineTitle(event),
    start: textOr(event.start, ''),
    end: endOf(event),
    timeZone: typeof event.timeZone === 'string' ? event.timeZone : null,
    allDay: event.showWithoutTime === true,
    calendarIds: trueKeys(event.calendarIds).sort(),
    description: textOr(event.description, ''),
    descriptionContentType: textOr(event.descriptionContentType, 'text/plain'),
    locations: Object.entries(objectOf(event.locations)).flatMap(([id, location]) =>
      isObject(location) && locationName(location)
        ? [{ id, name: locationName(location), description: textOr(location.description, '') }]
        : [],
    ),
    privacy: textOr(event.privacy, 'public'),
    freeBusyStatus: textOr(event.freeBusyStatus, 'busy'),
    status: textOr(event.status, 'confirmed'),
    isDraft: event.isDraft === true,
    reminder: { mode: 'keep' },
    reminderSummary: reminderSummary(event),
    repeat: { mode: 'keep' },
    recurrenceRule: isObject(event.recurrenceRule) ? event.recurrenceRule : null,
    hasOverrides: Object.keys(overridesOf(event)).length > 0,
  }
}

/** Days are calendar days and hours are elapsed time, also when clocks change in between. */
function endOf(event: JsonObject): string {
  const { start, timeZone, showWithoutTime } = event
  try {
    // All-day and floating events are added up in UTC, where no clock change can shift the end.
    // With a zone, 22:00 in Berlin on the night when clocks go forward plus PT4H gives 03:00.
    const zone = showWithoutTime === true || !timeZone ? 'UTC' : String(timeZone)
    return formatLocalTime(toZonedTime(start, zone).add(String(durationOf(event))))
  } catch {
    // A start, zone or duration that cannot be read leaves the end empty, so the other fields can
    // still be shown.
    return ''
  }
}

/**
 * A change to one of these four values makes `timeMembers` work out the duration again.
 */
interface TimeFields {
  start: string
  end: string
  timeZone: string | null
  allDay: boolean
}

interface BasicFields {
  title: string
  timeZone: string | null
  allDay: boolean
  calendarIds: string[]
}

export const isTitle = (value: unknown): value is string => isPlainTextLine(value, 1000) && value.trim() !== ''
/**
 * A Set compares objects by identity, so this only suits lists of plain values. Locations are
 * therefore compared by their ids.
 */
export const isUnique = (list: unknown[]) => new Set(list).size === list.length
/** Validates the calendar ids of an event or task. */
export const isCalendarList: Check<string[]> = (value): value is string[] =>
  listOf(isCalendarId, MAX_CALENDARS)(value) && value.length > 0 && isUnique(value)

/**
 * The zone is only checked for its type and length here. Whether it exists is checked in
 * `durationBetween`, for timed events whose times changed.
 */
const hasBasicFields = record<BasicFields>({
  title: isTitle,
  timeZone: nullable((value): value is string => typeof value === 'string' && value.length <= 100),
  allDay: isBoolean,
  calendarIds: isCalendarList,
})
const hasStatus = record<{ privacy: string; freeBusyStatus: string; status: string; isDraft: boolean }>({
  privacy: oneOf('public', 'private', 'secret'),
  freeBusyStatus: oneOf('free', 'busy'),
  status: oneOf('confirmed', 'tentative', 'cancelled'),
  isDraft: isBoolean,
})
const isLocation = record<EventLocation>({
  id: isCalendarId,
  name: (value): value is string => isPlainText(value, 1000) && value.trim() !== '',
  description: (value): value is string => isPlainText(value, 5000),
})
/**
 * Two locations with the same id would become one in `Object.fromEntries` and lose an entry
 * without notice.
 */
const isLocationList = (value: unknown): value is EventLocation[] =>
  listOf(isLocation, MAX_LOCATIONS)(value) && isUnique(value.map(({ id }) => id))

/**
 * Converts the fields of the editor to the members of an event. `stored` is the event or occurrence before the change.
 */
export function eventFields(action: JsonObject, stored: JsonObject = {}): JsonObject {
  if (!hasBasicFields(action)) throw invalid('Enter a title, dates and at least one calendar.')
  const { title, allDay, calendarIds } = action
  // For a new event `stored` is empty, so its start and end are empty too and any valid times
  // count as a change.
  const before = editable(stored)
  const times = timeMembers(action, before, stored)
  if (!hasStatus(action)) throw invalid('Check the event visibility and status.')
  const { privacy, freeBusyStatus, status, isDraft } = action
  // An untouched title keeps its stored line breaks: for a stored title of two lines, "One" and
  // "two", the editor sends "One two", which equals `before.title`. Only a changed title is
  // trimmed.
  const desired = {
    title: title === before.title ? stored.title : title.trim(),
    ...times,
    showWithoutTime: allDay,
    calendarIds: Object.fromEntries(calendarIds.map((id) => [id, true])),
    ...{ privacy, freeBusyStatus, status, isDraft },
    ...descriptionMembers(action),
    ...locationMembers(action, stored),
  }
  // `recurrenceRule` is missing from the result if the rule stays as it is, and null if the series
  // stops repeating. `overrideMembers` relies on this difference.
  const rule = ruleMembers(action, stored)
  return {
    ...desired,
    ...rule,
    ...overrideMembers(action, stored, { ...desired, ...rule }),
    ...reminderMembers(action, stored),
  }
}

const invalid = (message: string) => new Failure(400, 'INVALID_EVENT', message)

function timeMembers(action: JsonObject & BasicFields, before: EventEditorFields, stored: JsonObject): JsonObject {
  const { start, end, timeZone, allDay } = action
  try {
    if (!isLocalTime(start) || !isLocalTime(end)) throw new RangeError('Not a local time.')
    const times = { start, end, timeZone: timeZone || null, allDay }
    const isChanged = (name: keyof TimeFields) => times[name] !== before[name]
    // An untouched event keeps its stored duration, and the limits in `durationBetween` are not
    // applied. An event of 4000 days can therefore still be renamed.
    const isMoved = (['start', 'end', 'timeZone', 'allDay'] as const).some(isChanged)
    // Other programs set a time zone for all-day events, where it has no meaning. Removing it would look like a new
    // time.
    const keptZone = before.allDay ? before.timeZone : null
    // A timed event that becomes all-day loses its zone. One that was all-day before keeps the
    // stored zone, whatever was submitted.
    return {
      start,
      duration: isMoved ? durationBetween(times, isChanged) : durationOf(stored),
      timeZone: allDay ? keptZone : times.timeZone,
    }
  } catch {
    // The checks above and Temporal all report bad input by throwing, so one answer covers them
    // all.
    throw new Failure(
      400,
      'INVALID_EVENT_TIME',
      'Choose valid start and end times. Repeated or skipped daylight-saving times need an exact UTC time instead.',
    )
  }
}

/** Stored times are accepted even if a clock change makes them ambiguous or skips them. New times have to be exact. */
function durationBetween(times: TimeFields, isChanged: (name: keyof TimeFields) => boolean): string {
  const { start, end, timeZone, allDay } = times
  const [from, to] = [start, end].map((time) => Temporal.PlainDateTime.from(time)) as [
    Temporal.PlainDateTime,
    Temporal.PlainDateTime,
  ]
  // This compares the times on the clock, without a zone. An end at 02:10 after a start at 02:50
  // is rejected even in an hour that clocks repeat. 3660 days and 23 hours still pass, 3661 days
  // do not.
  const span = from.until(to, { largestUnit: 'day' })
  if (from.year < 1 || to.year > 9998 || span.sign < 0 || span.days > MAX_EVENT_DAYS)
    throw new RangeError('Out of range.')
  if (allDay) {
    // The end of an all-day event is the midnight after its last day: 10 March to 11 March is P1D.
    // The same date twice would be an empty span and is rejected.
    const isMidnight = [start, end].every((time) => time.endsWith('T00:00:00'))
    if (!isMidnight || span.blank) throw new RangeError('Not whole days.')
    return span.toString()
  }
  // Floating events have no clock changes, so 10:00 until 12:30 on the next day is PT26H30M.
  if (!timeZone) return from.until(to, { largestUnit: 'hour' }).toString()
  if (!isZone(timeZone)) throw new RangeError('Unknown zone.')
  // A changed zone gives both times a new meaning, so both have to be exact then. If only the end
  // changes, a stored start in a repeated hour is still accepted.
  const [first, last] = (['start', 'end'] as const).map((name) =>
    toZonedTime(times[name], timeZone, isChanged(name) || isChanged('timeZone') ? 'exact' : 'compatible').toInstant(),
  ) as [Temporal.Instant, Temporal.Instant]
  // Elapsed time can differ from the clock: 22:00 until 06:00 in Berlin is PT7H on the night when
  // clocks go forward.
  const elapsed = first.until(last, { largestUnit: 'hour' })
  // The check of the clock times above does not cover this. If a stored start of 02:30 is skipped,
  // "compatible" in Temporal moves it to 03:30, which is after an end at 03:10.
  if (elapsed.sign < 0) throw new RangeError('Ends before it starts.')
  return elapsed.toString()
}

function descriptionMembers({ description }: JsonObject): JsonObject {
  // A missing description leaves the stored one and its content type alone. A submitted one
  // becomes plain text, whatever its type was before.
  if (description === undefined) return {}
  if (!isPlainText(description, 50_000)) throw invalid('Keep the description within 50,000 bytes.')
  return { description, descriptionContentType: 'text/plain' }
}

function locationMembers({ locations }: JsonObject, stored: JsonObject): JsonObject {
  if (locations === undefined) return {}
  if (!isLocationList(locations)) throw invalid('Check locations and remove empty entries.')
  const before = new Map(isObject(stored.locations) ? Object.entries(stored.locations) : [])
  // The editor does not show locations that only have coordinates.
  const others = [...before].filter(([, location]) => !isObject(location) || !locationName(location))
  // Locations that the editor hides count too, so an empty list from the editor does not remove
  // them.
  if (locations.length + others.length === 0) return { locations: null }
  const edited = locations.map(({ id, name, description }) => {
    const existing = before.get(id)
    // Starting from the stored location keeps members that the editor does not know, such as
    // coordinates.
    const location: JsonObject = isObject(existing) ? existing : { '@type': 'Location' }
    // Otherwise an event with a location without a description would change with every save.
    const isDescribed = description !== '' || 'description' in location
    return [
      id,
      {
        ...location,
        name: name === locationName(location) ? location.name : name.trim(),
        ...(isDescribed && { description }),
      },
    ]
  })
  // Edited locations come last, so one with the id of a hidden location replaces it.
  return { locations: Object.fromEntries([...others, ...edited]) }
}

export const FREQUENCIES = ['daily', 'weekly', 'monthly', 'yearly']

function ruleMembers({ repeat, scope, start, allDay }: JsonObject, stored: JsonObject): JsonObject {
  const { mode, interval, count } = objectOf(repeat) as Partial<
    Record<keyof RepeatChoice | 'interval' | 'count', unknown>
  >
  if (mode === 'keep') {
    const { recurrenceRule: rule } = stored
    const becomesAllDay = allDay === true && stored.showWithoutTime !== true
    // The stored rule only has to follow if the whole series gets another start or becomes
    // all-day. Changes to one occurrence leave it alone.
    if (scope !== 'series' || !isObject(rule) || (start === stored.start && !becomesAllDay)) return {}
    const adjusted = becomesAllDay ? ruleOfAllDaySeries(rule, stored.start) : rule
    return { recurrenceRule: moveRule(adjusted, String(stored.start), String(start)) }
  }
  if (mode === 'none') return { recurrenceRule: null }
  if (!FREQUENCIES.includes(mode as string)) throw new Failure(400, 'INVALID_REPEAT', 'Choose a repeat pattern.')
  // A series without a set number of occurrences needs an explicit null as `count`. Leaving it out
  // is rejected.
  if (!isWholeNumber(interval, 1, 365) || (count !== null && !isWholeNumber(count, 1, 1000)))
    throw new Failure(400, 'INVALID_REPEAT', 'Choose a valid repeat interval and count.')
  // The new rule has only these members. Weekdays or an end date of the stored rule are not
  // carried over.
  return { recurrenceRule: { frequency: mode, interval, ...(count !== null && { count }) } }
}

/** The rule of a series that becomes all-day. It has no times, and now ends on the day of its last occurrence. */
function ruleOfAllDaySeries(
  { byHour: _, byMinute: __, bySecond: ___, ...rule }: JsonObject,
  start: unknown,
): JsonObject {
  if (!isLocalTime(rule.until)) return rule
  // Subtracting the time of the start finds the day of the last occurrence. For a series at 10:00,
  // an `until` of 20 March 10:00 stays on 20 March, but 20 March 08:00 becomes 19 March, as the
  // occurrence on the 20th was already too late.
  const time = localTime(start).toPlainTime().since('00:00')
  return { ...rule, until: `${localTime(rule.until).subtract(time).toPlainDate()}T00:00:00` }
}

/**
 * Exceptions are kept if a series only gets another time, weekday or end. If its rule or time zone changes, they are
 * removed, which the user has to allow.
 */
function overrideMembers(action: JsonObject, stored: JsonObject, desired: JsonObject): JsonObject {
  if (Object.keys(overridesOf(stored)).length === 0) return {}
  const isSameRule =
    (isObject(action.repeat) && action.repeat.mode === 'keep') ||
    differInEndAlone(stored.recurrenceRule, desired.recurrenceRule)
  // Missing stored members count as their defaults, so an event without `showWithoutTime` does not
  // look changed.
  const isSameKind =
    isSameRule &&
    desired.timeZone === (stored.timeZone ?? null) &&
    desired.showWithoutTime === (stored.showWithoutTime ?? false)
  if (isSameKind && action.clearOverrides !== true) return {}
  const hasNewRule = 'recurrenceRule' in desired && !same(desired.recurrenceRule, stored.recurrenceRule)
  const hasNewTime =
    desired.start !== stored.start ||
    desired.timeZone !== (stored.timeZone ?? null) ||
    desired.showWithoutTime !== (stored.showWithoutTime ?? false)
  // `clearOverrides` is a permission and not an order. If neither the rule nor the times of the
  // series change, the exceptions stay even if it is set.
  if (!hasNewRule && (action.scope !== 'series' || !hasNewTime)) return {}
  if (action.clearOverrides !== true)
    throw new Failure(
      400,
      'EVENT_EXCEPTIONS',
      'Changing this series timing or repeat pattern requires clearing its existing exceptions.',
    )
  return { recurrenceOverrides: null }
}

function reminderMembers({ reminder, scope }: JsonObject, stored: JsonObject): JsonObject {
  const fields = reminderFields(reminder)
  // No fields means that the reminders stay as they are. For a whole series, the fields are used
  // unchanged.
  if (scope !== 'occurrence' || Object.keys(fields).length === 0) return fields
  // An occurrence can only have alerts of its own. It is refused if the stored event or the new
  // choice uses the default alerts.
  if (stored.useDefaultAlerts || fields.useDefaultAlerts) throw defaultsForSeriesOnly()
  return { alerts: fields.alerts }
}
