import { findIana, WINDOWS_TO_IANA_MAP } from 'windows-iana'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isZone, localTime, stamp } from '../local-time.ts'
import { recurrenceFromText } from '../recurrence/recurrence-text.ts'
import { type Component, definedZone, unescaped, valueIn } from './icalendar-text.ts'

/**
 * The time zones of one file by the names that it gives them: a name of the time-zone database, perhaps with the path of
 * some program in front, a Windows name, or one that only the file's own definition explains.
 */
export class FileZones {
  readonly #definitions: Component[]
  readonly #found = new Map<string, string | undefined>()

  constructor(definitions: Component[]) {
    this.#definitions = definitions
  }

  /** The zone in the time-zone database; `near` is a time at which it must agree with the file. Throws for none. */
  named(name: string, near: string): string {
    if (!this.#found.has(name))
      this.#found.set(name, knownZone(name) ?? this.#defined(name, near) ?? zoneAt(name) ?? steadyZone(name))
    const zone = this.#found.get(name)
    if (!zone) throw new RangeError(`Unknown time zone ${name}.`)
    return zone
  }

  /** Whether the file defines a zone with the hours that stand in its name, so that others may go by it as well. */
  explains(name: string, near: string): boolean {
    const zone = this.#defined(name, near)
    return zone !== undefined && clockOf(zone).includes(partsOf(name).offset ?? '+00:00')
  }

  #defined(name: string, near: string): string | undefined {
    // Some programs escape the name in both places.
    const names = [name, unescaped(name)]
    const definition = this.#definitions.find((zone) => names.includes(definedZone(zone) ?? ''))
    if (!definition || definition.components.length > MOST_CHANGES) return undefined
    return knownZone(unescaped(valueIn(definition, 'X-LIC-LOCATION') ?? '')) ?? sameClock(definition, near)
  }
}

/**
 * What a file means by a name, whether that holds for a month, which it may not where the rules of a zone are outdated, and
 * whether others may go by it as well. A stranger's definition can take long to follow.
 */
export function zoneMeant(definitions: Component[], name: string, near: string) {
  const zones = new FileZones(definitions)
  const zone = zones.named(name, near)
  const later = stamp(localTime(near).add({ months: 1 }))
  const isSteady = new FileZones(definitions).named(name, later) === zone
  return { zone, isSteady, isExplained: zones.explains(name, near) }
}

/** The most of America/Argentina/Ushuaia. What stands before them is a program's own, and a stranger's has no end. */
const STEPS = 3

/** The zone that a name means without the file in which it stands, as the time-zone database spells it. */
export function knownZone(name: string): string | undefined {
  const steps = name.split('/').slice(-STEPS)
  const found = steps.map((_, index) => steps.slice(index).join('/')).find(isZone)
  if (!found) return findIana(name)[0]
  const { timeZoneId } = new Temporal.ZonedDateTime(0n, found)
  return timeZoneId === 'UTC' ? 'Etc/UTC' : timeZoneId
}

const PLACES = new Map([
  ...Intl.supportedValuesOf('timeZone').map((zone) => [zone.split('/').at(-1)!.replaceAll('_', ' '), zone] as const),
  // Windows and Notes also name zones by what is no city, or by one that has another name here.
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

/** The zone that a name means in whatever file it stands. */
export function zoneOfName(name: string): string | undefined {
  return knownZone(name) ?? zoneAt(name)
}

/**
 * Windows shows its zones as "(UTC+01:00) Sarajevo, Skopje, Warsaw" or "Eastern Time (US & Canada)". KDE makes "UTC+03:00" of
 * those that it does not know.
 */
function partsOf(name: string): { offset: string | undefined; shown: string } {
  const [, told, shown = ''] = /^(?:\([^()]*?([+-]\d\d[:.]\d\d)?\))?(.*)$/.exec(withBrackets(name)) ?? []
  return { offset: told?.replace('.', ':'), shown }
}

/** The zone of the places that a name holds. */
function zoneAt(name: string): string | undefined {
  const { offset, shown } = partsOf(name)
  const places = shown.replace(/\([^()]*\)$/, '').trim()
  const named = new Set([places, ...places.split(/, *|\//)].flatMap((place) => PLACES.get(place) ?? []))
  const found = [...findIana(`${places.replace(/ Time$/, '')} Standard Time`).slice(0, 1), ...named]
  // There is a La Paz in Mexico as well.
  const fits = (zone: string) => offset === undefined || clockOf(zone).includes(offset)
  return found.find(fits) ?? found[0]
}

/** Any zone that has the hours in a name all through the year. Where places are told in another language, it may be wrong. */
function steadyZone(name: string): string | undefined {
  const { offset } = partsOf(name)
  return offset && [...ZONES].find((zone) => clockOf(zone).every((each) => each === offset))
}

const withBrackets = (name: string) => name.replace(/^UTC[+-]\d\d:\d\d$/, '($&)')

/** How far the clock of a zone is from UTC, in winter and in summer. */
const clockOf = (zone: string) =>
  ['2027-01-01', '2027-07-01'].map((day) => Temporal.PlainDate.from(day).toZonedDateTime(zone).offset)

/** The best known zones first: several may fit. */
const ZONES = new Set([
  'UTC',
  ...WINDOWS_TO_IANA_MAP.flatMap(({ iana, territory }) => (territory === '001' ? iana : [])),
  ...Intl.supportedValuesOf('timeZone'),
])
const WEEKS = 53
/** A zone that names each change of its clock since there are time zones has fewer. */
const MOST_CHANGES = 300

/** A zone whose clock agrees with a definition in every week of the year that follows, or at least now. */
function sameClock(definition: Component, near: string): string | undefined {
  const first = localTime(near)
  const weeks = Array.from({ length: WEEKS }, (_, index) => first.add({ weeks: index }))
  const offsets = weeks.map((time) => offsetAt(definition, stamp(time)))
  const agrees = (zone: string, index: number) =>
    weeks[index]!.toZonedDateTime(zone).offset.replace(':', '') === offsets[index]
  const zones = [...ZONES].filter((zone) => agrees(zone, 0))
  return zones.find((zone) => weeks.every((_, index) => agrees(zone, index))) ?? zones[0]
}

/** How far a zone is from UTC, by the file's own definition: what the last change before a time says. */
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
  const start = clockText(valueIn(observance, 'DTSTART') ?? '')
  const rule = valueIn(observance, 'RRULE')
  const dates = observance.properties.flatMap(({ name, value }) =>
    name === 'RDATE' ? value.split(',').map(clockText) : [],
  )
  return [start, ...dates, ...(rule ? ruled(observance, rule, start, time) : [])]
    .filter((onset) => onset <= time)
    .sort()
    .at(-1)
}

function ruled(observance: Component, rule: string, start: string, time: string): string[] {
  if (start > time) return []
  const [, sign = '+', hours, minutes] = /^([+-])(\d\d)(\d\d)/.exec(valueIn(observance, 'TZOFFSETFROM') ?? '') ?? []
  const series = { allDay: false, timeZone: `${sign}${hours}:${minutes}` }
  const from = stamp(localTime(time).subtract({ years: 1 }))
  return ruleStarts(recurrenceFromText(rule, series), start, {
    from: from > start ? from : start,
    to: time,
    limit: 100,
  })
}

function clockText(value: string): string {
  const [, year, month, day, hours = '00', minutes = '00', seconds = '00'] =
    /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d))?/.exec(value) ?? []
  return stamp(localTime(`${year}-${month}-${day}T${hours}:${minutes}:${seconds}`))
}
