import type { CalendarEvent } from '../store/calendars.ts'
import { decodeId, encodeId } from '../store/ids.ts'

/** More than an account holds events: above it an id counts the dates of one. */
const MAX_EVENTS = 2 ** 20

/**
 * The id of one date. It only counts the dates, so that it names another one once the event has changed.
 */
export function occurrenceId(event: CalendarEvent, index: number): string {
  return encodeId((index + 1) * MAX_EVENTS + decodeId(event.id)!)
}

export function isOccurrenceId(id: string): boolean {
  return (decodeId(id) ?? 0) >= MAX_EVENTS
}

/** The event that an id names, and which of its dates, if only one. */
export function parseEventId(id: string): { eventId: string; index?: number } | undefined {
  const number = decodeId(id)
  if (number === undefined) return undefined
  const eventId = encodeId(number % MAX_EVENTS)
  return number < MAX_EVENTS ? { eventId } : { eventId, index: Math.floor(number / MAX_EVENTS) - 1 }
}
