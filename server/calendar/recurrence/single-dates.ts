import type { JsonObject } from '../../../shared/lib/json.ts'

/**
 * A date of a series that the user was asked to alone, and that is stored alone. For the user it is an event like any
 * other; only its organizer has to be told which date an answer is about.
 */
export function asSingle(event: JsonObject): JsonObject {
  const { recurrenceId: _, recurrenceIdTimeZone: __, ...single } = event
  return event.recurrenceId ? single : event
}

/**
 * The main peer tells which date it is on the clock of the event, and takes that for one on the clock that it had in its
 * file: with each change it would become another date.
 */
export function dateOnOwnClock({ recurrenceId, timeZone }: JsonObject): JsonObject {
  return recurrenceId && timeZone ? { recurrenceIdTimeZone: timeZone } : {}
}
