import { hash } from 'node:crypto'
import { withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { fileFormOf } from './file-form.ts'

type LocationEntry = [id: string, location: JsonObject]

/** The members of a location for which LOCATION has no room. */
const DETAILS = ['description', 'links', 'locationTypes']
const COMPONENT = 'vlocation'

const locationsOf = ({ locations }: JsonObject) =>
  Object.entries(objectOf(locations)).filter((entry): entry is LocationEntry => isObject(entry[1]))

const isComponent = (location: JsonObject) => fileFormOf(location).name === COMPONENT

const namesOf = (locations: LocationEntry[]) => locations.flatMap(([, { name }]) => name || []).join(', ')

/**
 * Returns an entry, or a change to one, with a main location. Guests and phones only get LOCATION. If there are several
 * locations, or one with details, Stalwart writes them as components (VLOCATION), and only the main one as LOCATION. So
 * another one is added, with the names of all.
 */
export function withMainLocation(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withMainLocation)
  const locations = locationsOf(entry)
  const name = namesOf(locations)
  // The last one of several stays a component.
  const hasComponents = locations.some(([, place]) => isComponent(place) || DETAILS.some((detail) => place[detail]))
  if (!name || (locations.length === 1 && !hasComponents)) return changed
  const components = locations.map(([id, place]) => [
    id,
    { ...place, iCalendar: { ...fileFormOf(place), name: COMPONENT } },
  ])
  // The same for each write, since guests are notified when an exception changes.
  const mainLocationId = hash('sha256', name).slice(0, 16)
  return { ...changed, locations: { ...Object.fromEntries(components), [mainLocationId]: { name } }, mainLocationId }
}

/** Returns an entry from Stalwart without the location that `withMainLocation` has added. */
export function withoutMainLocation(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withoutMainLocation)
  const locations = locationsOf(entry)
  const components = locations.filter(([, place]) => isComponent(place))
  const [main, ...rest] = locations.filter(([, place]) => !isComponent(place))
  // If a phone has changed it, it is another location.
  if (!main || rest.length > 0 || components.length === 0 || main[1].name !== namesOf(components)) return changed
  const { mainLocationId: _, ...others } = changed
  return { ...others, locations: Object.fromEntries(components) }
}

/** Returns an entry with a single location that has the names of all, as Stalwart sends it to guests. */
export function withSingleLocation(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withSingleLocation)
  const name = namesOf(locationsOf(entry))
  return name ? { ...changed, locations: { main: { name } } } : changed
}
