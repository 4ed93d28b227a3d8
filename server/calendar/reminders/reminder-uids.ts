import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'

/**
 * A patch that takes away the uids which phones give to reminders, those of exceptions too. The main peer tells them only
 * when reminders are asked for by name.
 */
export function withoutReminderUids(event: JsonObject): JsonObject {
  const dates = Object.entries(overridesOf(event)).map(([date, patch]): [string, JsonObject] => [
    `recurrenceOverrides/${pointer(date)}/`,
    patch,
  ])
  const reminders = [['', event] as const, ...dates].flatMap(([path, { alerts }]) =>
    Object.entries(object(alerts) ? alerts : {}).map(([id, alert]) => [`${path}alerts/${pointer(id)}`, alert] as const),
  )
  return Object.fromEntries(
    reminders.flatMap(([path, alert]) => {
      const rows = fileRows(alert)
      const others = rows.filter((row) => !isUid(row))
      return others.length < rows.length ? [[`${path}/iCalendar/properties`, others]] : []
    }),
  )
}

/** What of a reminder's file has no place in JSCalendar. */
function fileRows(alert: unknown): unknown[] {
  const { properties } = object(alert) && object(alert.iCalendar) ? alert.iCalendar : {}
  return Array.isArray(properties) ? properties : []
}

const isUid = (row: unknown) => Array.isArray(row) && /^uid$/i.test(String(row[0]))
