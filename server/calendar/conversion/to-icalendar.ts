import { applyOverride, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object, text, trueKeys } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { escaped } from '../../lib/content-line.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { inZone, isZone } from '../local-time.ts'
import { textFromRecurrence } from '../recurrence/recurrence-text.ts'
import { calendarTimeZone } from './calendar-timezones.ts'
import { INSTANTS, NUMBERS, PRIVACIES, ROLES, SETS, TEXTS, TRANSPARENCIES } from './converted-properties.ts'
import { FileZones } from './file-zones.ts'
import { entryOf } from './from-icalendar.ts'
import { type Component, type ICalendar, type Property, property } from './icalendar-text.ts'

const UTC = ['UTC', 'Etc/UTC', 'Etc/GMT', 'GMT']
/** Those of a whole series, which its single dates do not have. */
const OF_SERIES = ['recurrenceRules', 'excludedRecurrenceRules', 'recurrenceOverrides']
/** The identity of a date, and what only a mail server knows: none of it is in question when a file is read back. */
const NOT_SAID = [...OF_SERIES, 'recurrenceId', 'recurrenceIdTimeZone', 'isOrigin', 'created', 'updated']
const MOST_EXCEPTIONS = 5000

/**
 * A JSCalendar group (RFC 8984) as a calendar file for any program. What iCalendar has no property for is added as JSPROP,
 * which others pass over: read back, each entry is what it was.
 */
export function toIcalendar(
  { entries, title }: { entries: JsonObject[]; title: string },
  productId: string,
): ICalendar {
  // One that nobody knows is told before anything else fails for it.
  for (const zone of new Set(entries.map(({ timeZone }) => timeZone))) if (text(zone)) calendarTimeZone(zone)
  const components = entries.flatMap(componentsOf)
  const zones = new Set(components.flatMap(({ properties }) => properties.flatMap((one) => one.parameters.TZID ?? [])))
  return {
    properties: [property('PRODID', escaped(productId)), property('NAME', escaped(title))],
    entries: components,
    // A property that was kept may name a zone that only its old file explained.
    timeZones: [...zones].filter(isZone).map(calendarTimeZone),
  }
}

/** An entry, and each date of it that is not like the others. */
function componentsOf(entry: JsonObject): Component[] {
  const single = Object.fromEntries(Object.entries(entry).filter(([name]) => !OF_SERIES.includes(name)))
  const overrides = Object.entries(overridesOf(entry))
  const changed = overrides.filter(([, patch]) => patch.excluded !== true && Object.keys(patch).length > 0)
  const { recurrenceId, timeZone, recurrenceIdTimeZone = timeZone } = entry
  const identity = text(recurrenceId)
    ? [dateProperty('RECURRENCE-ID', recurrenceId, { ...entry, timeZone: recurrenceIdTimeZone })]
    : []
  const series = componentOf(entry, [...identity, ...rulesOf(entry), ...datesOf(entry, overrides)])
  const dates = changed.map(([date, patch]) =>
    componentOf(applyOverride(startingAt(single, date), patch), [dateProperty('RECURRENCE-ID', date, entry)]),
  )
  return [series, ...dates]
}

/** The entry moved so that it starts, or is due, when a date of its series does. */
export function startingAt(entry: JsonObject, date: string): JsonObject {
  const anchor = entry.start ?? entry.due
  if (!text(anchor)) throw new RangeError('A series without a date.')
  const distance = Temporal.PlainDateTime.from(anchor).until(Temporal.PlainDateTime.from(date))
  const moved = (time: unknown) =>
    Temporal.PlainDateTime.from(String(time)).add(distance).toString({ smallestUnit: 'second' })
  return { ...entry, ...(text(entry.start) && { start: date }), ...(text(entry.due) && { due: moved(entry.due) }) }
}

function componentOf(entry: JsonObject, dates: Property[]): Component {
  const isTask = entry['@type'] === 'Task'
  const component: Component = {
    name: isTask ? 'VTODO' : 'VEVENT',
    properties: [
      ...plainProperties(entry),
      ...timesOf(entry, isTask).filter(({ value }) => value !== ''),
      ...dates,
      ...peopleOf(entry),
      ...linksOf(entry),
    ],
    components: [...placesOf(entry), ...entriesOf(entry.alerts).map((alert) => alarmOf(alert, entry))],
  }
  component.properties.push(...extensionsOf(entry, component))
  addKept(component, entry.iCalendar)
  return component
}

/** Adds what the mail server keeps of the file that an entry came from. */
function addKept(component: Component, iCalendar: unknown): void {
  const { properties, components, convertedProperties } = object(iCalendar) ? iCalendar : {}
  for (const [member, { parameters }] of entriesOf(convertedProperties)) {
    const told = component.properties.find(({ name }) => name === TEXTS[member])
    if (told) told.parameters = { ...keptParameters(parameters), ...told.parameters }
  }
  const written = new Set(component.properties.map(({ name }) => name))
  const kept = listOf(properties).map(keptProperty)
  component.properties.push(...kept.filter(({ name }) => !written.has(name)))
  component.components.push(...listOf(components).map(keptComponent))
}

function plainProperties(entry: JsonObject): Property[] {
  const { locale, description, descriptionContentType, privacy, freeBusyStatus, status, progress } = entry
  const told = (names: Record<string, string>, write: (value: unknown) => string) =>
    Object.entries(names).flatMap(([member, name]) => {
      const value = entry[member]
      return value === undefined || value === null || value === '' ? [] : [property(name, write(value))]
    })
  const isStyled = text(description) && text(descriptionContentType) && descriptionContentType !== 'text/plain'
  const properties = [
    ...told(TEXTS, (value) => escaped(String(value))),
    ...told(NUMBERS, (value) => String(Number(value))),
    ...told(INSTANTS, (value) => instantText(String(value))),
    ...told(SETS, (value) => trueKeys(value).map(escaped).join()),
    ...(isStyled ? [property('STYLED-DESCRIPTION', escaped(description), { FMTTYPE: [descriptionContentType] })] : []),
    ...(text(privacy) ? [property('CLASS', PRIVACIES[privacy] ?? 'PRIVATE')] : []),
    // Tasks have none: they take nobody's time.
    ...(text(freeBusyStatus) && entry['@type'] !== 'Task'
      ? [property('TRANSP', TRANSPARENCIES[freeBusyStatus] ?? 'OPAQUE')]
      : []),
    ...[status, progress].filter((one) => text(one)).map((one) => property('STATUS', escaped(one.toUpperCase()))),
  ].filter(({ value }) => value !== '')
  // Every entry of a file has a time stamp.
  if (!properties.some(({ name }) => name === 'DTSTAMP'))
    properties.push(property('DTSTAMP', instantText(String(entry.created ?? now())) || instantText(now())))
  if (text(locale)) for (const one of properties) if (one.name === 'SUMMARY') one.parameters.LANGUAGE = [locale]
  return properties
}

const now = () => Temporal.Now.instant().toString({ smallestUnit: 'second' })

/** Some programs forget the "Z" of an instant. One that says nothing at all is left out: it keeps no calendar back. */
function instantText(instant: string): string {
  try {
    const known = /(Z|[+-]\d\d:?\d\d)$/i.test(instant) ? instant : `${instant}Z`
    return Temporal.Instant.from(known).toString({ smallestUnit: 'second' }).replace(/[-:]/g, '')
  } catch {
    return ''
  }
}

function timesOf(entry: JsonObject, isTask: boolean): Property[] {
  const { start, due, duration, estimatedDuration, progress, progressUpdated } = entry
  return [
    ...(text(start) ? [dateProperty('DTSTART', start, entry)] : []),
    ...(isTask && text(due) ? [dateProperty('DUE', due, entry)] : []),
    ...(!isTask && text(duration) ? [property('DURATION', Temporal.Duration.from(duration).toString())] : []),
    ...(text(estimatedDuration) ? [property('ESTIMATED-DURATION', escaped(estimatedDuration))] : []),
    ...(progress === 'completed' && text(progressUpdated) ? [property('COMPLETED', instantText(progressUpdated))] : []),
  ]
}

/**
 * A time on the clock of an entry. Events of whole days are told as days, also where a mail server has given them the zone
 * of the file that they came from: other programs would show them from midnight to midnight.
 */
function dateProperty(name: string, time: string, entry: JsonObject): Property {
  const { '@type': type, showWithoutTime, timeZone } = entry
  const value = time.replace(/[-:]/g, '')
  if (showWithoutTime === true && time.endsWith('T00:00:00') && (type === 'Event' || !timeZone))
    return property(name, value.slice(0, 8), { VALUE: ['DATE'] })
  if (!timeZone) return property(name, value)
  return UTC.includes(String(timeZone))
    ? property(name, `${value}Z`)
    : property(name, value, { TZID: [String(timeZone)] })
}

function rulesOf(entry: JsonObject): Property[] {
  const { timeZone } = entry
  const until = (time: string) => {
    const { value, parameters } = dateProperty('UNTIL', time, entry)
    if (parameters.VALUE || !timeZone) return value
    return `${inZone(time, String(timeZone), 'UTC').replace(/[-:]/g, '')}Z`
  }
  return [
    ...listOf(entry.recurrenceRules).map((rule) => property('RRULE', textFromRecurrence(rule as JsonObject, until))),
    ...listOf(entry.excludedRecurrenceRules).map((rule) =>
      property('EXRULE', textFromRecurrence(rule as JsonObject, until)),
    ),
  ]
}

function datesOf(entry: JsonObject, overrides: [string, JsonObject][]): Property[] {
  const regular = regularDates(entry, overrides)
  return overrides.flatMap(([date, { excluded }]) => {
    if (excluded === true) return [dateProperty('EXDATE', date, entry)]
    // Some programs do not know added dates, so they are told only where the rule has none.
    return regular.has(date) ? [] : [dateProperty('RDATE', date, entry)]
  })
}

/** Those of the changed dates that the rule itself has. */
function regularDates(entry: JsonObject, overrides: [string, JsonObject][]): Set<string> {
  const dates = overrides.filter(([, patch]) => patch.excluded !== true && Object.keys(patch).length > 0)
  const [from, to] = [
    dates.map(([date]) => date).sort()[0],
    dates
      .map(([date]) => date)
      .sort()
      .at(-1),
  ]
  const start = entry.start ?? entry.due
  if (!from || !text(start)) return new Set()
  const rules = listOf(entry.recurrenceRules) as JsonObject[]
  return new Set([start, ...rules.flatMap((rule) => ruleStarts(rule, start, { from, to, limit: MOST_EXCEPTIONS }))])
}

function peopleOf({ replyTo, participants }: JsonObject): Property[] {
  const organizer = Object.values(object(replyTo) ? replyTo : {}).map(String)[0]
  const all = entriesOf(participants).map(([key, person]) => ({ key, person, address: addressOf(person) }))
  const owner = all.find(({ person, address }) => address === organizer && trueKeys(person.roles).includes('owner'))
  const guests = all.filter(({ person }) => person !== owner?.person || isGuest(person))
  return [
    ...(organizer ? [property('ORGANIZER', uri(organizer), owner ? about(owner.key, owner.person) : {})] : []),
    ...guests.flatMap(({ key, person, address }) =>
      address ? [property('ATTENDEE', uri(address), { ...about(key, person), ...partOf(person) })] : [],
    ),
  ]
}

function addressOf({ sendTo, email }: JsonObject): string | undefined {
  const known = Object.values(object(sendTo) ? sendTo : {}).find((one) => text(one))
  return known ? String(known) : text(email) ? `mailto:${email}` : undefined
}

const isGuest = ({ roles, participationStatus }: JsonObject) =>
  text(participationStatus) || trueKeys(roles).some((role) => role !== 'owner')

function about(key: string, { name, email, kind }: JsonObject): Property['parameters'] {
  return {
    JSID: [key],
    ...(text(name) && { CN: [name] }),
    ...(text(email) && { EMAIL: [email] }),
    ...(text(kind) && { CUTYPE: [kind === 'location' ? 'ROOM' : kind.toUpperCase()] }),
  }
}

function partOf({ roles, participationStatus, expectReply }: JsonObject): Property['parameters'] {
  const role = Object.keys(ROLES).find((one) => trueKeys(roles).includes(one))
  return {
    ...(role && { ROLE: [ROLES[role]!] }),
    ...(text(participationStatus) && { PARTSTAT: [participationStatus.toUpperCase()] }),
    ...(typeof expectReply === 'boolean' && { RSVP: [String(expectReply).toUpperCase()] }),
  }
}

function linksOf({ links, locations, mainLocationId, virtualLocations, relatedTo }: JsonObject): Property[] {
  const main = mainPlace(locations, mainLocationId)
  const all = entriesOf(links)
  const page = all.find(isPage)
  return [
    ...(text(main?.[1].name) ? [property('LOCATION', escaped(main[1].name), { JSID: [main[0]] })] : []),
    ...positionOf(main),
    ...all.map((link) => linkProperty(link, link === page)),
    ...entriesOf(virtualLocations).flatMap(([key, { name, uri: address, features }]) =>
      text(address)
        ? [
            property('CONFERENCE', uri(address), {
              VALUE: ['URI'],
              JSID: [key],
              ...(text(name) && { LABEL: [name] }),
              ...(trueKeys(features).length > 0 && { FEATURE: trueKeys(features).map((one) => one.toUpperCase()) }),
            }),
          ]
        : [],
    ),
    ...entriesOf(relatedTo).map(([uid, { relation }]) => {
      const types = trueKeys(relation).map((one) => one.toUpperCase())
      return property('RELATED-TO', escaped(uid), types.length > 0 ? { RELTYPE: types } : {})
    }),
  ]
}

const EMBEDDED = /^data:([^;,]*);base64,([A-Za-z0-9+/=]*)$/

/** An event has one page on the web that all programs know. */
const isPage = ([, { rel, href }]: [string, JsonObject]) => rel === 'describedby' && !EMBEDDED.test(String(href))

function linkProperty([key, link]: [string, JsonObject], isMainPage: boolean): Property {
  const { href, rel, contentType, title, size, display } = link
  const [, type, bytes] = EMBEDDED.exec(String(href)) ?? []
  const format = text(contentType) ? contentType : type
  const parameters = {
    JSID: [key],
    ...(format && { FMTTYPE: [format] }),
    ...(text(title) && { LABEL: [title] }),
    ...(typeof size === 'number' && { SIZE: [String(size)] }),
    ...(trueKeys(display).length > 0 && { DISPLAY: trueKeys(display).map((one) => one.toUpperCase()) }),
  }
  if (bytes !== undefined) return property('ATTACH', bytes, { ...parameters, ENCODING: ['BASE64'], VALUE: ['BINARY'] })
  if (isMainPage) return property('URL', uri(String(href)), parameters)
  if (rel === undefined || rel === 'enclosure') return property('ATTACH', uri(String(href)), parameters)
  return property('LINK', uri(String(href)), { VALUE: ['URI'], LINKREL: [String(rel)], ...parameters })
}

/** Where a map shows the event. */
function positionOf(place: [string, JsonObject] | undefined): Property[] {
  const [, latitude, longitude] = /^geo:(-?[\d.]+),(-?[\d.]+)$/.exec(String(place?.[1].coordinates)) ?? []
  return place && latitude ? [property('GEO', `${latitude};${longitude}`, { JSID: [place[0]] })] : []
}

/** Other programs know one place, and that by its name alone. */
function placesOf({ locations, mainLocationId }: JsonObject): Component[] {
  const main = mainPlace(locations, mainLocationId)
  return entriesOf(locations)
    .filter(([key, place]) => key !== main?.[0] || Object.keys(place).some(isMoreThanName))
    .map(([key, { name, description, coordinates, locationTypes, iCalendar }]) => {
      const told = { NAME: name, DESCRIPTION: description, COORDINATES: coordinates }
      const properties = Object.entries(told).flatMap(([about, value]) =>
        text(value) ? [property(about, escaped(value))] : [],
      )
      const types = trueKeys(locationTypes)
      if (types.length > 0) properties.push(property('LOCATION-TYPE', types.map(escaped).join()))
      const { properties: kept } = object(iCalendar) ? iCalendar : {}
      properties.push(...listOf(kept).map(keptProperty))
      return { name: 'VLOCATION', properties: [property('JSID', escaped(key)), ...properties], components: [] }
    })
}

const isMoreThanName = (member: string) => !['@type', 'name'].includes(member)

function mainPlace(locations: unknown, mainLocationId: unknown): [string, JsonObject] | undefined {
  const places = entriesOf(locations)
  return places.find(([key]) => key === mainLocationId) ?? places[0]
}

function alarmOf([key, alert]: [string, JsonObject], { title }: JsonObject): Component {
  const { action = 'display', trigger, acknowledged, iCalendar } = alert
  const { properties: kept } = object(iCalendar) ? iCalendar : {}
  const rows = listOf(kept).map(keptProperty)
  const has = (name: string) => rows.some((row) => row.name === name)
  const { when, offset, relativeTo } = object(trigger) ? trigger : {}
  const properties = [
    property('JSID', escaped(key)),
    ...(has('ACTION') ? [] : [property('ACTION', escaped(String(action).toUpperCase()))]),
    ...(text(when) ? [property('TRIGGER', instantText(when), { VALUE: ['DATE-TIME'] })] : []),
    ...(text(offset)
      ? [
          property(
            'TRIGGER',
            Temporal.Duration.from(offset).toString(),
            relativeTo === 'end' ? { RELATED: ['END'] } : {},
          ),
        ]
      : []),
    ...(text(acknowledged) ? [property('ACKNOWLEDGED', instantText(acknowledged))] : []),
    ...(has('DESCRIPTION') ? [] : [property('DESCRIPTION', escaped(text(title) ? title : 'Reminder'))]),
  ]
  return { name: 'VALARM', properties: [...properties.filter(({ value }) => value !== ''), ...rows], components: [] }
}

const RAW = ['RRULE', 'EXRULE', 'GEO', 'REQUEST-STATUS', 'URL']

/** A property of the file from which the mail server once read the entry. */
function keptProperty(row: unknown): Property {
  const [name, parameters, type, ...values] = row as [string, JsonObject, unknown, ...unknown[]]
  const isRaw = RAW.includes(name.toUpperCase()) || /^uri$/i.test(String(parameters.value ?? type))
  const value = values.flat().map((one) => (isRaw ? String(one) : escaped(String(one))))
  return property(name.toUpperCase(), value.join(), keptParameters(parameters))
}

function keptParameters(parameters: unknown): Property['parameters'] {
  const named = Object.entries(object(parameters) ? parameters : {}).filter(([name]) => /^[\w-]+$/.test(name))
  return Object.fromEntries(named.map(([name, value]) => [name.toUpperCase(), [value].flat().map(String)]))
}

function keptComponent(row: unknown): Component {
  const [name, properties, components] = row as [string, unknown[], unknown[]]
  return {
    name: name.toUpperCase(),
    properties: properties.map(keptProperty),
    components: components.map(keptComponent),
  }
}

const DATES = ['RRULE', 'EXRULE', 'RDATE', 'EXDATE', 'RECURRENCE-ID']

/** Members that say more than the properties do, each as a pointer and its JSON. */
function extensionsOf(entry: JsonObject, component: Component): Property[] {
  const said = (all: JsonObject) =>
    meaning(Object.fromEntries(Object.entries(all).filter(([name]) => !NOT_SAID.includes(name)))) ?? {}
  const properties = component.properties.filter(({ name }) => !DATES.includes(name))
  const { duration, ...rest } = entryOf({ ...component, properties }, new FileZones([]))
  // One that was not said follows from the start.
  const read = said(entry.duration ? { ...rest, duration } : rest)
  return missing(said(entry) as JsonObject, read as JsonObject).map(([pointer, value]) =>
    property('JSPROP', escaped(JSON.stringify(value)), { JSPTR: [pointer] }),
  )
}

/** A value without members that say nothing: types, which follow from their place, and what is not so. */
function meaning(value: unknown): unknown {
  if (value === null || value === false || value === '') return undefined
  // The type of a file stands beside it too.
  if (typeof value === 'string') return value.replace(/^data:[^,;]*;base64,/, 'data:;base64,')
  if (!object(value)) return value
  const members = Object.entries(value).flatMap(([name, member]) => {
    const isUsual = (name === 'attendee' && member === true) || member === 'text/plain'
    const said = ['@type', 'iCalendar'].includes(name) || isUsual ? undefined : meaning(member)
    return said === undefined ? [] : [[name, said]]
  })
  return members.length > 0 ? Object.fromEntries(members) : undefined
}

/** The patch that leads from what was read to what was meant. */
function missing(meant: JsonObject, read: JsonObject, path = ''): [pointer: string, value: unknown][] {
  const names = new Set([...Object.keys(meant), ...Object.keys(read)])
  return [...names].flatMap((name): [string, unknown][] => {
    const [one, other] = [meant[name], read[name]]
    const place = path + pointer(name)
    if (canonicalJson(one ?? null) === canonicalJson(other ?? null)) return []
    return object(one) && object(other) ? missing(one, other, `${place}/`) : [[place, one ?? null]]
  })
}

/** An address as a value: nothing in it can end the line. */
const uri = (address: string) => address.replace(/\s/g, encodeURIComponent)

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function entriesOf(map: unknown): [string, JsonObject][] {
  return Object.entries(object(map) ? map : {}).flatMap(([key, value]) => (object(value) ? [[key, value]] : []))
}
