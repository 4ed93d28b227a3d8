/*
 * Writes calendar events as iCalendar text. The main function collects a flat list of lines: the
 * calendar header, a component for the event itself, one for each override that really changes an
 * occurrence, and one for each separately passed exception. Only at the end are long lines folded
 * and joined. Overrides that are excluded or empty get no component; they become EXDATE and RDATE
 * lines of the event they belong to. Times go through one writer, which prefers the TZID noted in
 * the converted iCalendar properties and otherwise takes the time zone of the event.
 */
import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../shared/lib/json.ts'
import { recurrenceIdOfDay } from './occurrences.ts'
import { keptProperty } from './read-icalendar.ts'

/** Writes an event as other servers receive it by mail (RFC 5546): the series, followed by its exceptions. */
export function icalendarOf(
  content: JsonObject,
  method: string,
  now: number,
  dateExceptions: JsonObject[] = [],
): string {
  // If the content is itself a single occurrence, its `recurrenceId` becomes an extra line of the
  // first component.
  const { uid, timeZone, showWithoutTime, recurrenceId } = content
  const exceptions = Object.entries(overridesOf(content)).filter(
    ([, patch]) => !patch.excluded && Object.keys(patch).length > 0,
  )
  // An exception takes over only these members from the series. Everything else has to be in its
  // patch.
  const seriesMembers = { uid, timeZone, showWithoutTime }
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Tavro//Mail server//EN',
    `METHOD:${method}`,
    ...writeComponent(content, now, recurrenceId ? [writeTime('RECURRENCE-ID', recurrenceId, content)] : []),
    ...exceptions.flatMap(([recurrenceId, patch]) => {
      // Without a TZID of its own in the patch, the id is written in the time zone of the series.
      const recurrenceIdLine = writeTime(
        'RECURRENCE-ID',
        fileRecurrenceId(recurrenceId, content),
        content,
        tzidOf(patch, 'recurrenceId'),
      )
      // The patch comes last, so it can move the occurrence. With the id 2024-05-06T10:00:00 and a
      // patched start of 11:00, DTSTART says 110000, while RECURRENCE-ID still says 100000 and so
      // identifies the occurrence.
      return writeComponent({ start: recurrenceId, ...seriesMembers, ...patch }, now, [recurrenceIdLine])
    }),
    ...dateExceptions.flatMap((day) =>
      writeComponent(day, now, [writeTime('RECURRENCE-ID', recurrenceIdOfDay(day), day)]),
    ),
    'END:VCALENDAR',
    '',
  ]
  // A line of 150 characters becomes pieces of 72, 72 and 6. The lookahead avoids an empty
  // continuation after exactly 72, and the `u` flag keeps surrogate pairs together. The empty last
  // entry makes the text end with a line break.
  return lines.map((line) => line.replace(/.{72}(?=.)/gu, '$&\r\n ')).join('\r\n')
}

/**
 * Returns the recurrence id for the file. If an all-day exception had midnight in a time zone, its id is that time in
 * UTC.
 */
function fileRecurrenceId(recurrenceId: string, { showWithoutTime }: JsonObject): string {
  if (!showWithoutTime || recurrenceId.endsWith('T00:00:00')) return recurrenceId
  // Rounding finds the intended day on both sides of UTC: 2024-05-05T22:00:00 becomes May 6
  // (midnight at UTC+2), and so does 2024-05-06T05:00:00 (midnight at UTC-5).
  return Temporal.PlainDateTime.from(recurrenceId).round('day').toString({ smallestUnit: 'second' })
}

function writeComponent(event: JsonObject, now: number, extraLines: string[]): string[] {
  const name = event['@type'] === 'Task' ? 'VTODO' : 'VEVENT'
  const overrides = Object.entries(overridesOf(event))
  const excluded = overrides
    .filter(([, patch]) => patch.excluded)
    .map(([recurrenceId]) =>
      writeTime('EXDATE', recurrenceId, event, tzidOf(event, `recurrenceOverrides/${recurrenceId}`)),
    )
  // An empty patch changes nothing about its occurrence, so the date alone is enough.
  const added = overrides.filter(([, patch]) => Object.keys(patch).length === 0)
  return [
    `BEGIN:${name}`,
    `UID:${event.uid}`,
    `DTSTAMP:${compact(new Date(now).toISOString().slice(0, 19))}Z`,
    ...(event.start ? [writeTime('DTSTART', event.start, event, tzidOf(event, 'start'))] : []),
    ...(event.due ? [writeTime('DUE', event.due, event)] : []),
    ...(event.duration ? [`DURATION:${event.duration}`] : []),
    ...unconvertedTimes(event),
    ...(isObject(event.recurrenceRule) ? [`RRULE:${writeRule(event.recurrenceRule)}`] : []),
    ...excluded,
    ...added.map(([recurrenceId]) => writeTime('RDATE', recurrenceId, event)),
    ...extraLines,
    `SUMMARY:${escapeText(event.title)}`,
    ...(event.description ? [`DESCRIPTION:${escapeText(event.description)}`] : []),
    ...entriesOf(event.locations)
      .filter(([id, location], _, all) => id === event.mainLocationId || (all.length === 1 && !isComponent(location)))
      .map(([, { name: locationName }]) => `LOCATION:${escapeText(locationName)}`),
    ...(event.status ? [`STATUS:${String(event.status).toUpperCase()}`] : []),
    `SEQUENCE:${event.sequence ?? 0}`,
    ...(event.organizerCalendarAddress ? [`ORGANIZER:${event.organizerCalendarAddress}`] : []),
    ...entriesOf(event.participants).map(([key, guest]) => attendeeLine(key, guest)),
    `END:${name}`,
  ]
}

/** Whether a location is written as VLOCATION. */
const isComponent = ({ description, iCalendar }: JsonObject) =>
  Boolean(description) || objectOf(iCalendar).name === 'vlocation'

/** The times that Stalwart can't convert, as in the original file. */
function unconvertedTimes(event: JsonObject): string[] {
  // The empty object keeps the event's own time zone and all-day flag out of these lines. Only the
  // TZID kept with the property counts.
  return ['dtstart', 'dtend', 'exdate'].flatMap((name) => {
    const [, parameters, , value] = keptProperty(event, name) ?? []
    return value ? [writeTime(name.toUpperCase(), value, {}, parameters?.tzid)] : []
  })
}

function attendeeLine(
  key: string,
  { calendarAddress, name, participationStatus, expectReply, roles }: JsonObject,
): string {
  // Quotes are removed from the name because a quoted parameter value can't contain any. ROLE is
  // written even for a guest without roles, as required.
  const parameters = [
    `JSID=${key}`,
    ...(name ? [`CN="${String(name).replaceAll('"', '')}"`] : []),
    ...(participationStatus ? [`PARTSTAT=${String(participationStatus).toUpperCase()}`] : []),
    ...(expectReply ? ['RSVP=TRUE'] : []),
    `ROLE=${trueKeys(roles).includes('optional') ? 'OPT-PARTICIPANT' : 'REQ-PARTICIPANT'}`,
  ]
  return `ATTENDEE;${parameters.join(';')}:${calendarAddress}`
}

const entriesOf = (map: unknown) => (isObject(map) ? (Object.entries(map) as [string, JsonObject][]) : [])
const compact = (time: string) => time.replace(/[-:]/g, '')
/**
 * Line breaks are replaced last. Otherwise the backslash of their escape sequence would be
 * doubled.
 */
const escapeText = (text: unknown) =>
  String(text ?? '')
    .replace(/[\\,;]/g, '\\$&')
    .replaceAll('\n', '\\n')

function writeTime(
  name: string,
  time: unknown,
  { timeZone, showWithoutTime }: JsonObject,
  tzid: unknown = timeZone,
): string {
  // An all-day event has only a date, so any TZID is dropped: 2024-05-06T00:00:00 becomes
  // 20240506.
  if (showWithoutTime) return `${name};VALUE=DATE:${compact(String(time)).slice(0, 8)}`
  // Unquoted, these characters would end the parameter or its value too early.
  const quoted = /[:;,]/.test(String(tzid)) ? `"${tzid}"` : tzid
  return `${name}${tzid ? `;TZID=${quoted}` : ''}:${compact(String(time))}`
}

/** Returns the TZID that the original file has for a time. */
function tzidOf({ iCalendar }: JsonObject, name: string): unknown {
  const converted = objectOf(objectOf(iCalendar).convertedProperties)
  const { parameters } = objectOf(converted[name])
  // Undefined makes the caller's default apply, which is the time zone of the event.
  return isObject(parameters) ? parameters.tzid : undefined
}

const RULE_PARTS: Record<string, string> = {
  frequency: 'FREQ',
  interval: 'INTERVAL',
  count: 'COUNT',
  until: 'UNTIL',
  firstDayOfWeek: 'WKST',
  byDay: 'BYDAY',
  byMonth: 'BYMONTH',
  byMonthDay: 'BYMONTHDAY',
  byYearDay: 'BYYEARDAY',
  byWeekNo: 'BYWEEKNO',
  byHour: 'BYHOUR',
  byMinute: 'BYMINUTE',
  bySecond: 'BYSECOND',
  bySetPosition: 'BYSETPOS',
}

/**
 * Keeps the order of the rule's members. A weekly rule with interval 2 on Monday becomes
 * FREQ=WEEKLY;INTERVAL=2;BYDAY=MO.
 */
export function writeRule(rule: JsonObject): string {
  return Object.entries(rule)
    .filter(([name]) => Object.hasOwn(RULE_PARTS, name))
    .map(([name, value]) => `${RULE_PARTS[name]}=${name === 'until' ? compact(String(value)) : writeValue(value)}`)
    .join(';')
}

/**
 * Calls itself for lists. The last Friday, with `nthOfPeriod` -1 and day `fr`, becomes -1FR.
 */
function writeValue(value: unknown): string {
  if (Array.isArray(value)) return value.map(writeValue).join(',')
  return (isObject(value) ? `${value.nthOfPeriod ?? ''}${value.day}` : String(value)).toUpperCase()
}
