import type { CalendarEvent } from '../store/calendars.ts'
import { decodeId, encodeId } from '../store/ids.ts'

/** More than an account holds events: above it an id counts the dates of one. */
const MOST_EVENTS = 2 ** 20

/**
 * The id of one date. It only counts the dates, so that it names another one once the event has changed.
 */
export function occurrenceId(event: CalendarEvent, index: number): string {
  return encodeId((index + 1) * MOST_EVENTS + decodeId(event.id)!)
}

export function isOccurrenceId(id: string): boolean {
  return (decodeId(id) ?? 0) >= MOST_EVENTS
}

/** The event that an id names, and which of its dates, if only one. */
export function readEventId(id: string): { eventId: string; index?: number } | undefined {
  const number = decodeId(id)
  if (number === undefined) return undefined
  const eventId = encodeId(number % MOST_EVENTS)
  return number < MOST_EVENTS ? { eventId } : { eventId, index: Math.floor(number / MOST_EVENTS) - 1 }
}
