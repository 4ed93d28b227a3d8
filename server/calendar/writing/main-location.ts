import { withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { fileFormOf } from '../entries/file-form.ts'

/** The members of a location for which LOCATION has no room. */
const DETAILS = ['description', 'links', 'locationTypes']
const COMPONENT = 'vlocation'

/**
 * Returns an entry, or a change to one, with the main one of its locations. Phones only show LOCATION. If there are
 * several locations, or one with details, Stalwart writes them as components (VLOCATION), and only the main one also as
 * LOCATION.
 */
export function withMainLocation(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withMainLocation)
  const locations = Object.entries(objectOf(entry.locations)).filter((each): each is [string, JsonObject] =>
    isObject(each[1]),
  )
  const [mainId] = locations.find(([, { name }]) => name) ?? []
  // The last one of several stays a component.
  const isComponent = (place: JsonObject) => fileFormOf(place).name === COMPONENT || DETAILS.some((name) => place[name])
  const areComponents = locations.length > 1 || locations.some(([, place]) => isComponent(place))
  if (!mainId || !areComponents) return changed
  // Stalwart returns components first, so the order would change if only some locations were written as such.
  const components = locations.map(([id, place]) => [
    id,
    { ...place, iCalendar: { ...fileFormOf(place), name: COMPONENT } },
  ])
  return { ...changed, locations: Object.fromEntries(components), mainLocationId: mainId }
}
