import { Failure } from '../../lib/failure.ts'
import table from './calendar-timezones.json' with { type: 'json' }
import { type Component, parseIcalendar, property, valueIn } from './icalendar-text.ts'

/** The release of the time-zone database that the table was made from. */
export const calendarTimeZoneVersion = table.version

const zones: Record<string, string> = table.zones
const definitions = new Map<string, Component>()

/**
 * Returns the definition of a zone for calendar files (VTIMEZONE), with the requested name as TZID. It has all past
 * changes and the current rules, which have no end. If a file has no times before those rules, pass its first one as
 * `since` to get only the rules. Outlook can't read more.
 */
export function calendarTimeZone(tzid: string, since = ''): Component {
  const name = [tzid, canonicalName(tzid)].find((name) => Object.hasOwn(zones, name))
  if (!name)
    throw new Failure(
      422,
      'CALENDAR_EXPORT_FORMAT',
      'This time zone cannot be represented in a calendar file. Download a full JSON backup instead.',
    )
  const definition = definitions.get(name) ?? parseZone(zones[name]!)
  definitions.set(name, definition)
  const { name: kind, properties, components } = structuredClone(definition)
  return {
    name: kind,
    properties: properties.map((one) => (one.name === 'TZID' ? property('TZID', tzid) : one)),
    components: currentRules(components, since) ?? components,
  }
}

/** Returns what a definition says about times from `since` on, or undefined if older changes matter. */
function currentRules(observances: Component[], since: string): Component[] | undefined {
  const rules = observances.filter((observance) => valueIn(observance, 'RRULE'))
  if (rules.length > 0) return rules.some((rule) => since >= valueIn(rule, 'DTSTART')!) ? rules : undefined
  // The zone no longer changes its offset. Without a previous one, no offset has seconds.
  const lastChangeOf = (observance: Component) =>
    ['DTSTART', 'RDATE']
      .flatMap((name) => valueIn(observance, name)?.split(',') ?? [])
      .sort()
      .at(-1)!
  const [last] = observances.toSorted((a, b) => (lastChangeOf(a) < lastChangeOf(b) ? 1 : -1))
  const start = lastChangeOf(last!)
  if (since < start) return undefined
  const offset = valueIn(last!, 'TZOFFSETTO')!
  const properties = [
    property('TZNAME', valueIn(last!, 'TZNAME')!),
    property('TZOFFSETFROM', offset),
    property('TZOFFSETTO', offset),
    property('DTSTART', start),
  ]
  return [{ ...last!, properties }]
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
