import type { JsonObject } from '../../../shared/lib/json.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { CalendarsJmap } from './calendars.ts'

export const eventsChanged = () => new Failure(409, 'CALENDAR_CHANGED', 'Calendar events changed. Refresh this view.')

/**
 * Reads the file forms of entries and their exceptions, and the state in which they are. An entry that is gone has
 * none.
 */
export async function readFileForms(calendars: CalendarsJmap, entries: JsonObject[]) {
  const ids = entries.map(({ id }) => id)
  const properties = ['id', 'uid', 'iCalendar', 'recurrenceOverrides']
  const read = await calendars.call('CalendarEvent/get', { ids, properties, timeZone: 'UTC' })
  return { state: read.state, formOf: ({ id }: JsonObject): JsonObject => objectIn(read, String(id)) ?? {} }
}
