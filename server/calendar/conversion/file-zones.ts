import { findIana, WINDOWS_TO_IANA_MAP } from 'windows-iana'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { formatLocalTime, isZone, localTime } from '../local-time.ts'
import { recurrenceFromText } from '../recurrence/recurrence-text.ts'
import { type Component, definedTzid, unescaped, valueIn } from './icalendar-text.ts'

/**
 * Finds the time zones of one calendar file. A file refers to them by TZIDs, which can be any text: a name of the
 * time-zone database, sometimes behind a path that a program adds, a Windows name, or a text that only the definition
 * (VTIMEZONE) in the file explains.
 */
export class FileZones {
  readonly #definitions: Component[]
  readonly #zones = new Map<string, string | undefined>()

  constructor(definitions: Component[]) {
    this.#definitions = definitions
  }

  /**
   * Returns the zone that a TZID stands for. If only the definition explains it, the zone has the same UTC offsets in
   * the year from `near` on. Throws if there is no such zone.
   */
  zoneOf(tzid: string, near: string): string {
    if (!this.#zones.has(tzid))
      this.#zones.set(
        tzid,
        zoneByName(tzid) ?? this.#zoneByDefinition(tzid, near) ?? zoneByPlaces(tzid) ?? zoneByHours(tzid),
      )
    const zone = this.#zones.get(tzid)
    if (!zone) throw new RangeError(`Unknown time zone ${tzid}.`)
    return zone
  }

  /** Whether the definition has the UTC offset given in the TZID. Only then is it used for other files, too. */
  isReliable(tzid: string, near: string): boolean {
    const zone = this.#zoneByDefinition(tzid, near)
    return zone !== undefined && offsetsOf(zone).includes(partsOfTzid(tzid).offset ?? '+00:00')
  }

  #zoneByDefinition(tzid: string, near: string): string | undefined {
    // TZIDs are only escaped in definitions, but some programs also escape them where they are used.
    const spellings = [tzid, unescaped(tzid)]
    const definition = this.#definitions.find((each) => spellings.includes(definedTzid(each) ?? ''))
    if (!definition || definition.components.length > MAX_OBSERVANCES) return undefined
    const zone = zoneByName(unescaped(valueIn(definition, 'X-LIC-LOCATION') ?? ''))
    // KDE writes empty definitions for zones that it doesn't know.
    return zone ?? (definition.components.length > 0 ? zoneWithOffsets(definition, near) : undefined)
  }
}

/**
 * Returns the zone of a TZID, and whether it is still the same one a month later. It may not be if the definition has
 * outdated rules. Runs in a thread, since outsiders can write definitions that take long to evaluate.
 */
export function resolveTzid(definitions: Component[], tzid: string, near: string) {
  const zones = new FileZones(definitions)
  const zone = zones.zoneOf(tzid, near)
  const later = formatLocalTime(localTime(near).add({ months: 1 }))
  const isSteady = new FileZones(definitions).zoneOf(tzid, later) === zone
  return { zone, isSteady, isReliable: zones.isReliable(tzid, near) }
}

/** As in America/Argentina/Ushuaia. Programs add a path in front, which an outsider can make endless. */
const MAX_NAME_PARTS = 3

/** Returns the zone if the TZID contains its name, or is a Windows name, spelled as in the time-zone database. */
export function zoneByName(tzid: string): string | undefined {
  const parts = tzid.split('/').slice(-MAX_NAME_PARTS)
  const name = parts.map((_, index) => parts.slice(index).join('/')).find(isZone)
  if (!name) return findIana(tzid)[0]
  const { timeZoneId } = new Temporal.ZonedDateTime(0n, name)
  return timeZoneId === 'UTC' ? 'Etc/UTC' : timeZoneId
}

/** Zones by the places that Windows shows for them. */
const PLACES = new Map([
  ...Intl.supportedValuesOf('timeZone').map((zone) => [zone.split('/').at(-1)!.replaceAll('_', ' '), zone] as const),
  // Windows and Notes also use regions, and cities that are spelled differently in the time-zone database.
  ['Alaska', 'America/Anchorage'],
  ['Aleutian Islands', 'America/Adak'],
  ['Baja California', 'America/Tijuana'],
  ['Coordinated Universal Time', 'Etc/UTC'],
  ['Indiana', 'America/Indiana/Indianapolis'],
  ['Kathmandu', 'Asia/Kathmandu'],
  ['Kolkata', 'Asia/Kolkata'],
  ['Lord Howe Island', 'Australia/Lord_Howe'],
  ['Marquesas Islands', 'Pacific/Marquesas'],
  ['Western/Central Europe', 'Europe/Berlin'],
  ['Yangon', 'Asia/Yangon'],
])

/** Returns the zone of a TZID that needs no definition. */
export function zoneOfTzid(tzid: string): string | undefined {
  const isOffset = partsOfTzid(tzid).label === ''
  return zoneByName(tzid) ?? zoneByPlaces(tzid) ?? (isOffset ? zoneByHours(tzid) : undefined)
}

/**
 * Splits a TZID as Windows displays its zones: "(UTC+01:00) Sarajevo, Skopje, Warsaw" or "Eastern Time (US & Canada)".
 * KDE shortens those that it doesn't know to "UTC+03:00".
 */
function partsOfTzid(tzid: string): { offset: string | undefined; label: string } {
  const [, offset, label = ''] = /^(?:\([^()]*?([+-]\d\d[:.]\d\d)?\))?(.*)$/.exec(withParentheses(tzid)) ?? []
  return { offset: offset?.replace('.', ':'), label }
}

/** Returns the zone of the places listed in a TZID. */
function zoneByPlaces(tzid: string): string | undefined {
  const { offset, label } = partsOfTzid(tzid)
  const places = label.replace(/\([^()]*\)$/, '').trim()
  const zones = new Set([places, ...places.split(/, *|\//)].flatMap((place) => PLACES.get(place) ?? []))
  const candidates = [...findIana(`${places.replace(/ Time$/, '')} Standard Time`).slice(0, 1), ...zones]
  // There is a La Paz in Bolivia and one in Mexico.
  const fits = (zone: string) => offset === undefined || offsetsOf(zone).includes(offset)
  return candidates.find(fits) ?? candidates[0]
}

/**
 * Returns a zone that has the UTC offset given in a TZID all year round. It may be the wrong one if the TZID lists
 * places in another language.
 */
function zoneByHours(tzid: string): string | undefined {
  const { offset } = partsOfTzid(tzid)
  return offset && [...ZONES].find((zone) => offsetsOf(zone).every((each) => each === offset))
}

const withParentheses = (tzid: string) => tzid.replace(/^UTC[+-]\d\d:\d\d$/, '($&)')

/** The UTC offsets of a zone in winter and in summer. */
const offsetsOf = (zone: string) =>
  ['2027-01-01', '2027-07-01'].map((day) => Temporal.PlainDate.from(day).toZonedDateTime(zone).offset)

/** All zones. Several may match, so the best known ones come first. */
const ZONES = new Set([
  'UTC',
  ...WINDOWS_TO_IANA_MAP.flatMap(({ iana, territory }) => (territory === '001' ? iana : [])),
  ...Intl.supportedValuesOf('timeZone'),
])
const WEEKS_TO_COMPARE = 53
/** Even a definition that lists every change since time zones were introduced has fewer. */
const MAX_OBSERVANCES = 300

/**
 * Returns a zone that has the UTC offsets of a definition in every week of the following year, or at least at first.
 */
function zoneWithOffsets(definition: Component, near: string): string | undefined {
  const first = localTime(near)
  const weeks = Array.from({ length: WEEKS_TO_COMPARE }, (_, index) => first.add({ weeks: index }))
  const offsets = weeks.map((time) => offsetAt(definition, formatLocalTime(time)))
  const agrees = (zone: string, index: number) =>
    weeks[index]!.toZonedDateTime(zone).offset.replace(':', '') === offsets[index]
  const zones = [...ZONES].filter((zone) => agrees(zone, 0))
  return zones.find((zone) => weeks.every((_, index) => agrees(zone, index))) ?? zones[0]
}

/** The UTC offset at a time according to a definition, as set by the last change before it. */
export function offsetAt({ components }: Component, time: string): string | undefined {
  const changes = components.flatMap((observance) => {
    const last = lastOnset(observance, time)
    return last ? [{ last, to: valueIn(observance, 'TZOFFSETTO') }] : []
  })
  const latest = changes.sort((a, b) => (a.last < b.last ? 1 : -1))[0]
  const offset = latest ? latest.to : valueIn(components[0]!, 'TZOFFSETFROM')
  return offset?.replace('-0000', '+0000')
}

function lastOnset(observance: Component, time: string): string | undefined {
  const start = localTimeFrom(valueIn(observance, 'DTSTART') ?? '')
  const rule = valueIn(observance, 'RRULE')
  const dates = observance.properties.flatMap(({ name, value }) =>
    name === 'RDATE' ? value.split(',').map(localTimeFrom) : [],
  )
  return [start, ...dates, ...(rule ? onsetsByRule(observance, rule, start, time) : [])]
    .filter((onset) => onset <= time)
    .sort()
    .at(-1)
}

function onsetsByRule(observance: Component, rule: string, start: string, time: string): string[] {
  if (start > time) return []
  const [, sign = '+', hours, minutes] = /^([+-])(\d\d)(\d\d)/.exec(valueIn(observance, 'TZOFFSETFROM') ?? '') ?? []
  const series = { allDay: false, timeZone: `${sign}${hours}:${minutes}` }
  const from = formatLocalTime(localTime(time).subtract({ years: 1 }))
  return ruleStarts(recurrenceFromText(rule, series), start, {
    from: from > start ? from : start,
    to: time,
    limit: 100,
  })
}

function localTimeFrom(value: string): string {
  const [, year, month, day, hours = '00', minutes = '00', seconds = '00'] =
    /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d))?/.exec(value) ?? []
  return formatLocalTime(localTime(`${year}-${month}-${day}T${hours}:${minutes}:${seconds}`))
}
