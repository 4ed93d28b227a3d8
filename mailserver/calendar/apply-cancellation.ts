/*
 * Marks one occurrence as cancelled in a guest's copy of an event when the source of a message
 * contains a cancellation. The event is found by its uid, and the occurrence by its local time in
 * the time zone of the event.
 */
import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import type { Account } from '../store/account.ts'
import { parseMessage, readText } from '../store/parsed-message.ts'
import { toZonedTime } from './occurrences.ts'
import { readIcalendar } from './read-icalendar.ts'

/** Cancels one occurrence in the calendar of a guest who receives a message about that, like Stalwart. */
export function applyCancellation({ calendars }: Account, source: Buffer): void {
  if (!source.includes('METHOD:CANCEL')) return
  const part = parseMessage(source).parts.find(({ type }) => type === 'text/calendar')
  const [canceled] = (part && readIcalendar(readText(part).text)) ?? []
  const event = calendars.events.all().find(({ content, isOrigin }) => !isOrigin && content.uid === canceled?.uid)
  if (!canceled?.recurrenceId || !event) return
  const { recurrenceId, recurrenceIdTimeZone, sequence } = canceled
  const { timeZone } = event.content
  // Overrides are keyed by local time. For an event in Berlin, 10:00 in New York becomes 16:00 in
  // winter.
  const date = toZonedTime(String(recurrenceId), String(recurrenceIdTimeZone))
    .withTimeZone(String(timeZone))
    .toPlainDateTime()
    .toString({ smallestUnit: 'second' })
  const exceptions = overridesOf(event.content)
  // A missing sequence counts as 0. With equal numbers, the cancellation still applies.
  const isOutdated = Number(exceptions[date]?.sequence ?? 0) > Number(sequence ?? 0)
  if (isOutdated) return
  const recurrenceOverrides = { ...exceptions, [date]: { ...exceptions[date], status: 'cancelled', sequence } }
  event.content = { ...event.content, recurrenceOverrides }
  calendars.events.recordUpdate(event.id)
}
