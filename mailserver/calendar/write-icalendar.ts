import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../shared/lib/json.ts'
import { dayNamed } from './occurrences.ts'

/** An event as other servers get it by mail (RFC 5546): the series, and each changed date beside it. */
export function icalendarOf(content: JsonObject, method: string, now: number, days: JsonObject[] = []): string {
  const { uid, timeZone, showWithoutTime, recurrenceId } = content
  const dates = Object.entries(overridesOf(content)).filter(
    ([, patch]) => !patch.excluded && Object.keys(patch).length > 0,
  )
  const inSeries = { uid, timeZone, showWithoutTime }
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Tavro//Mail server//EN',
    `METHOD:${method}`,
    ...component(content, now, recurrenceId ? [timeLine('RECURRENCE-ID', recurrenceId, content)] : []),
    ...dates.flatMap(([date, patch]) => {
      const named = timeLine('RECURRENCE-ID', ownName(date, content), content, tzidOf(patch, 'recurrenceId'))
      return component({ start: date, ...inSeries, ...patch }, now, [named])
    }),
    ...days.flatMap((day) => component(day, now, [timeLine('RECURRENCE-ID', dayNamed(day), day)])),
    'END:VCALENDAR',
    '',
  ]
  return lines.map((line) => line.replace(/.{72}(?=.)/gu, '$&\r\n ')).join('\r\n')
}

/** The file goes on to name a day by its midnight in some zone; here it is known by that moment in UTC. */
function ownName(date: string, { showWithoutTime }: JsonObject): string {
  if (!showWithoutTime || date.endsWith('T00:00:00')) return date
  return Temporal.PlainDateTime.from(date).round('day').toString({ smallestUnit: 'second' })
}

function component(event: JsonObject, now: number, more: string[]): string[] {
  const name = event['@type'] === 'Task' ? 'VTODO' : 'VEVENT'
  const overrides = Object.entries(overridesOf(event))
  const excluded = overrides
    .filter(([, patch]) => patch.excluded)
    .map(([date]) => timeLine('EXDATE', date, event, tzidOf(event, `recurrenceOverrides/${date}`)))
  const added = overrides.filter(([, patch]) => Object.keys(patch).length === 0)
  return [
    `BEGIN:${name}`,
    `UID:${event.uid}`,
    `DTSTAMP:${compact(new Date(now).toISOString().slice(0, 19))}Z`,
    ...(event.start ? [timeLine('DTSTART', event.start, event, tzidOf(event, 'start'))] : []),
    ...(event.due ? [timeLine('DUE', event.due, event)] : []),
    ...(event.duration ? [`DURATION:${event.duration}`] : []),
    ...(isObject(event.recurrenceRule) ? [`RRULE:${ruleText(event.recurrenceRule)}`] : []),
    ...excluded,
    ...added.map(([date]) => timeLine('RDATE', date, event)),
    ...more,
    `SUMMARY:${escaped(event.title)}`,
    ...(event.description ? [`DESCRIPTION:${escaped(event.description)}`] : []),
    ...entriesOf(event.locations)
      .slice(0, 1)
      .map(([, { name: place }]) => `LOCATION:${escaped(place)}`),
    ...(event.status ? [`STATUS:${String(event.status).toUpperCase()}`] : []),
    `SEQUENCE:${event.sequence ?? 0}`,
    ...(event.organizerCalendarAddress ? [`ORGANIZER:${event.organizerCalendarAddress}`] : []),
    ...entriesOf(event.participants).map(([key, guest]) => attendeeLine(key, guest)),
    `END:${name}`,
  ]
}

function attendeeLine(
  key: string,
  { calendarAddress, name, participationStatus, expectReply, roles }: JsonObject,
): string {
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
const escaped = (text: unknown) =>
  String(text ?? '')
    .replace(/[\\,;]/g, '\\$&')
    .replaceAll('\n', '\\n')

function timeLine(
  name: string,
  time: unknown,
  { timeZone, showWithoutTime }: JsonObject,
  tzid: unknown = timeZone,
): string {
  if (showWithoutTime) return `${name};VALUE=DATE:${compact(String(time)).slice(0, 8)}`
  const quoted = /[:;,]/.test(String(tzid)) ? `"${tzid}"` : tzid
  return `${name}${tzid ? `;TZID=${quoted}` : ''}:${compact(String(time))}`
}

/** How the file that an event came from names the zone of one of its times. */
function tzidOf({ iCalendar }: JsonObject, name: string): unknown {
  const forms = asObject(asObject(iCalendar).convertedProperties)
  const { parameters } = asObject(forms[name])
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

export function ruleText(rule: JsonObject): string {
  return Object.entries(rule)
    .filter(([name]) => Object.hasOwn(RULE_PARTS, name))
    .map(([name, value]) => `${RULE_PARTS[name]}=${name === 'until' ? compact(String(value)) : valueText(value)}`)
    .join(';')
}

function valueText(value: unknown): string {
  if (Array.isArray(value)) return value.map(valueText).join(',')
  return (isObject(value) ? `${value.nthOfPeriod ?? ''}${value.day}` : String(value)).toUpperCase()
}
