import type { JsonObject } from '../../../shared/lib/json.ts'

/**
 * If the user is only invited to one occurrence of a series, it is stored alone. It is then shown as an ordinary event.
 * Only replies to its organizer have to say which occurrence it is.
 */
export function asSingleEvent(event: JsonObject): JsonObject {
  const { recurrenceId: _, recurrenceIdTimeZone: __, ...single } = event
  return event.recurrenceId ? single : event
}

/**
 * Returns the zone to write with the recurrenceId of such an event. Stalwart returns the recurrenceId in the zone of
 * the event, but reads it in the zone that it has in the file. So each change would make it another occurrence.
 */
export function recurrenceIdInOwnZone({ recurrenceId, timeZone }: JsonObject): JsonObject {
  return recurrenceId && timeZone ? { recurrenceIdTimeZone: timeZone } : {}
}
