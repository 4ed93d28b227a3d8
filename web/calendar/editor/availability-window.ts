/*
 * Turns the local times of the form into a UTC range for checking guests, or into an error text if
 * they give no usable range.
 */
import { dateOf, midnight } from '../../lib/calendar-dates.ts'
import type { EventForm } from './event-form.ts'

type AvailabilityWindow = { utcStart: string; utcEnd: string; zone: string; error?: undefined } | { error: string }

/** The mail server reports availability for a week at most. */
const MAX_RANGE_MS = 604_800_000

/** Returns the time for which to check the guests. */
export function availabilityWindow(
  { start, end, allDay, timeZone }: Pick<EventForm, 'start' | 'end' | 'allDay' | 'timeZone'>,
  displayZone: string,
): AvailabilityWindow {
  // An event without a time zone has no instants of its own, so the displayed zone decides.
  const zone = timeZone || displayZone
  const instant = (time: string) =>
    Temporal.PlainDateTime.from(allDay ? midnight(dateOf(time)) : time)
      .toZonedDateTime(zone, { disambiguation: 'reject' })
      .toInstant()
  try {
    const [from, until] = [instant(start), instant(end)]
    const length = until.epochMilliseconds - from.epochMilliseconds
    // Measured in elapsed time, and exactly seven days still pass. An end equal to the start is
    // rejected.
    if (length <= 0 || length > MAX_RANGE_MS) return { error: 'Choose an end after the start, within seven days.' }
    return { utcStart: from.toString(), utcEnd: until.toString(), zone }
  } catch {
    // Reached when a time cannot be parsed, or when daylight saving skips or repeats it in the
    // zone.
    return { error: 'Choose valid, unambiguous dates and times before checking availability.' }
  }
}
