/*
 * Turns the components of a parsed calendar file into JSCalendar entries. Series and single events
 * are converted first, then changed occurrences, which are compared with their series and stored
 * there as patches. Each component gets a state object whose entry the read functions fill in
 * place. The start is read before the other properties, since its zone and kind decide how ends,
 * rules and exception dates are understood. What no read function accepts is collected as jCal
 * next to the converted members, and members written as JSPROP are applied last.
 */
import { hash } from 'node:crypto'
import { applyOverride, setMember } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { changeZone, formatLocalTime, localTime, toZonedTime } from '../local-time.ts'
import { lastDay } from '../recurrence/last-day.ts'
import { recurrenceFromText, type SeriesTime } from '../recurrence/recurrence-text.ts'
import { FileZones } from './file-zones.ts'
import {
  type Component,
  type ICalendar,
  isEventOrTask,
  isTimeProperty,
  type Property,
  textList,
  tzidIn,
  unescaped,
  valueIn,
} from './icalendar-text.ts'
import { INSTANTS, keyOf, NUMBERS, PRIVACIES, ROLES, SETS, TEXTS, TRANSPARENCIES } from './property-names.ts'

/** An entry while it is converted. The meaning of later properties depends on its times. */
interface ConversionState {
  entry: JsonObject
  isTask: boolean
  /**
   * Shared by all components of a file. The zone found at the first use of a TZID is remembered
   * and also applies to its later uses.
   */
  zones: FileZones
  /**
   * Set once DTSTART or DUE turns out to be a day without a time. It is false until then, so code
   * that depends on it has to run after `readStart`.
   */
  allDay: boolean
}

/** A time in a file. It has no zone if it is the same local time everywhere. */
interface FileTime {
  /**
   * The time as written, not converted to another zone. A day is given as its midnight, such as
   * 2025-03-10T00:00:00.
   */
  local: string
  /**
   * Etc/UTC for a time that ends in Z. Also missing for a day, even if the property has a TZID.
   */
  zone?: string
  isDate: boolean
}

/**
 * Left out when an occurrence is compared with its series. They identify the entry, and
 * `addException` adds a changed start itself.
 */
const IDENTITY_MEMBERS = ['@type', 'uid', 'recurrenceId', 'recurrenceIdTimeZone', 'start']

/**
 * Converts a calendar file to a JSCalendar group (RFC 8984). Changed occurrences become exceptions of their series.
 * What JSCalendar has no member for is kept in `iCalendar`. Throws if a time, a rule or a zone is invalid.
 */
export function fromIcalendar(calendar: ICalendar): JsonObject {
  const zones = new FileZones(calendar.timeZones)
  const eventsAndTasks = calendar.entries.filter(isEventOrTask)
  const isOccurrence = (component: Component) => valueIn(component, 'RECURRENCE-ID') !== undefined
  const series = eventsAndTasks
    .filter((component) => !isOccurrence(component))
    .map((component) => convertComponent(component, zones))
  // Occurrences whose series isn't in the file. They stay entries of their own, with their
  // recurrenceId and its zone.
  const singleOccurrences: JsonObject[] = []
  for (const component of eventsAndTasks.filter(isOccurrence)) {
    const uid = unescaped(valueIn(component, 'UID') ?? '')
    // An empty or missing UID matches no series, since `readProperty` sets no member for an empty
    // value.
    const mainSeries = series.find((entry) => entry.uid === uid)
    const occurrence = convertComponent(component, zones, mainSeries)
    if (mainSeries) addException(mainSeries, occurrence)
    else singleOccurrences.push(occurrence)
  }
  const title = valueIn({ ...calendar, name: '', components: [] }, 'NAME')
  return { '@type': 'Group', ...(title && { title: unescaped(title) }), entries: [...series, ...singleOccurrences] }
}

/**
 * Stores an occurrence as a patch of its series, which is changed in place. If the series has the
 * title A and a location, and the occurrence has the title B and no location, the patch is the
 * title B and null for the locations.
 */
function addException(series: JsonObject, occurrence: JsonObject): void {
  const recurrenceId = String(occurrence.recurrenceId)
  // Without this, each exception would set the rules and the exceptions of its series to null,
  // because an occurrence normally has none.
  const { recurrenceRules: _, excludedRecurrenceRules: __, recurrenceOverrides, ...seriesMembers } = series
  // Names from both sides are needed: those of the occurrence for added members, those of the
  // series for removed ones.
  const memberNames = new Set([...Object.keys(seriesMembers), ...Object.keys(occurrence)]).difference(
    new Set(IDENTITY_MEMBERS),
  )
  // A missing member counts as null here, so one that both sides lack in different ways is no
  // change.
  const changed = [...memberNames].filter(
    (name) => canonicalJson(seriesMembers[name] ?? null) !== canonicalJson(occurrence[name] ?? null),
  )
  const patch = Object.fromEntries(changed.map((name) => [name, occurrence[name] ?? null]))
  // The recurrenceId already gives the start of an occurrence that wasn't moved. One with the
  // recurrenceId 2025-03-10T09:00:00 that starts at 11:00 gets the start 2025-03-10T11:00:00.
  const start = occurrence.start === recurrenceId || occurrence.start === undefined ? {} : { start: occurrence.start }
  // Replaces what EXDATE or RDATE has set for the same date, instead of merging with it.
  series.recurrenceOverrides = Object.assign(recurrenceOverrides ?? {}, { [recurrenceId]: { ...start, ...patch } })
}

/** Converts an event or a task to an entry. The recurrenceId of an occurrence is in the zone of its series. */
export function convertComponent(component: Component, zones: FileZones, series?: JsonObject): JsonObject {
  const isTask = component.name === 'VTODO'
  const reading: ConversionState = { entry: { '@type': isTask ? 'Task' : 'Event' }, isTask, zones, allDay: false }
  // 0 for DTSTART, 1 for DUE and -1 for all others, which keep their order in the file.
  const timeOrder = ({ name }: Property) => ['DTSTART', 'DUE'].indexOf(name)
  // A file may list its properties in any order, but DTEND, RRULE, EXDATE and RECURRENCE-ID can't
  // be read without the zone and the start. DTSTART comes before DUE because the first of them
  // that has a zone sets that of the entry.
  const [times, others] = [
    component.properties.filter((one) => timeOrder(one) >= 0),
    component.properties.filter((one) => timeOrder(one) < 0),
  ]
  const kept: unknown[] = []
  // Held back until the entry is complete, so that they change the result of the other properties
  // and not the other way round.
  const jsonProperties: Property[] = []
  for (const each of [...times.sort((a, b) => timeOrder(a) - timeOrder(b)), ...others]) {
    if (each.name === 'JSPROP') jsonProperties.push(each)
    else if (each.name === 'RECURRENCE-ID') readRecurrenceId(reading, each, series)
    else if (!isConverted(reading, each)) kept.push(toJcal(each))
  }
  // An all-day event without an end lasts one day.
  if (reading.allDay && !isTask) reading.entry.duration ??= 'P1D'
  // The filter also does the conversion: a component that can be read adds its member to the
  // entry, and the remaining ones are kept. It runs after the properties because a VLOCATION looks
  // for the location that LOCATION has created.
  const keptComponents = component.components
    .filter((each) => !succeeds(() => readComponent(reading, each)))
    .map(componentToJcal)
  const iCalendar = {
    name: component.name.toLowerCase(),
    ...(kept.length > 0 && { properties: kept }),
    ...(keptComponents.length > 0 && { components: keptComponents }),
  }
  return withJsonProperties(
    { ...reading.entry, ...(kept.length + keptComponents.length > 0 && { iCalendar }) },
    jsonProperties,
  )
}

/** Sets the members that are written as JSPROP. */
function withJsonProperties(entry: JsonObject, jsonProperties: Property[]): JsonObject {
  // If two of them have the same pointer, the later one counts. The values are parsed outside
  // `succeeds`, so text that isn't JSON makes the whole conversion throw.
  const members = jsonProperties.map(({ parameters, value }) => [
    parameters.JSPTR?.[0] ?? '',
    JSON.parse(unescaped(value)) as unknown,
  ])
  return members.length > 0 ? applyOverride(entry, Object.fromEntries(members)) : entry
}

/** Whether a property becomes a member. An invalid one is only kept, unless it is a time: then the entry is invalid. */
function isConverted(reading: ConversionState, property: Property): boolean {
  return isTimeProperty(property) ? readProperty(reading, property) : succeeds(() => readProperty(reading, property))
}

/**
 * Treats an exception like a property without a member, so that the content is kept as jCal. An
 * alarm with the trigger "soon", for example, doesn't make the file unreadable:
 * `Temporal.Duration.from` throws before an alert is added.
 */
function succeeds(read: () => boolean): boolean {
  try {
    return read()
  } catch {
    return false
  }
}

/** Sets the member for a property. Returns false if there is none. */
function readProperty(reading: ConversionState, property: Property): boolean {
  const { entry, isTask } = reading
  const { name, parameters, value } = property
  // Returning false keeps the empty property in `iCalendar`.
  if (value === '') return false
  const setValue = (member: string, content: unknown) => {
    entry[member] = content
    return true
  }
  // Doesn't return, because the text of the summary still has to be converted below.
  if (name === 'SUMMARY' && parameters.LANGUAGE) entry.locale = parameters.LANGUAGE[0]
  // STYLED-DESCRIPTION has the same text with its formatting.
  if (name === 'DESCRIPTION' && entry.descriptionContentType) return true
  // Properties whose value alone determines the member. Those that also need parameters or other
  // members of the entry are handled in the switch.
  for (const [names, convert] of SIMPLE_PROPERTIES) {
    const member = keyOf(names, name)
    if (member) return setValue(member, convert(value))
  }
  const set = keyOf(SETS, name)
  // Merged with what is there, since such a property can occur several times. A list of A and B
  // followed by another one with C gives all three.
  if (set) return setValue(set, { ...(entry[set] as JsonObject | undefined), ...setOf(textList(value)) })
  switch (name) {
    case 'DTSTART':
      return readStart(reading, 'start', property)
    case 'DUE':
      return readStart(reading, 'due', property)
    case 'DTEND':
      // JSCalendar has no end for an event, so it becomes the time from the start, which must have
      // been read by now.
      return setValue('duration', durationUntil(reading, timeOf(reading.zones, property)))
    case 'DURATION':
      // The detour through Temporal throws if the text is no duration.
      return setValue(isTask ? 'estimatedDuration' : 'duration', Temporal.Duration.from(value).toString())
    case 'ESTIMATED-DURATION':
      return setValue('estimatedDuration', value)
    // Works in either order: this replaces the text of a DESCRIPTION that came before, and one
    // that comes later is skipped above.
    case 'STYLED-DESCRIPTION':
      entry.descriptionContentType = parameters.FMTTYPE?.[0] ?? 'text/plain'
      return setValue('description', unescaped(value))
    case 'CLASS':
      // An unknown class hides the details of an entry rather than showing them.
      return setValue('privacy', keyOf(PRIVACIES, value.toUpperCase()) ?? 'private')
    case 'TRANSP':
      return setValue('freeBusyStatus', keyOf(TRANSPARENCIES, value.toUpperCase()) ?? 'busy')
    case 'STATUS':
      return setValue(isTask ? 'progress' : 'status', value.toLowerCase())
    case 'COMPLETED':
      return setValue('progressUpdated', instant(value))
    case 'RRULE':
      return addTo(entry, 'recurrenceRules', ruleOf(reading, value))
    case 'EXRULE':
      return addTo(entry, 'excludedRecurrenceRules', ruleOf(reading, value))
    case 'EXDATE':
    case 'RDATE':
      return readDates(reading, property)
    case 'ORGANIZER':
      entry.replyTo = { [methodOf(value)]: value }
      // An organizer with nothing but an address is only somebody to reply to. With a name or a
      // key, it also becomes a participant, which an ATTENDEE with the same address is merged
      // into.
      return parameters.CN || parameters.JSID ? readParticipant(entry, property, { owner: true }) : true
    case 'ATTENDEE': {
      // With a missing or unknown role, the guest gets no role from this property but keeps those
      // it already has.
      const role = keyOf(ROLES, parameters.ROLE?.[0]?.toUpperCase() ?? '')
      return readParticipant(entry, property, role ? { [role]: true } : {})
    }
    case 'LOCATION':
      return addToMap(entry, 'locations', property, { name: unescaped(value) })
    case 'GEO':
      return readPosition(entry, property)
    case 'CONFERENCE':
      return addToMap(entry, 'virtualLocations', property, {
        ...(parameters.LABEL && { name: parameters.LABEL[0] }),
        uri: value,
        ...(parameters.FEATURE && { features: setOf(parameters.FEATURE.map((feature) => feature.toLowerCase())) }),
      })
    case 'ATTACH':
    case 'LINK':
    case 'IMAGE':
    case 'URL':
      return addToMap(entry, 'links', property, linkOf(property))
    case 'RELATED-TO': {
      const relation = parameters.RELTYPE ? { relation: setOf(parameters.RELTYPE.map((one) => one.toLowerCase())) } : {}
      return putIntoMap(entry, 'relatedTo', unescaped(value), relation)
    }
    default:
      return false
  }
}

const SIMPLE_PROPERTIES: [Record<string, string>, (value: string) => unknown][] = [
  [TEXTS, unescaped],
  [NUMBERS, Number],
  [INSTANTS, instant],
]

/**
 * Appends, because a file can have several rules. They are collected in a list even if there is
 * one, which `hasSeveralRules` relies on.
 */
function addTo(entry: JsonObject, member: string, value: unknown): true {
  entry[member] = [...((entry[member] as unknown[] | undefined) ?? []), value]
  return true
}

/**
 * JSCalendar writes a set as an object whose values are true, so duplicates collapse.
 */
const setOf = (keys: string[]) => Object.fromEntries(keys.map((key) => [key, true]))

/** Derived from the content, so that converting a file twice gives the same entries. */
const keyFor = (content: string) => hash('sha1', content).slice(0, 16)

/** Adds an entry to a map. Its key is in the file if Tavro has written it, otherwise it is derived from the content. */
function addToMap(
  entry: JsonObject,
  mapName: string,
  { name, parameters, value }: Property,
  content: JsonObject,
): true {
  const key = parameters.JSID?.[0] ?? keyFor(`${name}:${value}`)
  // Members that the map already has for this key win over the new ones. They have to be merged
  // here because `putIntoMap` replaces the whole value.
  return putIntoMap(entry, mapName, key, { ...content, ...valueInMap(entry, mapName, key) })
}

/**
 * Keys come from the file and can be any text. With the check for own members, a key such as
 * "constructor" doesn't return what all objects inherit.
 */
function valueInMap(entry: JsonObject, mapName: string, key: string): JsonObject {
  const map = entry[mapName]
  const content = isObject(map) && Object.hasOwn(map, key) ? map[key] : undefined
  return objectOf(content)
}

/** Changes the map in place, because some meetings have thousands of guests, locations or links. */
function putIntoMap(entry: JsonObject, mapName: string, key: string, content: JsonObject): true {
  if (!isObject(entry[mapName])) entry[mapName] = {}
  setMember(entry[mapName] as JsonObject, key, content)
  return true
}

function linkOf({ name, parameters, value }: Property): JsonObject {
  const type = parameters.FMTTYPE?.[0]
  // The content itself is in the file as base64, so it becomes a data URL, such as
  // data:image/png;base64 followed by the value.
  const isBinary = parameters.VALUE?.[0]?.toUpperCase() === 'BINARY'
  // ATTACH and URL have a fixed relation. LINK and IMAGE take theirs from a parameter, if there is
  // one.
  const rel = { ATTACH: 'enclosure', URL: 'describedby' }[name] ?? parameters.LINKREL?.[0]
  return {
    href: isBinary ? `data:${type ?? 'application/octet-stream'};base64,${value}` : value,
    ...(rel && { rel }),
    ...(type && { contentType: type }),
    ...(parameters.LABEL && { title: parameters.LABEL[0] }),
    ...(parameters.SIZE && { size: Number(parameters.SIZE[0]) }),
    ...(parameters.DISPLAY && { display: setOf(parameters.DISPLAY.map((one) => one.toLowerCase())) }),
  }
}

const methodOf = (address: string) => (/^mailto:/i.test(address) ? 'imip' : 'other')

/**
 * Adds a guest or merges it with one that is already known, as when somebody is both ORGANIZER and
 * ATTENDEE. Later parameters replace earlier ones, and absent ones leave them unchanged.
 */
function readParticipant(entry: JsonObject, { parameters, value }: Property, roles: JsonObject): true {
  const participants = (entry.participants ?? {}) as Record<string, JsonObject>
  const method = methodOf(value)
  const sendTo = { [method]: value }
  // Each participant in the map was added by this function, so it has a `sendTo`.
  const isSame = (key: string) => (participants[key]!.sendTo as JsonObject)[method] === value
  const key = parameters.JSID?.[0] ?? Object.keys(participants).find(isSame) ?? keyFor(value.toLowerCase())
  const existing = valueInMap(entry, 'participants', key)
  // Of the kinds of guests, ROOM is called location in JSCalendar. The others are only put in
  // lower case.
  const { CN, PARTSTAT, RSVP, EMAIL, CUTYPE } = parameters
  // An owner who is also listed as chair ends up with both roles.
  const mergedRoles = { ...(existing.roles as JsonObject | undefined), ...roles }
  return putIntoMap(entry, 'participants', key, {
    ...existing,
    sendTo,
    ...(CN && { name: CN[0] }),
    ...(EMAIL && { email: EMAIL[0] }),
    ...(CUTYPE && { kind: CUTYPE[0]!.toLowerCase().replace(/^room$/, 'location') }),
    ...(PARTSTAT && { participationStatus: PARTSTAT[0]!.toLowerCase() }),
    ...(RSVP && { expectReply: RSVP[0]!.toUpperCase() === 'TRUE' }),
    ...(Object.keys(mergedRoles).length > 0 && { roles: mergedRoles }),
  })
}

/**
 * Returns false for a component that has no member, which the caller then keeps as a whole.
 */
function readComponent({ entry }: ConversionState, component: Component): boolean {
  const text = (name: string) => {
    const value = valueIn(component, name)
    return value === undefined ? undefined : unescaped(value)
  }
  if (component.name === 'VALARM') {
    // Alerts without a key are numbered in the order of the file: k1, k2 and so on.
    const key = text('JSID') ?? `k${Object.keys(entry.alerts ?? {}).length + 1}`
    return putIntoMap(entry, 'alerts', key, alertOf(component))
  }
  // A location has no place for nested components, so a VLOCATION that has some isn't taken apart.
  if (component.name !== 'VLOCATION' || component.components.length > 0) return false
  const [name, description, coordinates, locationTypes] = ['NAME', 'DESCRIPTION', 'COORDINATES', 'LOCATION-TYPE'].map(
    text,
  )
  const kept = component.properties.filter((property) => !PLACE_PROPERTIES.includes(property.name))
  const locations = (entry.locations ?? {}) as Record<string, JsonObject>
  // The name of one of them is also in LOCATION, for programs that only support that.
  const isRepeated = (id: string) => name && locations[id]!.name === name
  // A match by name replaces the entry that LOCATION has created, so the place isn't listed twice.
  const key = text('JSID') ?? Object.keys(locations).find(isRepeated) ?? keyFor(`${name}:${coordinates}:${text('UID')}`)
  return putIntoMap(entry, 'locations', key, {
    ...(name && { name }),
    ...(description && { description }),
    ...(coordinates && { coordinates }),
    ...(locationTypes && { locationTypes: setOf(locationTypes.split(',')) }),
    ...(kept.length > 0 && { iCalendar: { name: 'vlocation', properties: kept.map(toJcal) } }),
  })
}

/**
 * These become members of the location or its key. Other properties, including UID, are kept in
 * the location's own `iCalendar`.
 */
const PLACE_PROPERTIES = ['JSID', 'NAME', 'DESCRIPTION', 'COORDINATES', 'LOCATION-TYPE']

/** GEO has the coordinates of the main location, for programs that only support that. */
function readPosition(entry: JsonObject, { parameters, value }: Property): boolean {
  const key = parameters.JSID?.[0] ?? Object.keys(entry.locations ?? {})[0] ?? keyFor(value)
  // GEO separates latitude and longitude by a semicolon, a geo URI by a comma: 52.5;13.4 becomes
  // geo:52.5,13.4.
  const coordinates = `geo:${value.replace(';', ',')}`
  // Coordinates that the location already has take precedence.
  return putIntoMap(entry, 'locations', key, { coordinates, ...valueInMap(entry, 'locations', key) })
}

const ALERT_PROPERTIES = ['ACTION', 'TRIGGER', 'ACKNOWLEDGED', 'JSID']

function alertOf(alarm: Component): JsonObject {
  const trigger = alarm.properties.find(({ name }) => name === 'TRIGGER')
  const [action, acknowledged] = ['ACTION', 'ACKNOWLEDGED'].map((name) => valueIn(alarm, name))
  // Other actions, such as AUDIO, have no counterpart. The alert then gets no action, and the
  // property is kept below.
  const isStandard = action === 'DISPLAY' || action === 'EMAIL'
  const kept = alarm.properties.filter(
    ({ name }) => !ALERT_PROPERTIES.includes(name) || (name === 'ACTION' && !isStandard),
  )
  return {
    ...(isStandard && { action: action.toLowerCase() }),
    ...(trigger && { trigger: triggerOf(trigger) }),
    ...(acknowledged && { acknowledged: instant(acknowledged) }),
    ...(kept.length > 0 && { iCalendar: { name: 'valarm', properties: kept.map(toJcal) } }),
  }
}

function triggerOf({ parameters, value }: Property): JsonObject {
  // A date starts with a digit, but a duration with P or a sign, as in -PT15M for a quarter of an
  // hour before.
  if (/^\d/.test(value)) return { '@type': 'AbsoluteTrigger', when: instant(value) }
  // The start is the default in both formats, so it isn't written.
  const relativeTo = parameters.RELATED?.[0]?.toUpperCase() === 'END' ? { relativeTo: 'end' } : {}
  return { '@type': 'OffsetTrigger', offset: Temporal.Duration.from(value).toString(), ...relativeTo }
}

/** Converts a property without a JSCalendar member to the format in which mail servers keep it (jCal, RFC 7265). */
function toJcal({ name, parameters, value }: Property): unknown[] {
  // jCal has a plain value for a parameter with one value and a list for several.
  const jcalParameters = Object.entries(parameters).map(([key, values]) => [
    key.toLowerCase(),
    values.length > 1 ? values : values[0],
  ])
  // The type is "unknown" because nothing here determines it. X-COLOR;A=1:red becomes x-color, a
  // map of a to 1, "unknown" and red.
  return [name.toLowerCase(), Object.fromEntries(jcalParameters), 'unknown', unescaped(value)]
}

function componentToJcal({ name, properties, components }: Component): unknown[] {
  return [name.toLowerCase(), properties.map(toJcal), components.map(componentToJcal)]
}

/** Parses a time. The zone of a day is ignored, so it doesn't have to be a known one. */
function timeOf(zones: FileZones, property: Property, ignoresZone = false): FileTime {
  // Accepts 20250310, 20250310T090000 and 20250310T090000Z. With anything else the parts are
  // undefined, and the text built from them is no valid time.
  const [, year, month, day, time, utc] = /^(\d{4})(\d\d)(\d\d)(?:T(\d{6})(Z?))?$/.exec(property.value.trim()) ?? []
  const clockTime = time?.replace(/(..)(..)(..)/, '$1:$2:$3') ?? '00:00:00'
  const local = formatLocalTime(localTime(`${year}-${month}-${day}T${clockTime}`))
  if (time === undefined) return { local, isDate: true }
  const tzid = ignoresZone ? undefined : tzidIn(property)
  // A trailing Z takes precedence over a TZID. The local time is passed on because a zone that is
  // only defined in the file is looked up by its offsets from then on.
  const zone = utc ? 'Etc/UTC' : tzid ? zones.zoneOf(tzid, local) : undefined
  return { local, isDate: false, ...(zone && { zone }) }
}

function readStart(reading: ConversionState, member: 'start' | 'due', property: Property): true {
  const { entry } = reading
  const time = timeOf(reading.zones, property)
  if (time.isDate) {
    reading.allDay = true
    entry.showWithoutTime = true
  } else if (time.zone) entry.timeZone ??= time.zone
  // Has to follow the assignment of the zone. The property that sets the zone stays as written,
  // and a DUE in another zone is converted to that of DTSTART.
  entry[member] = inZoneOfEntry(entry, time)
  return true
}

/** Converts a time to the zone of its entry. */
function inZoneOfEntry({ timeZone }: JsonObject, { local, zone }: FileTime): string {
  // A time without a zone is taken as it is. In an entry in America/New_York, 18:00 UTC on 15
  // January becomes 13:00.
  return zone && timeZone && zone !== timeZone ? changeZone(local, zone, String(timeZone)) : local
}

function durationUntil({ entry, allDay }: ConversionState, end: FileTime): string {
  const start = localTime(entry.start)
  // Without a zone, the difference between the local times counts: from 10 to 12 March is P2D.
  if (allDay || !entry.timeZone) return start.until(localTime(end.local)).toString()
  const [from, to] = [
    toZonedTime(entry.start, String(entry.timeZone)),
    toZonedTime(end.local, end.zone ?? String(entry.timeZone)),
  ]
  // The duration doesn't show that the end was given in another zone, so this is recorded
  // separately.
  if (end.zone && end.zone !== entry.timeZone) entry.endTimeZone = end.zone
  // Counts elapsed hours, not calendar days. In Berlin, from noon on 29 March 2025 to noon on the
  // next day is PT23H, because clocks go forward that night.
  return from.toInstant().until(to.toInstant(), { largestUnit: 'hour' }).toString()
}

/** Many programs confuse days and times, so the kind of the series decides. */
function recurrenceIdFor({ entry, allDay }: ConversionState, time: FileTime): string {
  if (allDay) return `${time.local.slice(0, 10)}T00:00:00`
  // An excluded day 20250317 in a series that starts at 09:00 means 2025-03-17T09:00:00. At
  // midnight it would match no occurrence.
  if (time.isDate) return `${time.local.slice(0, 10)}${String(entry.start ?? entry.due).slice(10)}`
  return inZoneOfEntry(entry, time)
}

function readDates(reading: ConversionState, { name, parameters, value }: Property): true {
  const { entry } = reading
  const dates = value.split(',').map((part) => {
    // An RDATE can be a period, whose second part is a duration or an end: 20250310T090000/PT2H
    // and 20250310T090000/20250310T110000 both give PT2H.
    const [start = '', end] = part.split('/')
    const date = recurrenceIdFor(reading, timeOf(reading.zones, { name, parameters, value: start }, reading.allDay))
    if (name === 'EXDATE') return [date, { excluded: true }]
    // An empty patch adds the date with everything as in the series.
    if (end === undefined) return [date, {}]
    const duration = end.startsWith('P')
      ? end
      : localTime(date).until(localTime(inZoneOfEntry(entry, timeOf(reading.zones, { name, parameters, value: end }))))
    return [date, { duration: duration.toString() }]
  })
  // In place, because a long series can have thousands of these properties.
  entry.recurrenceOverrides = Object.assign(entry.recurrenceOverrides ?? {}, Object.fromEntries(dates))
  return true
}

function readRecurrenceId(reading: ConversionState, property: Property, series?: JsonObject): void {
  // Thrown outside `succeeds`, so it rejects the file instead of keeping the property and changing
  // a single date.
  if (property.parameters.RANGE) throw new RangeError('Changes of all future occurrences are not supported.')
  const isAllDaySeries = series?.showWithoutTime === true
  // In an all-day series only the day counts, so an unknown TZID doesn't matter here.
  const time = timeOf(reading.zones, property, isAllDaySeries)
  const { entry } = reading
  // Without a series to refer to, the time stays in its own zone, which is null if it has none.
  // Otherwise it is converted with the zone and start of the series, so that it can serve as the
  // key of an exception.
  if (!series) {
    entry.recurrenceId = time.local
    entry.recurrenceIdTimeZone = time.zone ?? null
  } else entry.recurrenceId = recurrenceIdFor({ ...reading, entry: series, allDay: isAllDaySeries }, time)
}

function ruleOf({ entry, allDay }: ConversionState, text: string): JsonObject {
  const series: SeriesTime = { allDay, ...(entry.timeZone ? { timeZone: String(entry.timeZone) } : {}) }
  // Makes the end fit the kind of the series before the rule is parsed: a day for all-day series,
  // a time for others, and no Z if the entry has no zone.
  const until = (_: string, date: string, time = '') => {
    if (allDay) return `UNTIL=${date}`
    // An end without a time includes the whole day.
    return `UNTIL=${date}${time === '' ? 'T235959' : entry.timeZone ? time : time.replace('Z', '')}`
  }
  const rule = recurrenceFromText(text.replace(/UNTIL=(\d{8})(T\d{6}Z?)?/i, until), series)
  // For an all-day series, the UTC date can be a day off. Midnight on 1 April 2025 in Berlin is
  // 20250331T220000Z, so `lastDay` gets the full time, and its result replaces the day cut off
  // above.
  const [, utcEnd] = /UNTIL=(\d{8}T\d{6})Z/i.exec(text) ?? []
  return allDay && utcEnd ? { ...rule, until: lastDay(instant(utcEnd).slice(0, -1)) } : rule
}

/**
 * Expects a full date and time and reads it as UTC even without the Z: 20250310T090000 becomes
 * 2025-03-10T09:00:00Z.
 */
function instant(value: string): string {
  const [, year, month, day, hours, minutes, seconds] = /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z?$/.exec(value) ?? []
  return `${formatLocalTime(localTime(`${year}-${month}-${day}T${hours}:${minutes}:${seconds}`))}Z`
}
