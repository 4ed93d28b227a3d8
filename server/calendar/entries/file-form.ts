import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'

/**
 * Returns the file form of an entry: its member `iCalendar`, which says how the entry is written in a calendar file
 * (RFC 5545). Exceptions, reminders and locations have their own.
 *
 *     {
 *       name: 'vevent',
 *       // The properties from which members were converted, by JSON pointer.
 *       convertedProperties: { start: { name: 'dtstart', parameters: { tzid: 'Office' } } },
 *       // Properties and components that have no equivalent in JSCalendar, as in jCal (RFC 7265).
 *       properties: [['x-tone', {}, 'unknown', 'dry']],
 *       components: [['x-part', [['x-size', {}, 'integer', 3]], []]],
 *     }
 *
 * Stalwart stores entries as files. It returns the file form only if that is requested by name, and follows it whenever
 * it writes the file again, even if the members have been changed since.
 */
export function fileFormOf(part: unknown): JsonObject {
  return objectOf(objectOf(part).iCalendar)
}

/** The properties of the file from which members were converted, by JSON pointer. */
export function convertedProperties(part: unknown): JsonObject {
  return objectOf(fileFormOf(part).convertedProperties)
}

/** The path by which a patch changes how a member is written. */
export function convertedPath(member: string): string {
  return `iCalendar/convertedProperties/${escapePointer(member)}`
}

/** The parameters of the property from which a member was converted. */
export function parametersOf(part: unknown, member: string): JsonObject {
  return objectOf(objectOf(convertedProperties(part)[member]).parameters)
}

/**
 * Returns an entry without the file form of its members, including lost times. Stalwart would follow it instead of the
 * members.
 */
export function withoutConvertedProperties(entry: JsonObject): JsonObject {
  if (!isObject(entry.iCalendar)) return entry
  const { convertedProperties: _, ...iCalendar } = withoutLostTimes(entry).iCalendar as JsonObject
  return { ...entry, iCalendar }
}

/** The properties of the file that have no equivalent in JSCalendar. */
export function keptProperties(part: unknown): unknown[] {
  const { properties } = fileFormOf(part)
  return Array.isArray(properties) ? properties : []
}

export function isProperty(row: unknown, name: string): row is unknown[] {
  return Array.isArray(row) && String(row[0]).toLowerCase() === name
}

/** The properties that may contain times which Stalwart has lost (`withLostTimes`). */
export const LOST_TIMES = ['dtstart', 'dtend']

/** Whether times of an event come from the properties of its file, because Stalwart has lost them. */
export function hasLostTimes(event: JsonObject): boolean {
  // A useless end, such as one before the start, is also among the properties. Then there is no duration.
  const names = event.duration === undefined ? ['dtstart'] : LOST_TIMES
  return keptProperties(event).some((row) => names.some((name) => isProperty(row, name)))
}

/** Returns an event whose lost times are only members, to write them as such. */
export function withoutLostTimes(event: JsonObject): JsonObject {
  if (!hasLostTimes(event)) return event
  const properties = keptProperties(event).filter((row) => !LOST_TIMES.some((name) => isProperty(row, name)))
  return { ...event, iCalendar: { ...fileFormOf(event), properties } }
}

/** Returns the TZID of an entry's times in its file, unless that is just the name of the zone. */
export function tzidOf(entry: JsonObject): string | undefined {
  const { tzid } = parametersOf(entry, convertedProperties(entry).start ? 'start' : 'due')
  return typeof tzid === 'string' ? tzid : undefined
}
