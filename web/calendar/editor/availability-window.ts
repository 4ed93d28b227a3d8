import { dateOf, midnight } from '../../lib/calendar-dates.ts'
import type { EventForm } from './event-form.ts'

type AvailabilityWindow = { utcStart: string; utcEnd: string; zone: string; error?: undefined } | { error: string }

/** The mail server tells of a week at most. */
const LONGEST = 604_800_000

/** The time that guests are looked up for. */
export function availabilityWindow(
  { start, end, allDay, timeZone }: Pick<EventForm, 'start' | 'end' | 'allDay' | 'timeZone'>,
  shownZone: string,
): AvailabilityWindow {
  const zone = timeZone || shownZone
  const instant = (time: string) =>
    Temporal.PlainDateTime.from(allDay ? midnight(dateOf(time)) : time)
      .toZonedDateTime(zone, { disambiguation: 'reject' })
      .toInstant()
  try {
    const [from, until] = [instant(start), instant(end)]
    const length = until.epochMilliseconds - from.epochMilliseconds
    if (length <= 0 || length > LONGEST) return { error: 'Choose an end after the start, within seven days.' }
    return { utcStart: from.toString(), utcEnd: until.toString(), zone }
  } catch {
    return { error: 'Choose valid, unambiguous dates and times before checking availability.' }
  }
}
