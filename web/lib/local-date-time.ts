import { isoDateTime } from './calendar-dates.ts'
/** The time zone that this device is set to. */
export function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
}

/**
 * What a date-and-time field shows for an instant; an absent one gives the empty text. Like everything that reads
 * `Temporal`, call it after `loadTemporal`.
 */
export function localReplyDate(instant: string | null | undefined, timeZone: string): string {
  if (!instant) return ''
  const local = Temporal.Instant.from(instant).toZonedDateTimeISO(timeZone).toPlainDateTime()
  return isoDateTime(local)
}

/** The instant that a date-and-time field means. A field left as it was gives back the very instant it was filled from. */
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

/** A moment as the user's own calendar and clock show it: "Feb 27, 2026, 9:30 AM". */
export function formatDateTime(moment: string | number | Date): string {
  return new Date(moment).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
}

/** The time of day of a moment that is near: "9:30 AM". */
export function formatTime(moment: number): string {
  return new Date(moment).toLocaleTimeString(undefined, { timeStyle: 'short' })
}
