import type { JsonObject } from '../../../shared/lib/json.ts'
import { isLocalTime, toZonedTime } from '../local-time.ts'

/**
 * Returns a test for events and tasks that overlap a range in a time zone. Invalid times pass it, so that no event is
 * lost.
 */
export function overlapsRange(after: string, before: string, zone: string): (event: JsonObject) => boolean {
  const bounds = (boundsZone: string) => [after, before].map((time) => toZonedTime(time, boundsZone).epochMilliseconds)
  const [first = 0, last = 0] = bounds(zone)
  const [firstInUtc = 0] = bounds('UTC')
  const overlaps = ({ start, duration, timeZone, showWithoutTime }: JsonObject) => {
    try {
      // A negative duration is invalid. The page lists such events separately.
      if (String(duration).startsWith('-')) return true
      // All-day and floating events have the same local time everywhere. Times in the same time zone compare as
      // strings.
      const isLocal = showWithoutTime === true || !timeZone
      if ((isLocal || timeZone === zone) && isLocalTime(start) && start >= after) return start < before
      const startTime = toZonedTime(start, isLocal ? 'UTC' : String(timeZone))
      const from = isLocal ? firstInUtc : first
      if (startTime.epochMilliseconds >= from) return startTime.epochMilliseconds < last
      return startTime.add(String(duration || 'PT0S')).epochMilliseconds > from
    } catch {
      return true
    }
  }
  return (event) => {
    if (event['@type'] !== 'Task') return overlaps(event)
    const start = event.due || event.start
    return Boolean(start) && overlaps({ ...event, start, duration: 'PT0S' })
  }
}
