import { text } from '../../shared/lib/json.ts'

/** How a local time is written; the day may not exist. */
export const LOCAL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/
const LAST_YEAR = 9999
const LONGEST_ZONE = 100

/**
 * Reads a local time as calendars write them, "2031-03-03T10:00:00", or throws: exactly this form, and a day and a time
 * that exist. `Temporal` alone would take more: a leap second, a zone behind the time, a fraction.
 */
export function localTime(value: unknown): Temporal.PlainDateTime {
  if (typeof value === 'string' && LOCAL_TIME.test(value) && !value.endsWith('60'))
    return Temporal.PlainDateTime.from(value)
  throw new RangeError('Not a local time.')
}

export function isLocalTime(value: unknown): value is string {
  try {
    return localTime(value) !== undefined
  } catch {
    return false
  }
}

export function stamp(time: Temporal.PlainDateTime | Temporal.ZonedDateTime): string {
  return (time instanceof Temporal.ZonedDateTime ? time.toPlainDateTime() : time).toString({ smallestUnit: 'second' })
}

/** The moment that a change of progress is written with. */
export function utcNow(): string {
  return Temporal.Now.instant().toString({ smallestUnit: 'second' })
}

/** Whether the time-zone database knows a name. A mere offset such as "+02:00" is none. */
export function isZone(value: unknown): value is string {
  if (!text(value, LONGEST_ZONE) || !/^[A-Za-z]/.test(value)) return false
  try {
    return new Temporal.ZonedDateTime(0n, value) !== undefined
  } catch {
    return false
  }
}

/** The one name of a zone that has several, such as "Asia/Calcutta" and "Asia/Kolkata". */
export function zoneId(zone: string): string | undefined {
  try {
    return new Intl.DateTimeFormat('en', { timeZone: zone }).resolvedOptions().timeZone
  } catch {
    return undefined
  }
}

/**
 * Puts a time on the clock into a zone. Where the clock is put forward or back, a time that is only carried along takes
 * the earlier of two, or moves on by the hour that is missing; one that somebody has chosen must be exact, else this
 * throws.
 */
export function placed(time: unknown, zone: string, rule: 'compatible' | 'exact' = 'compatible') {
  const disambiguation = rule === 'exact' ? 'reject' : 'compatible'
  return localTime(time).toZonedDateTime(zone, { disambiguation })
}

/** The same moment on the clock of another zone. */
export function inZone(time: unknown, from: string, to: string, rule?: 'compatible' | 'exact'): string {
  return stamp(placed(time, from, rule).withTimeZone(to))
}

const MONTHS = 12

/** Whether the clocks of two zones agree from month to month in the year after a time. */
export function agree(one: string, other: string, near: string): boolean {
  const times = Array.from({ length: MONTHS }, (_, index) => localTime(near).add({ months: index }))
  return times.every((time) => time.toZonedDateTime(one).offset === time.toZonedDateTime(other).offset)
}

/** Which times the clock skips in a zone, from one time to another. */
export function skippedTimes(zone: string, from: string, to: string): { from: string; to: string }[] {
  const skipped: { from: string; to: string }[] = []
  for (let next = placed(from, zone).getTimeZoneTransition('next'); next; next = next.getTimeZoneTransition('next')) {
    // Later ones are written otherwise, and do not compare as texts.
    if (next.year > LAST_YEAR) break
    const before = stamp(next.subtract({ seconds: 1 }).toPlainDateTime().add({ seconds: 1 }))
    if (before > to) break
    if (before < stamp(next)) skipped.push({ from: before, to: stamp(next) })
  }
  return skipped
}
