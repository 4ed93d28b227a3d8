import type { EventEditorFields, EventLocation, RepeatChoice } from '../../../shared/calendar/calendar.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object, trueKeys, whole } from '../../../shared/lib/json.ts'
import { plainLine, plainText } from '../../../shared/lib/plain-text.ts'
import { type Check, isBoolean, listOf, nullable, oneOf, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { reminderFields, reminderSummary, seriesDefaults } from '../entries/calendar-alerts.ts'
import { lengthOf } from '../entries/calendar-records.ts'
import { attendeeView } from '../guests/calendar-attendees.ts'
import { isLocalTime, isZone, localTime, placed, stamp } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { differInEndAlone, movedRule } from '../recurrence/moved-rule.ts'

const LONGEST_EVENT = 3660
const MOST_CALENDARS = 100
const MOST_LOCATIONS = 50

const textOr = (value: unknown, usual: string) => (typeof value === 'string' && value !== '' ? value : usual)

/** Each row of blanks is looked at once, however long it is. */
const inOneLine = (text: string, between: string) => text.replace(/(?<!\s)\s*[\r\n]+\s*/g, between)

/** Other programs write titles of more than one line. */
export const shownTitle = ({ title }: JsonObject) => inOneLine(textOr(title, ''), ' ')

/** Phones write a place and its address in lines of their own. */
const shownPlace = ({ name }: JsonObject) => inOneLine(textOr(name, ''), ', ')

/** An event, or one date of a series, as the editor shows it. */
export function editable(event: JsonObject): EventEditorFields {
  return {
    attendees: attendeeView(event),
    title: shownTitle(event),
    start: textOr(event.start, ''),
    end: endOf(event),
    timeZone: typeof event.timeZone === 'string' ? event.timeZone : null,
    allDay: event.showWithoutTime === true,
    calendarIds: trueKeys(event.calendarIds).sort(),
    description: textOr(event.description, ''),
    descriptionContentType: textOr(event.descriptionContentType, 'text/plain'),
    locations: Object.entries(object(event.locations) ? event.locations : {}).flatMap(([id, place]) =>
      object(place) && shownPlace(place)
        ? [{ id, name: shownPlace(place), description: textOr(place.description, '') }]
        : [],
    ),
    privacy: textOr(event.privacy, 'public'),
    freeBusyStatus: textOr(event.freeBusyStatus, 'busy'),
    status: textOr(event.status, 'confirmed'),
    isDraft: event.isDraft === true,
    reminder: { mode: 'keep' },
    reminderSummary: reminderSummary(event),
    repeat: { mode: 'keep' },
    recurrenceRule: object(event.recurrenceRule) ? event.recurrenceRule : null,
    hasOverrides: Object.keys(overridesOf(event)).length > 0,
  }
}

/** Days are days of the calendar, hours are elapsed time: a meeting of an hour ends an hour later on any day. */
function endOf(event: JsonObject): string {
  const { start, timeZone, showWithoutTime } = event
  try {
    const zone = showWithoutTime === true || !timeZone ? 'UTC' : String(timeZone)
    return stamp(placed(start, zone).add(String(lengthOf(event))))
  } catch {
    return ''
  }
}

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

export const isTitle = (value: unknown): value is string => plainLine(value, 1000) && value.trim() !== ''
export const isUnique = (list: unknown[]) => new Set(list).size === list.length
/** The calendars that an event or a task is to be in. */
export const isCalendarList: Check<string[]> = (value): value is string[] =>
  listOf(isCalendarId, MOST_CALENDARS)(value) && value.length > 0 && isUnique(value)

const hasBasics = record<BasicFields>({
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
const isPlace = record<EventLocation>({
  id: isCalendarId,
  name: (value): value is string => plainText(value, 1000) && value.trim() !== '',
  description: (value): value is string => plainText(value, 5000),
})
const isPlaceList = (value: unknown): value is EventLocation[] =>
  listOf(isPlace, MOST_LOCATIONS)(value) && isUnique(value.map(({ id }) => id))

/** The members that an event should have, as the editor sent them; `stored` is the event or date before, if any. */
export function eventFields(action: JsonObject, stored: JsonObject = {}): JsonObject {
  if (!hasBasics(action)) throw invalid('Enter a title, dates and at least one calendar.')
  const { title, allDay, calendarIds } = action
  const before = editable(stored)
  const times = timeMembers(action, before)
  if (!hasStatus(action)) throw invalid('Check the event visibility and status.')
  const { privacy, freeBusyStatus, status, isDraft } = action
  const desired = {
    title: title === before.title ? stored.title : title.trim(),
    ...times,
    showWithoutTime: allDay,
    calendarIds: Object.fromEntries(calendarIds.map((id) => [id, true])),
    ...{ privacy, freeBusyStatus, status, isDraft },
    ...descriptionMembers(action),
    ...locationMembers(action, stored),
  }
  const rule = ruleMembers(action, stored)
  return {
    ...desired,
    ...rule,
    ...clearedOverrides(action, stored, { ...desired, ...rule }),
    ...reminderOf(action, stored),
  }
}

const invalid = (message: string) => new Failure(400, 'INVALID_EVENT', message)

function timeMembers(action: JsonObject & BasicFields, before: EventEditorFields): JsonObject {
  const { start, end, timeZone, allDay } = action
  try {
    if (!isLocalTime(start) || !isLocalTime(end)) throw new RangeError('Not a local time.')
    const times = { start, end, timeZone: timeZone || null, allDay }
    const isChanged = (['start', 'end', 'timeZone', 'allDay'] as const).some((name) => times[name] !== before[name])
    // Other programs leave a zone at all-day events, where it means nothing. Taking it out would look like a new time.
    const ofDay = before.allDay ? before.timeZone : null
    return { start, duration: durationOf(times, isChanged), timeZone: allDay ? ofDay : times.timeZone }
  } catch {
    throw new Failure(
      400,
      'INVALID_EVENT_TIME',
      'Choose valid start and end times. Repeated or skipped daylight-saving times need an exact UTC time instead.',
    )
  }
}

/** A time that is stored already is kept, even where the clock has it twice or not at all; a new one has to be exact. */
function durationOf({ start, end, timeZone, allDay }: TimeFields, isChanged: boolean): string {
  const [from, to] = [start, end].map((time) => Temporal.PlainDateTime.from(time)) as [
    Temporal.PlainDateTime,
    Temporal.PlainDateTime,
  ]
  const span = from.until(to, { largestUnit: 'day' })
  if (from.year < 1 || to.year > 9998 || span.sign < 0 || span.days > LONGEST_EVENT)
    throw new RangeError('Out of range.')
  if (allDay) {
    const isWhole = [start, end].every((time) => time.endsWith('T00:00:00'))
    if (!isWhole || span.blank) throw new RangeError('Not whole days.')
    return span.toString()
  }
  if (!timeZone) return from.until(to, { largestUnit: 'hour' }).toString()
  if (!isZone(timeZone)) throw new RangeError('Unknown zone.')
  const [first, last] = [start, end].map((time) =>
    placed(time, timeZone, isChanged ? 'exact' : 'compatible').toInstant(),
  ) as [Temporal.Instant, Temporal.Instant]
  const elapsed = first.until(last, { largestUnit: 'hour' })
  if (elapsed.sign < 0) throw new RangeError('Ends before it starts.')
  return elapsed.toString()
}

function descriptionMembers({ description }: JsonObject): JsonObject {
  if (description === undefined) return {}
  if (!plainText(description, 50_000)) throw invalid('Keep the description within 50,000 bytes.')
  return { description, descriptionContentType: 'text/plain' }
}

function locationMembers({ locations }: JsonObject, stored: JsonObject): JsonObject {
  if (locations === undefined) return {}
  if (!isPlaceList(locations)) throw invalid('Check locations and remove empty entries.')
  const before = new Map(object(stored.locations) ? Object.entries(stored.locations) : [])
  // A mere point on the map is not shown in the editor.
  const others = [...before].filter(([, place]) => !object(place) || !shownPlace(place))
  if (locations.length + others.length === 0) return { locations: null }
  const places = locations.map(({ id, name, description }) => {
    const found = before.get(id)
    const place: JsonObject = object(found) ? found : { '@type': 'Location' }
    // Without this an event whose place nobody described would change with every save.
    const isDescribed = description !== '' || 'description' in place
    return [
      id,
      { ...place, name: name === shownPlace(place) ? place.name : name.trim(), ...(isDescribed && { description }) },
    ]
  })
  return { locations: Object.fromEntries([...others, ...places]) }
}

export const FREQUENCIES = ['daily', 'weekly', 'monthly', 'yearly']

function ruleMembers({ repeat, scope, start, allDay }: JsonObject, stored: JsonObject): JsonObject {
  const { mode, interval, count } = (object(repeat) ? repeat : {}) as Partial<
    Record<keyof RepeatChoice | 'interval' | 'count', unknown>
  >
  if (mode === 'keep') {
    const { recurrenceRule: rule } = stored
    const isNowOfDays = allDay === true && stored.showWithoutTime !== true
    if (scope !== 'series' || !object(rule) || (start === stored.start && !isNowOfDays)) return {}
    const kept = isNowOfDays ? endingOnDay(rule, stored.start) : rule
    return { recurrenceRule: movedRule(kept, String(stored.start), String(start)) }
  }
  if (mode === 'none') return { recurrenceRule: null }
  if (!FREQUENCIES.includes(mode as string)) throw new Failure(400, 'INVALID_REPEAT', 'Choose a repeat pattern.')
  if (!whole(interval, 1, 365) || (count !== null && !whole(count, 1, 1000)))
    throw new Failure(400, 'INVALID_REPEAT', 'Choose a valid repeat interval and count.')
  return { recurrenceRule: { frequency: mode, interval, ...(count !== null && { count }) } }
}

/** The rule of a series that had a time until now: the day of its last date is its end. */
function endingOnDay(rule: JsonObject, start: unknown): JsonObject {
  if (!isLocalTime(rule.until)) return rule
  const time = localTime(start).toPlainTime().since('00:00')
  return { ...rule, until: `${localTime(rule.until).subtract(time).toPlainDate()}T00:00:00` }
}

/** Exceptions go along to another time, weekday or end, but another pattern or zone has other dates. */
function clearedOverrides(action: JsonObject, stored: JsonObject, desired: JsonObject): JsonObject {
  if (Object.keys(overridesOf(stored)).length === 0) return {}
  const isSameRule =
    (object(action.repeat) && action.repeat.mode === 'keep') ||
    differInEndAlone(stored.recurrenceRule, desired.recurrenceRule)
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
  if (!hasNewRule && (action.scope !== 'series' || !hasNewTime)) return {}
  if (action.clearOverrides !== true)
    throw new Failure(
      400,
      'EVENT_EXCEPTIONS',
      'Changing this series timing or repeat pattern requires clearing its existing exceptions.',
    )
  return { recurrenceOverrides: null }
}

function reminderOf({ reminder, scope }: JsonObject, stored: JsonObject): JsonObject {
  const fields = reminderFields(reminder)
  if (scope !== 'occurrence' || Object.keys(fields).length === 0) return fields
  if (stored.useDefaultAlerts || fields.useDefaultAlerts) throw seriesDefaults()
  return { alerts: fields.alerts }
}
