import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'

/**
 * The main peer keeps entries as files and tells in `iCalendar`, to those who ask for members by name, how they stand there.
 * These patches keep it from mistakes when it writes the file anew.
 */
export const FILE_FORMS = ['alerts', 'recurrenceOverrides', 'iCalendar']

/** Takes away the uids that phones give to reminders. */
export function withoutReminderUids(entry: JsonObject): JsonObject {
  const reminders = partsOf(entry).flatMap(([path, { alerts }]) =>
    Object.entries(object(alerts) ? alerts : {}).map(([id, alert]) => [`${path}alerts/${pointer(id)}`, alert] as const),
  )
  return Object.fromEntries(
    reminders.flatMap(([path, alert]) => {
      const { properties } = fileForm(alert)
      const rows: unknown[] = Array.isArray(properties) ? properties : []
      const others = rows.filter((row) => !(Array.isArray(row) && /^uid$/i.test(String(row[0]))))
      return others.length < rows.length ? [[`${path}/iCalendar/properties`, others]] : []
    }),
  )
}

/** Keeps the names of places that also stand on the map: they would be written over the point there. */
export function withPlaceNames(entry: JsonObject): JsonObject {
  return Object.fromEntries(
    partsOf(entry).flatMap(([path, part]) => {
      const { convertedProperties } = fileForm(part)
      const points = Object.keys(object(convertedProperties) ? convertedProperties : {}).filter((name) =>
        /^locations\/.*\/coordinates$/.test(name),
      )
      return points.map((name) => [`${path}iCalendar/convertedProperties/${pointer(name)}`, null])
    }),
  )
}

export function hasPointOnMap(entry: JsonObject): boolean {
  const places = partsOf(entry).flatMap(([, { locations }]) => (object(locations) ? Object.values(locations) : []))
  return places.some((place) => object(place) && place.coordinates !== undefined)
}

/** The entry itself and its exceptions, each with the path to its members. */
function partsOf(entry: JsonObject): [path: string, part: JsonObject][] {
  const dates = Object.entries(overridesOf(entry))
  return [
    ['', entry],
    ...dates.map(([date, patch]) => [`recurrenceOverrides/${pointer(date)}/`, patch] as [string, JsonObject]),
  ]
}

function fileForm(part: unknown): JsonObject {
  return object(part) && object(part.iCalendar) ? part.iCalendar : {}
}
