import { Failure } from '../../lib/failure.ts'
import table from './calendar-timezones.json' with { type: 'json' }
import { type Component, parseIcalendar, property } from './icalendar-text.ts'

/** The release of the time-zone database that the table was made from. */
export const calendarTimeZoneVersion = table.version

const zones: Record<string, string> = table.zones
const definitions = new Map<string, Component>()

/**
 * Returns the definition of a zone for calendar files (VTIMEZONE), with the requested name as TZID. It has all past
 * changes and the current rules, which have no end.
 */
export function calendarTimeZone(tzid: string): Component {
  const name = [tzid, canonicalName(tzid)].find((name) => Object.hasOwn(zones, name))
  if (!name)
    throw new Failure(
      422,
      'CALENDAR_EXPORT_FORMAT',
      'This time zone cannot be represented in a calendar file. Download a full JSON backup instead.',
    )
  const definition = definitions.get(name) ?? parseZone(zones[name]!)
  definitions.set(name, definition)
  const { properties, ...rest } = structuredClone(definition)
  return { ...rest, properties: properties.map((one) => (one.name === 'TZID' ? property('TZID', tzid) : one)) }
}

function canonicalName(tzid: string): string {
  try {
    return new Intl.DateTimeFormat('en', { timeZone: tzid }).resolvedOptions().timeZone
  } catch {
    return tzid
  }
}

function parseZone(text: string): Component {
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Corvane Works//Tavro Calendar//EN',
    text,
    'END:VCALENDAR',
    '',
  ]
  try {
    const { timeZones } = parseIcalendar(lines.join('\r\n'))
    if (timeZones.length === 1) return timeZones[0]!
  } catch {}
  throw new Failure(500, 'CALENDAR_TIMEZONE_DATA', 'Calendar time-zone data could not load.')
}
