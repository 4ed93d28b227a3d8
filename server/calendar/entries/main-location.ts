import { withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { fileFormOf } from './file-form.ts'

type LocationEntry = [id: string, location: JsonObject]

/** The members of a location for which LOCATION has no room. */
const DETAILS = ['description', 'links', 'locationTypes']
const COMPONENT = 'vlocation'

const locationsOf = ({ locations }: JsonObject) =>
  Object.entries(objectOf(locations)).filter((entry): entry is LocationEntry => isObject(entry[1]))

const isNamed = ([, { name }]: LocationEntry) => Boolean(name)

const namesOf = (locations: LocationEntry[]) => locations.filter(isNamed).map(([, { name }]) => name)

/**
 * Returns an entry, or a change to one, with the main one of its locations. Guests and phones only get LOCATION. If there
 * are several locations, or one with details, Stalwart writes them as components (VLOCATION), and only the main one also
 * as LOCATION. So that one gets the names of all.
 */
export function withMainLocation(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withMainLocation)
  // An imported file may already contain all names.
  const locations = locationsOf(withSeparateLocations({ locations: entry.locations }))
  const [mainId] = locations.find(isNamed) ?? []
  // The last one of several stays a component.
  const isComponent = (place: JsonObject) => fileFormOf(place).name === COMPONENT || DETAILS.some((name) => place[name])
  const areComponents = locations.length > 1 || locations.some(([, place]) => isComponent(place))
  if (!mainId || !areComponents) return changed
  // Stalwart returns components first, so the order would change if only some locations were written as such.
  const components = locations.map(([id, place]) => [
    id,
    {
      ...place,
      ...(id === mainId && { name: namesOf(locations).join(', ') }),
      iCalendar: { ...fileFormOf(place), name: COMPONENT },
    },
  ])
  return { ...changed, locations: Object.fromEntries(components), mainLocationId: mainId }
}

/** Returns an entry whose main location has only its own name again. */
export function withSeparateLocations(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withSeparateLocations)
  const locations = locationsOf(entry)
  const [main, ...others] = locations.filter(isNamed)
  const suffix = `, ${namesOf(others).join(', ')}`
  if (!main || others.length === 0 || !String(main[1].name).endsWith(suffix)) return changed
  const name = String(main[1].name).slice(0, -suffix.length)
  return { ...changed, locations: { ...objectOf(entry.locations), [main[0]]: { ...main[1], name } } }
}
