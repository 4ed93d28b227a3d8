import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { inZone, localTime, stamp } from '../local-time.ts'

/** When a series happens, as far as it says what the times of its rule mean. */
export interface SeriesTime {
  allDay: boolean
  /** Nothing for a series that follows the clock wherever one is. */
  timeZone?: string
}

const FREQUENCIES = ['YEARLY', 'MONTHLY', 'WEEKLY', 'DAILY', 'HOURLY', 'MINUTELY', 'SECONDLY']
const WEEKDAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU']

type Part = (value: string, series: SeriesTime) => [name: string, value: unknown]

const PARTS: Record<string, Part> = {
  FREQ: (value) => ['frequency', oneOf(FREQUENCIES, value).toLowerCase()],
  INTERVAL: (value) => ['interval', within(value, 1, Number.MAX_SAFE_INTEGER)],
  COUNT: (value) => ['count', within(value, 1, Number.MAX_SAFE_INTEGER)],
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
  // What holds without them too.
  RSCALE: (value) => ['rscale', oneOf(['GREGORIAN'], value).toLowerCase()],
  SKIP: (value) => ['skip', oneOf(['OMIT'], value).toLowerCase()],
}

/** An RRULE of iCalendar (RFC 5545) as a JSCalendar rule. Throws for one that it does not understand in full. */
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
    const read = Object.hasOwn(PARTS, name) ? PARTS[name] : undefined
    if (!read) throw new RangeError(`Unknown part ${name} of a recurrence rule.`)
    return read(value, series)
  })
  return { '@type': 'RecurrenceRule', ...Object.fromEntries(members) }
}

/**
 * A time of iCalendar on the clock of a series, "20250310T090000Z" or, for all-day ones, "20250310". `zone` is what the
 * file names beside it. Throws where it is not clear which time is meant.
 */
export function icalendarTime(value: string, { allDay, timeZone }: SeriesTime, zone?: string): string {
  const [, year, month, day, time, utc] = /^(\d{4})(\d\d)(\d\d)(?:T(\d{6})(Z?))?$/.exec(value) ?? []
  const hasTime = time !== undefined
  if (!year || (allDay && hasTime && !/^0+$/.test(time)) || (!allDay && !hasTime) || (utc && zone))
    throw new RangeError('Not a time of this series.')
  const clock = hasTime ? time.replace(/(..)(..)(..)/, '$1:$2:$3') : '00:00:00'
  const local = stamp(localTime(`${year}-${month}-${day}T${clock}`))
  const from = utc ? 'UTC' : zone
  if (!from || allDay) return local
  if (!timeZone) throw new RangeError('A time with a zone in a series without one.')
  return inZone(local, from, timeZone, 'exact')
}

function oneOf(known: string[], value: string): string {
  if (!known.includes(value)) throw new RangeError(`Unknown ${value} in a recurrence rule.`)
  return value
}

function within(value: string, least: number, most: number): number {
  const number = /^[+-]?\d+$/.test(value) ? Number(value) : Number.NaN
  if (!(number >= least && number <= most) || (number === 0 && least < 0))
    throw new RangeError(`${value} is out of range in a recurrence rule.`)
  return number
}

function numbers(value: string, least: number, most: number): number[] {
  return value.split(',').map((one) => within(one, least, most))
}

function weekday(value: string): JsonObject {
  const [, nth = '', day = ''] = /^([+-]?\d+)?([A-Z]{2})$/.exec(value) ?? []
  const place = nth ? { nthOfPeriod: within(nth, -53, 53) } : {}
  return { '@type': 'NDay', day: oneOf(WEEKDAYS, day).toLowerCase(), ...place }
}

/** A JSCalendar rule as an RRULE; `until` in the way in which the series writes its times. */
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
  return (object(value) ? `${value.nthOfPeriod ?? ''}${value.day}` : String(value)).toUpperCase()
}
