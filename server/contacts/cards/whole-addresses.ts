import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { asString, entriesOf } from './card-entries.ts'

const PLACE_KINDS = ['locality', 'postcode', 'region', 'country']
/** An address with any other component was written with the fields of RFC 9554, so its room is a real one. */
const BASIC_KINDS = ['room', 'postOfficeBox', 'separator', ...PLACE_KINDS]

/**
 * Google adds the whole address as an eighth field to the vCard. If such a vCard was uploaded by CardDAV, Stalwart
 * takes that field for a room and ignores the street. This makes a street of it again, which is all that phones
 * display.
 */
export function withStreets<Card extends JsonObject>(card: Card): Card {
  if (!isObject(card.addresses)) return card
  const addresses = entriesOf(card.addresses).map(([id, address]) => [id, withStreet(address)])
  return { ...card, addresses: Object.fromEntries(addresses) }
}

function withStreet(address: JsonObject): JsonObject {
  const components = Array.isArray(address.components) ? address.components.map(objectOf) : []
  const valuesOf = (...kinds: string[]) =>
    components
      .filter(({ kind }) => kinds.includes(asString(kind)))
      .map(({ value }) => asString(value))
      .filter(Boolean)
  const [room, ...otherRooms] = valuesOf('room')
  const isBasic = components.every(({ kind }) => BASIC_KINDS.includes(asString(kind)))
  if (room === undefined || otherRooms.length > 0 || !isBasic) return address
  const cities = valuesOf('locality', 'postcode')
  const isWholeAddress = components.length === 1 || room.includes('\n') || cities.some((city) => room.includes(city))
  if (!isWholeAddress) return address
  const street = streetOf(room, cities, valuesOf(...PLACE_KINDS))
  const streetComponent = { ...components.find(({ kind }) => kind === 'room'), kind: 'name', value: street }
  const others = components.filter(({ kind, value }) => kind !== 'room' && value !== '')
  // Stalwart puts rooms last.
  return { ...address, components: street ? [streetComponent, ...others] : others }
}

/**
 * Returns the lines before the city. In Japan it comes first, so the street is what the other lines add to the place.
 */
function streetOf(wholeAddress: string, cities: string[], places: string[]): string {
  const hasMore = (line: string) =>
    /[\p{L}\p{N}]/u.test(places.reduce((rest, place) => rest.replaceAll(place, ''), line))
  const lines = wholeAddress.split('\n')
  const cityIndex = lines.findLastIndex((line) => cities.some((city) => line.includes(city)))
  const linesBefore = lines.slice(0, Math.max(0, cityIndex)).filter(hasMore)
  return (linesBefore.length > 0 ? linesBefore : lines.filter(hasMore)).join('\n')
}
