import type { JsonObject } from '../../../shared/lib/json.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { convertedProperties } from '../entries/file-form.ts'
import { isZone, toZonedTime } from '../local-time.ts'

/**
 * Whether an event would end at another time if its duration had hours instead of days. Stalwart returns 24 hours until
 * the end in the file as a day. But a day is a calendar day (RFC 8984, section 1.4.6), which is longer or shorter when
 * clocks change.
 */
export function mayHaveElapsedDays(event: JsonObject): boolean {
  const { start, duration, timeZone, showWithoutTime } = event
  if (event['@type'] === 'Task' || showWithoutTime === true || !isZone(timeZone) || isSeries(event)) return false
  if (!/^P\d+[DW]/.test(String(duration))) return false
  const from = toZonedTime(start, timeZone)
  return !from.add(String(duration)).equals(from.add(inHours(duration)))
}

/** Returns an event with the duration until its end in the file. `iCalendar` is its file form. */
export function withElapsedDuration(event: JsonObject, iCalendar = event.iCalendar): JsonObject {
  const { duration } = convertedProperties({ iCalendar }) as { duration?: JsonObject }
  if (duration?.name !== 'dtend' || !mayHaveElapsedDays(event)) return event
  return { ...event, duration: inHours(event.duration).toString() }
}

const inHours = (duration: unknown) =>
  Temporal.Duration.from(String(duration)).round({ largestUnit: 'hour', relativeTo: '2000-01-01' })
