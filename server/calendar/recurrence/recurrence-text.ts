import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { changeZone, formatLocalTime, localTime } from '../local-time.ts'

/** The properties of a series on which the meaning of times in its rule depends. */
export interface SeriesTime {
  allDay: boolean
  /** Undefined for a series that starts at the same local time everywhere. */
  timeZone?: string
}

const FREQUENCIES = ['YEARLY', 'MONTHLY', 'WEEKLY', 'DAILY', 'HOURLY', 'MINUTELY', 'SECONDLY']
const WEEKDAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU']

type Part = (value: string, series: SeriesTime) => [name: string, value: unknown]

const PARTS: Record<string, Part> = {
  FREQ: (value) => ['frequency', oneOf(FREQUENCIES, value).toLowerCase()],
  INTERVAL: (value) => ['interval', numberWithin(value, 1, Number.MAX_SAFE_INTEGER)],
  COUNT: (value) => ['count', numberWithin(value, 1, Number.MAX_SAFE_INTEGER)],
  UNTIL: (value, series) => ['until', icalendarTime(value, series)],
  WKST: (value) => ['firstDayOfWeek', oneOf(WEEKDAYS, value).toLowerCase()],
  BYDAY: (value) => ['byDay', value.split(',').map(weekday)],
  BYMONTH: (value) => ['byMonth', numbers(value, 1, 12).map(String)],
  BYMONTHDAY: (value) => ['byMonthDay', numbers(value, -31, 31)],
  BYYEARDAY: (value) => ['byYearDay', numbers(value, -366, 366)],
  BYWEEKNO: (value) => ['byWeekNo', numbers(value, -53, 53)],
  BYHOUR: (value) => ['byHour', numbers(value, 0, 23)],
  BYMINUTE: (value) => ['byMinute', numbers(value, 0, 59)],
  BYSECOND: (value) => ['bySecond', numbers(value, 0, 60)],
  BYSETPOS: (value) => ['bySetPosition', numbers(value, -366, 366)],
  // Only the values that are the default anyway.
  RSCALE: (value) => ['rscale', oneOf(['GREGORIAN'], value).toLowerCase()],
  SKIP: (value) => ['skip', oneOf(['OMIT'], value).toLowerCase()],
}

/** Converts an RRULE of iCalendar (RFC 5545) to a JSCalendar rule. Throws if any part of it is unknown. */
export function recurrenceFromText(text: string, series: SeriesTime): JsonObject {
  const parts = text
    .replaceAll(' ', '')
    .split(';')
    .filter((part) => part !== '')
    .map((part) => {
      const [, name = '', value = ''] = /^([A-Za-z]+)=(.+)$/.exec(part) ?? []
      return [name.toUpperCase(), value.toUpperCase()] as const
    })
  if (!parts.some(([name]) => name === 'FREQ') || new Set(parts.map(([name]) => name)).size !== parts.length)
    throw new RangeError('Not a recurrence rule.')
  const members = parts.map(([name, value]) => {
    const parse = Object.hasOwn(PARTS, name) ? PARTS[name] : undefined
    if (!parse) throw new RangeError(`Unknown part ${name} of a recurrence rule.`)
    return parse(value, series)
  })
  return { '@type': 'RecurrenceRule', ...Object.fromEntries(members) }
}

/**
 * Converts a time of iCalendar, such as "20250310T090000Z" or for all-day series "20250310", to a local time in the
 * zone of the series. `tzid` is the TZID parameter of the property. Throws if the time is ambiguous.
 */
export function icalendarTime(value: string, { allDay, timeZone }: SeriesTime, tzid?: string): string {
  const [, year, month, day, time, utc] = /^(\d{4})(\d\d)(\d\d)(?:T(\d{6})(Z?))?$/.exec(value) ?? []
  const hasTime = time !== undefined
  if (!year || (allDay && hasTime && !/^0+$/.test(time)) || (!allDay && !hasTime) || (utc && tzid))
    throw new RangeError('Not a time of this series.')
  const clock = hasTime ? time.replace(/(..)(..)(..)/, '$1:$2:$3') : '00:00:00'
  const local = formatLocalTime(localTime(`${year}-${month}-${day}T${clock}`))
  const from = utc ? 'UTC' : tzid
  if (!from || allDay) return local
  if (!timeZone) throw new RangeError('The series has no zone, but this time has one.')
  return changeZone(local, from, timeZone, 'exact')
}

function oneOf(allowed: string[], value: string): string {
  if (!allowed.includes(value)) throw new RangeError(`Unknown ${value} in a recurrence rule.`)
  return value
}

function numberWithin(value: string, min: number, max: number): number {
  const number = /^[+-]?\d+$/.test(value) ? Number(value) : Number.NaN
  if (!(number >= min && number <= max) || (number === 0 && min < 0))
    throw new RangeError(`${value} is out of range in a recurrence rule.`)
  return number
}

function numbers(value: string, min: number, max: number): number[] {
  return value.split(',').map((each) => numberWithin(each, min, max))
}

function weekday(value: string): JsonObject {
  const [, nth = '', day = ''] = /^([+-]?\d+)?([A-Z]{2})$/.exec(value) ?? []
  const nthOfPeriod = nth ? { nthOfPeriod: numberWithin(nth, -53, 53) } : {}
  return { '@type': 'NDay', day: oneOf(WEEKDAYS, day).toLowerCase(), ...nthOfPeriod }
}

/** Converts a JSCalendar rule to an RRULE. `untilText` writes its end like the other times of the series. */
export function textFromRecurrence(rule: JsonObject, untilText: (time: string) => string): string {
  const parts = Object.entries(RULE_NAMES).flatMap(([member, name]) => {
    const value = rule[member]
    if (value === undefined || value === null) return []
    return [`${name}=${member === 'until' ? untilText(String(value)) : partText(value)}`]
  })
  return parts.join(';')
}

const RULE_NAMES: Record<string, string> = {
  frequency: 'FREQ',
  interval: 'INTERVAL',
  count: 'COUNT',
  until: 'UNTIL',
  byMonth: 'BYMONTH',
  byWeekNo: 'BYWEEKNO',
  byYearDay: 'BYYEARDAY',
  byMonthDay: 'BYMONTHDAY',
  byDay: 'BYDAY',
  byHour: 'BYHOUR',
  byMinute: 'BYMINUTE',
  bySecond: 'BYSECOND',
  bySetPosition: 'BYSETPOS',
  firstDayOfWeek: 'WKST',
  rscale: 'RSCALE',
  skip: 'SKIP',
}

function partText(value: unknown): string {
  if (Array.isArray(value)) return value.map(partText).join()
  return (isObject(value) ? `${value.nthOfPeriod ?? ''}${value.day}` : String(value)).toUpperCase()
}
