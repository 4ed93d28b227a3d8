import type { CalendarEvent } from '../store/calendars.ts'
import { decodeId, encodeId } from '../store/ids.ts'

/** More than an account has events. Higher numbers also contain the index of an occurrence. */
const MAX_EVENTS = 2 ** 20

/**
 * Returns the id of an occurrence. It only contains an index, so it can belong to a different occurrence after the
 * event has changed.
 */
export function occurrenceId(event: CalendarEvent, index: number): string {
  return encodeId((index + 1) * MAX_EVENTS + decodeId(event.id)!)
}

export function isOccurrenceId(id: string): boolean {
  return (decodeId(id) ?? 0) >= MAX_EVENTS
}

/** Returns the event of an id, and the index of the occurrence if it is the id of one. */
export function parseEventId(id: string): { eventId: string; index?: number } | undefined {
  const number = decodeId(id)
  if (number === undefined) return undefined
  const eventId = encodeId(number % MAX_EVENTS)
  return number < MAX_EVENTS ? { eventId } : { eventId, index: Math.floor(number / MAX_EVENTS) - 1 }
}
