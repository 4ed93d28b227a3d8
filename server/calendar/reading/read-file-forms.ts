import type { JsonObject } from '../../../shared/lib/json.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { CalendarsJmap } from './calendars.ts'

interface StoredForm {
  uid?: unknown
  iCalendar?: unknown
}

export const eventsChanged = () => new Failure(409, 'CALENDAR_CHANGED', 'Calendar events changed. Refresh this view.')

/** Reads the file forms of entries, and the state in which they are. An entry that is gone has none. */
export async function readFileForms(calendars: CalendarsJmap, entries: JsonObject[]) {
  const ids = entries.map(({ id }) => id)
  const properties = ['id', 'uid', 'iCalendar']
  const read = await calendars.call('CalendarEvent/get', { ids, properties, timeZone: 'UTC' })
  return { state: read.state, formOf: ({ id }: JsonObject): StoredForm => objectIn(read, String(id)) ?? {} }
}
