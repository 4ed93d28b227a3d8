import { isoDateTime } from './calendar-dates.ts'

/** Returns the time zone of this device. */
export function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
}

/**
 * Returns the name of a time zone for the user. Computers at sea often use zones such as "Etc/GMT+2", which is two hours
 * behind GMT, not ahead.
 */
export function timeZoneName(zone: string): string {
  return zone.replace(/^Etc\/GMT([+-])(?=[1-9])/, (_, sign) => (sign === '+' ? 'GMT-' : 'GMT+'))
}

/**
 * Whether the time zone is UTC. Many programs store single events in UTC, whatever time zone they were created in. So
 * UTC isn't shown to the user.
 */
export function isUtc(timeZone: unknown): boolean {
  return timeZone === 'Etc/UTC' || timeZone === 'UTC'
}

/**
 * Returns the value of a date-and-time field for an instant, or an empty text if there is none. Like everything that
 * uses `Temporal`, call it after `loadTemporal`.
 */
export function localReplyDate(instant: string | null | undefined, timeZone: string): string {
  if (!instant) return ''
  const local = Temporal.Instant.from(instant).toZonedDateTimeISO(timeZone).toPlainDateTime()
  return isoDateTime(local)
}

/**
 * Returns the instant for the value of a date-and-time field. If the user hasn't changed the field, this is exactly the
 * original instant.
 */
export function utcReplyDate(text: string, timeZone: string, before?: string | null): string | null {
  if (!text) return null
  if (before && text === localReplyDate(before, timeZone)) return before
  try {
    const local = Temporal.PlainDateTime.from(text).toZonedDateTime(timeZone, { disambiguation: 'reject' })
    return local.toInstant().toString({ smallestUnit: 'second' })
  } catch {
    throw new Error('That time is missing or occurs twice when the clocks change. Choose another time.')
  }
}

/** Formats a date and time for the user's locale: "Feb 27, 2026, 9:30 AM". */
export function formatDateTime(moment: string | number | Date): string {
  return new Date(moment).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
}

/** Formats a time of day for the user's locale: "9:30 AM". */
export function formatTime(moment: number): string {
  return new Date(moment).toLocaleTimeString(undefined, { timeStyle: 'short' })
}
