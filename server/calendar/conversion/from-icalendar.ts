import { hash } from 'node:crypto'
import { applyOverride, setMember } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { inZone, localTime, placed, stamp } from '../local-time.ts'
import { recurrenceFromText, type SeriesTime } from '../recurrence/recurrence-text.ts'
import { INSTANTS, keyOf, NUMBERS, PRIVACIES, ROLES, SETS, TEXTS, TRANSPARENCIES } from './converted-properties.ts'
import { FileZones } from './file-zones.ts'
import {
  type Component,
  type ICalendar,
  isEventOrTask,
  type Property,
  tellsTimes,
  textList,
  unescaped,
  valueIn,
  zoneNameOf,
} from './icalendar-text.ts'

/** An entry while it is read; what later properties mean depends on when it happens. */
interface Reading {
  entry: JsonObject
  isTask: boolean
  zones: FileZones
  allDay: boolean
}

/** A time of the file: on the clock of its zone, which is missing for one that is the same everywhere. */
interface FileTime {
  local: string
  zone?: string
  isDate: boolean
}

const NOT_OF_PATCHES = ['@type', 'uid', 'recurrenceId', 'recurrenceIdTimeZone', 'start']

/**
 * The entries of a calendar file as a JSCalendar group (RFC 8984), the changed dates of each series within it. What has no
 * place there stays in `iCalendar`. Throws for a file of which a date, a rule or a zone cannot be understood.
 */
export function fromIcalendar(calendar: ICalendar): JsonObject {
  const zones = new FileZones(calendar.timeZones)
  const all = calendar.entries.filter(isEventOrTask)
  const isDate = (component: Component) => valueIn(component, 'RECURRENCE-ID') !== undefined
  const series = all.filter((component) => !isDate(component)).map((component) => entryOf(component, zones))
  const alone: JsonObject[] = []
  for (const component of all.filter(isDate)) {
    const uid = unescaped(valueIn(component, 'UID') ?? '')
    const master = series.find((entry) => entry.uid === uid)
    const date = entryOf(component, zones, master)
    if (master) addDate(master, date)
    else alone.push(date)
  }
  const title = valueIn({ ...calendar, name: '', components: [] }, 'NAME')
  return { '@type': 'Group', ...(title && { title: unescaped(title) }), entries: [...series, ...alone] }
}

function addDate(series: JsonObject, date: JsonObject): void {
  const recurrenceId = String(date.recurrenceId)
  const { recurrenceRules: _, excludedRecurrenceRules: __, recurrenceOverrides, ...single } = series
  const names = new Set([...Object.keys(single), ...Object.keys(date)]).difference(new Set(NOT_OF_PATCHES))
  const changed = [...names].filter((name) => canonicalJson(single[name] ?? null) !== canonicalJson(date[name] ?? null))
  const patch = Object.fromEntries(changed.map((name) => [name, date[name] ?? null]))
  const start = date.start === recurrenceId || date.start === undefined ? {} : { start: date.start }
  series.recurrenceOverrides = Object.assign(recurrenceOverrides ?? {}, { [recurrenceId]: { ...start, ...patch } })
}

/** One event or task; a date of a series is told on the clock of the series. */
export function entryOf(component: Component, zones: FileZones, series?: JsonObject): JsonObject {
  const isTask = component.name === 'VTODO'
  const reading: Reading = { entry: { '@type': isTask ? 'Task' : 'Event' }, isTask, zones, allDay: false }
  const rank = ({ name }: Property) => ['DTSTART', 'DUE'].indexOf(name)
  const [times, others] = [
    component.properties.filter((one) => rank(one) >= 0),
    component.properties.filter((one) => rank(one) < 0),
  ]
  const rows: unknown[] = []
  const extensions: Property[] = []
  for (const each of [...times.sort((a, b) => rank(a) - rank(b)), ...others]) {
    if (each.name === 'JSPROP') extensions.push(each)
    else if (each.name === 'RECURRENCE-ID') readRecurrenceId(reading, each, series)
    else if (!hasPlace(reading, each)) rows.push(rowOf(each))
  }
  // What happens on a day and tells no end takes that day.
  if (reading.allDay && !isTask) reading.entry.duration ??= 'P1D'
  const inner = component.components.filter((each) => !isRead(() => readComponent(reading, each))).map(preserved)
  const iCalendar = {
    name: component.name.toLowerCase(),
    ...(rows.length > 0 && { properties: rows }),
    ...(inner.length > 0 && { components: inner }),
  }
  return extended({ ...reading.entry, ...(rows.length + inner.length > 0 && { iCalendar }) }, extensions)
}

/** Puts in place what only JSCalendar can say. */
function extended(entry: JsonObject, extensions: Property[]): JsonObject {
  const members = extensions.map(({ parameters, value }) => [
    parameters.JSPTR?.[0] ?? '',
    JSON.parse(unescaped(value)) as unknown,
  ])
  return members.length > 0 ? applyOverride(entry, Object.fromEntries(members)) : entry
}

/** What makes no sense has no place in the entry, and keeps it back only where it tells when that happens. */
function hasPlace(reading: Reading, property: Property): boolean {
  return tellsTimes(property) ? readProperty(reading, property) : isRead(() => readProperty(reading, property))
}

function isRead(read: () => boolean): boolean {
  try {
    return read()
  } catch {
    return false
  }
}

/** Puts one property into the entry; false when it has no place there. */
function readProperty(reading: Reading, property: Property): boolean {
  const { entry, isTask } = reading
  const { name, parameters, value } = property
  if (value === '') return false
  const put = (member: string, content: unknown) => {
    entry[member] = content
    return true
  }
  if (name === 'SUMMARY' && parameters.LANGUAGE) entry.locale = parameters.LANGUAGE[0]
  // The styled text says the same, and more.
  if (name === 'DESCRIPTION' && entry.descriptionContentType) return true
  for (const [names, read] of SIMPLE) {
    const member = keyOf(names, name)
    if (member) return put(member, read(value))
  }
  const set = keyOf(SETS, name)
  if (set) return put(set, { ...(entry[set] as JsonObject | undefined), ...setOf(textList(value)) })
  switch (name) {
    case 'DTSTART':
      return readStart(reading, 'start', property)
    case 'DUE':
      return readStart(reading, 'due', property)
    case 'DTEND':
      return put('duration', lengthUntil(reading, timeOf(reading.zones, property)))
    case 'DURATION':
      return put(isTask ? 'estimatedDuration' : 'duration', Temporal.Duration.from(value).toString())
    case 'ESTIMATED-DURATION':
      return put('estimatedDuration', value)
    case 'STYLED-DESCRIPTION':
      entry.descriptionContentType = parameters.FMTTYPE?.[0] ?? 'text/plain'
      return put('description', unescaped(value))
    case 'CLASS':
      return put('privacy', keyOf(PRIVACIES, value.toUpperCase()) ?? 'private')
    case 'TRANSP':
      return put('freeBusyStatus', keyOf(TRANSPARENCIES, value.toUpperCase()) ?? 'busy')
    case 'STATUS':
      return put(isTask ? 'progress' : 'status', value.toLowerCase())
    case 'COMPLETED':
      return put('progressUpdated', instant(value))
    case 'RRULE':
      return addTo(entry, 'recurrenceRules', ruleOf(reading, value))
    case 'EXRULE':
      return addTo(entry, 'excludedRecurrenceRules', ruleOf(reading, value))
    case 'EXDATE':
    case 'RDATE':
      return readDates(reading, property)
    case 'ORGANIZER':
      entry.replyTo = { [methodOf(value)]: value }
      return parameters.CN || parameters.JSID ? readParticipant(entry, property, { owner: true }) : true
    case 'ATTENDEE': {
      const role = keyOf(ROLES, parameters.ROLE?.[0]?.toUpperCase() ?? '')
      return readParticipant(entry, property, role ? { [role]: true } : {})
    }
    case 'LOCATION':
      return addEntry(entry, 'locations', property, { name: unescaped(value) })
    case 'GEO':
      return readPosition(entry, property)
    case 'CONFERENCE':
      return addEntry(entry, 'virtualLocations', property, {
        ...(parameters.LABEL && { name: parameters.LABEL[0] }),
        uri: value,
        ...(parameters.FEATURE && { features: setOf(parameters.FEATURE.map((feature) => feature.toLowerCase())) }),
      })
    case 'ATTACH':
    case 'LINK':
    case 'IMAGE':
    case 'URL':
      return addEntry(entry, 'links', property, linkOf(property))
    case 'RELATED-TO': {
      const relation = parameters.RELTYPE ? { relation: setOf(parameters.RELTYPE.map((one) => one.toLowerCase())) } : {}
      return putEntry(entry, 'relatedTo', unescaped(value), relation)
    }
    default:
      return false
  }
}

const SIMPLE: [Record<string, string>, (value: string) => unknown][] = [
  [TEXTS, unescaped],
  [NUMBERS, Number],
  [INSTANTS, instant],
]

function addTo(entry: JsonObject, member: string, value: unknown): true {
  entry[member] = [...((entry[member] as unknown[] | undefined) ?? []), value]
  return true
}

const setOf = (keys: string[]) => Object.fromEntries(keys.map((key) => [key, true]))

/** The same for the same thing each time, so that a file that is read twice gives the same entries. */
const keyFor = (content: string) => hash('sha1', content).slice(0, 16)

/** An entry of a map of things that have no names in the file: under its own key, or one that is always the same. */
function addEntry(entry: JsonObject, member: string, { name, parameters, value }: Property, content: JsonObject): true {
  const key = parameters.JSID?.[0] ?? keyFor(`${name}:${value}`)
  return putEntry(entry, member, key, { ...content, ...entryAt(entry, member, key) })
}

function entryAt(entry: JsonObject, member: string, key: string): JsonObject {
  const known = entry[member]
  const content = object(known) && Object.hasOwn(known, key) ? known[key] : undefined
  return object(content) ? content : {}
}

/** In place: some meetings have thousands of guests, places or links. */
function putEntry(entry: JsonObject, member: string, key: string, content: JsonObject): true {
  if (!object(entry[member])) entry[member] = {}
  setMember(entry[member] as JsonObject, key, content)
  return true
}

function linkOf({ name, parameters, value }: Property): JsonObject {
  const type = parameters.FMTTYPE?.[0]
  const isBinary = parameters.VALUE?.[0]?.toUpperCase() === 'BINARY'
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

function readParticipant(entry: JsonObject, { parameters, value }: Property, roles: JsonObject): true {
  const participants = (entry.participants ?? {}) as Record<string, JsonObject>
  const method = methodOf(value)
  const sendTo = { [method]: value }
  const isSame = (key: string) => (participants[key]!.sendTo as JsonObject)[method] === value
  const key = parameters.JSID?.[0] ?? Object.keys(participants).find(isSame) ?? keyFor(value.toLowerCase())
  const before = entryAt(entry, 'participants', key)
  const { CN, PARTSTAT, RSVP, EMAIL, CUTYPE } = parameters
  const allRoles = { ...(before.roles as JsonObject | undefined), ...roles }
  return putEntry(entry, 'participants', key, {
    ...before,
    sendTo,
    ...(CN && { name: CN[0] }),
    ...(EMAIL && { email: EMAIL[0] }),
    ...(CUTYPE && { kind: CUTYPE[0]!.toLowerCase().replace(/^room$/, 'location') }),
    ...(PARTSTAT && { participationStatus: PARTSTAT[0]!.toLowerCase() }),
    ...(RSVP && { expectReply: RSVP[0]!.toUpperCase() === 'TRUE' }),
    ...(Object.keys(allRoles).length > 0 && { roles: allRoles }),
  })
}

function readComponent({ entry }: Reading, component: Component): boolean {
  const text = (name: string) => {
    const value = valueIn(component, name)
    return value === undefined ? undefined : unescaped(value)
  }
  if (component.name === 'VALARM') {
    const key = text('JSID') ?? `k${Object.keys(entry.alerts ?? {}).length + 1}`
    return putEntry(entry, 'alerts', key, alertOf(component))
  }
  if (component.name !== 'VLOCATION' || component.components.length > 0) return false
  const [name, description, coordinates, types] = ['NAME', 'DESCRIPTION', 'COORDINATES', 'LOCATION-TYPE'].map(text)
  const rest = component.properties.filter((property) => !PLACE_PROPERTIES.includes(property.name))
  const places = (entry.locations ?? {}) as Record<string, JsonObject>
  // LOCATION repeats the name of one of them for programs that know no other.
  const isRepeated = (id: string) => name && places[id]!.name === name
  const key = text('JSID') ?? Object.keys(places).find(isRepeated) ?? keyFor(`${name}:${coordinates}:${text('UID')}`)
  return putEntry(entry, 'locations', key, {
    ...(name && { name }),
    ...(description && { description }),
    ...(coordinates && { coordinates }),
    ...(types && { locationTypes: setOf(types.split(',')) }),
    ...(rest.length > 0 && { iCalendar: { name: 'vlocation', properties: rest.map(rowOf) } }),
  })
}

const PLACE_PROPERTIES = ['JSID', 'NAME', 'DESCRIPTION', 'COORDINATES', 'LOCATION-TYPE']

/** Where the place of an event is, for programs that know no better. */
function readPosition(entry: JsonObject, { parameters, value }: Property): boolean {
  const key = parameters.JSID?.[0] ?? Object.keys(entry.locations ?? {})[0] ?? keyFor(value)
  const coordinates = `geo:${value.replace(';', ',')}`
  return putEntry(entry, 'locations', key, { coordinates, ...entryAt(entry, 'locations', key) })
}

const ALERT_PROPERTIES = ['ACTION', 'TRIGGER', 'ACKNOWLEDGED', 'JSID']

function alertOf(alarm: Component): JsonObject {
  const trigger = alarm.properties.find(({ name }) => name === 'TRIGGER')
  const [action, acknowledged] = ['ACTION', 'ACKNOWLEDGED'].map((name) => valueIn(alarm, name))
  const isKnown = action === 'DISPLAY' || action === 'EMAIL'
  const rest = alarm.properties.filter(
    ({ name }) => !ALERT_PROPERTIES.includes(name) || (name === 'ACTION' && !isKnown),
  )
  return {
    ...(isKnown && { action: action.toLowerCase() }),
    ...(trigger && { trigger: triggerOf(trigger) }),
    ...(acknowledged && { acknowledged: instant(acknowledged) }),
    ...(rest.length > 0 && { iCalendar: { name: 'valarm', properties: rest.map(rowOf) } }),
  }
}

function triggerOf({ parameters, value }: Property): JsonObject {
  if (/^\d/.test(value)) return { '@type': 'AbsoluteTrigger', when: instant(value) }
  const relativeTo = parameters.RELATED?.[0]?.toUpperCase() === 'END' ? { relativeTo: 'end' } : {}
  return { '@type': 'OffsetTrigger', offset: Temporal.Duration.from(value).toString(), ...relativeTo }
}

/** A property that has no place in JSCalendar, as mail servers keep it too. */
function rowOf({ name, parameters, value }: Property): unknown[] {
  const told = Object.entries(parameters).map(([key, all]) => [key.toLowerCase(), all.length > 1 ? all : all[0]])
  return [name.toLowerCase(), Object.fromEntries(told), 'unknown', unescaped(value)]
}

function preserved({ name, properties, components }: Component): unknown[] {
  return [name.toLowerCase(), properties.map(rowOf), components.map(preserved)]
}

/** Of a day the zone says nothing, and nobody has to know it. */
function timeOf(zones: FileZones, property: Property, isDay = false): FileTime {
  const [, year, month, day, time, utc] = /^(\d{4})(\d\d)(\d\d)(?:T(\d{6})(Z?))?$/.exec(property.value.trim()) ?? []
  const clock = time?.replace(/(..)(..)(..)/, '$1:$2:$3') ?? '00:00:00'
  const local = stamp(localTime(`${year}-${month}-${day}T${clock}`))
  if (time === undefined) return { local, isDate: true }
  const name = isDay ? undefined : zoneNameOf(property)
  const zone = utc ? 'Etc/UTC' : name ? zones.named(name, local) : undefined
  return { local, isDate: false, ...(zone && { zone }) }
}

function readStart(reading: Reading, member: 'start' | 'due', property: Property): true {
  const { entry } = reading
  const time = timeOf(reading.zones, property)
  if (time.isDate) {
    reading.allDay = true
    entry.showWithoutTime = true
  } else if (time.zone) entry.timeZone ??= time.zone
  entry[member] = onClock(entry, time)
  return true
}

/** A time of the file on the clock of its entry. */
function onClock({ timeZone }: JsonObject, { local, zone }: FileTime): string {
  return zone && timeZone && zone !== timeZone ? inZone(local, zone, String(timeZone)) : local
}

function lengthUntil({ entry, allDay }: Reading, end: FileTime): string {
  const start = localTime(entry.start)
  if (allDay || !entry.timeZone) return start.until(localTime(end.local)).toString()
  const [from, to] = [
    placed(entry.start, String(entry.timeZone)),
    placed(end.local, end.zone ?? String(entry.timeZone)),
  ]
  if (end.zone && end.zone !== entry.timeZone) entry.endTimeZone = end.zone
  return from.toInstant().until(to.toInstant(), { largestUnit: 'hour' }).toString()
}

/** Dates and times are mixed up in the files of many programs: the series decides. */
function dateOfSeries({ entry, allDay }: Reading, time: FileTime): string {
  if (allDay) return `${time.local.slice(0, 10)}T00:00:00`
  if (time.isDate) return `${time.local.slice(0, 10)}${String(entry.start ?? entry.due).slice(10)}`
  return onClock(entry, time)
}

function readDates(reading: Reading, { name, parameters, value }: Property): true {
  const { entry } = reading
  const dates = value.split(',').map((one) => {
    const [start = '', end] = one.split('/')
    const date = dateOfSeries(reading, timeOf(reading.zones, { name, parameters, value: start }, reading.allDay))
    if (name === 'EXDATE') return [date, { excluded: true }]
    if (end === undefined) return [date, {}]
    const duration = end.startsWith('P')
      ? end
      : localTime(date).until(localTime(onClock(entry, timeOf(reading.zones, { name, parameters, value: end }))))
    return [date, { duration: duration.toString() }]
  })
  // In place: a long series can have thousands of these lines.
  entry.recurrenceOverrides = Object.assign(entry.recurrenceOverrides ?? {}, Object.fromEntries(dates))
  return true
}

function readRecurrenceId(reading: Reading, property: Property, series?: JsonObject): void {
  if (property.parameters.RANGE) throw new RangeError('A change of all further dates cannot be read.')
  const isDay = series?.showWithoutTime === true
  const time = timeOf(reading.zones, property, isDay)
  const { entry } = reading
  if (!series) {
    entry.recurrenceId = time.local
    entry.recurrenceIdTimeZone = time.zone ?? null
  } else entry.recurrenceId = dateOfSeries({ ...reading, entry: series, allDay: isDay }, time)
}

function ruleOf({ entry, allDay }: Reading, text: string): JsonObject {
  const series: SeriesTime = { allDay, ...(entry.timeZone ? { timeZone: String(entry.timeZone) } : {}) }
  const until = (_: string, date: string, time = '') => {
    if (allDay) return `UNTIL=${date}`
    // The whole last day, where a file names only that.
    return `UNTIL=${date}${time === '' ? 'T235959' : entry.timeZone ? time : time.replace('Z', '')}`
  }
  const rule = recurrenceFromText(text.replace(/UNTIL=(\d{8})(T\d{6}Z?)?/i, until), series)
  return rule
}

function instant(value: string): string {
  const [, year, month, day, hours, minutes, seconds] = /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z?$/.exec(value) ?? []
  return `${stamp(localTime(`${year}-${month}-${day}T${hours}:${minutes}:${seconds}`))}Z`
}
