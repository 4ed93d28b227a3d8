import { isNonEmptyString } from '../../shared/lib/json.ts'

/** The format of a local time. It may still be a day that doesn't exist. */
export const LOCAL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/
const LAST_YEAR = 9999
const MAX_ZONE_LENGTH = 100

/**
 * Parses a local time of JSCalendar, such as "2031-03-03T10:00:00". Throws for other formats and for days that don't
 * exist. `Temporal` alone would also accept leap seconds, fractions and a zone after the time.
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

export function formatLocalTime(time: Temporal.PlainDateTime | Temporal.ZonedDateTime): string {
  return (time instanceof Temporal.ZonedDateTime ? time.toPlainDateTime() : time).toString({ smallestUnit: 'second' })
}

/** The current time in UTC, in the format of JSCalendar. */
export function utcNow(): string {
  return Temporal.Now.instant().toString({ smallestUnit: 'second' })
}

/** Whether a value is the name of a zone in the time-zone database. An offset such as "+02:00" is not. */
export function isZone(value: unknown): value is string {
  if (!isNonEmptyString(value, MAX_ZONE_LENGTH) || !/^[A-Za-z]/.test(value)) return false
  try {
    return new Temporal.ZonedDateTime(0n, value) !== undefined
  } catch {
    return false
  }
}

/** Returns the same name for all aliases of a zone, such as "Asia/Calcutta" and "Asia/Kolkata". */
export function canonicalZone(zone: string): string | undefined {
  try {
    return new Intl.DateTimeFormat('en', { timeZone: zone }).resolvedOptions().timeZone
  } catch {
    return undefined
  }
}

/**
 * Returns a local time in its zone. When clocks change, a time can exist twice or not at all. Then "compatible" takes
 * the earlier one, or an hour later. "exact" throws, which is for times that a user has entered.
 */
export function toZonedTime(time: unknown, zone: string, rule: 'compatible' | 'exact' = 'compatible') {
  const disambiguation = rule === 'exact' ? 'reject' : 'compatible'
  return localTime(time).toZonedDateTime(zone, { disambiguation })
}

/** Whether a local time exists twice or not at all, because clocks change. */
export function isRepeatedOrSkipped(time: unknown, zone: unknown): boolean {
  if (!isLocalTime(time) || !isZone(zone)) return false
  const [earlier, later] = (['earlier', 'later'] as const).map((disambiguation) =>
    localTime(time).toZonedDateTime(zone, { disambiguation }),
  )
  return !earlier!.equals(later!)
}

/** Converts a local time from one zone to another. */
export function changeZone(time: unknown, from: string, to: string, rule?: 'compatible' | 'exact'): string {
  return formatLocalTime(toZonedTime(time, from, rule).withTimeZone(to))
}

const MONTHS_TO_COMPARE = 12

/** Whether two zones have the same UTC offset in each month of the year that follows. */
export function haveSameOffsets(one: string, other: string, near: string): boolean {
  const times = Array.from({ length: MONTHS_TO_COMPARE }, (_, index) => localTime(near).add({ months: index }))
  return times.every((time) => time.toZonedDateTime(one).offset === time.toZonedDateTime(other).offset)
}

/** Returns the local times that a zone skips between two times, such as the hour lost in spring. */
export function timeGaps(zone: string, from: string, to: string): { from: string; to: string }[] {
  const gaps: { from: string; to: string }[] = []
  for (
    let transition = toZonedTime(from, zone).getTimeZoneTransition('next');
    transition;
    transition = transition.getTimeZoneTransition('next')
  ) {
    // Later years have more digits, so their texts can't be compared.
    if (transition.year > LAST_YEAR) break
    const gapStart = formatLocalTime(transition.subtract({ seconds: 1 }).toPlainDateTime().add({ seconds: 1 }))
    if (gapStart > to) break
    if (gapStart < formatLocalTime(transition)) gaps.push({ from: gapStart, to: formatLocalTime(transition) })
  }
  return gaps
}
