/*
 * Turns calendar entries into iCalendar components. An entry becomes one component for the series
 * and one for each changed occurrence, and each is built in the same order: the regular
 * properties, then JSPROP lines for what is lost when these are converted back, then what was kept
 * of an original file. The time zones come last, because they are collected from the TZID
 * parameters of the finished components. An unusable instant yields an empty value, and properties
 * with such a value are filtered out before they reach the file.
 */
import { applyOverride, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { escapeText } from '../../lib/content-line.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { convertedProperties, fileFormOf, keptProperties, parametersOf } from '../entries/file-form.ts'
import { changeZone, isZone } from '../local-time.ts'
import { textFromRecurrence } from '../recurrence/recurrence-text.ts'
import { calendarTimeZone } from './calendar-timezones.ts'
import { FileZones } from './file-zones.ts'
import { convertComponent } from './from-icalendar.ts'
import { type Component, type ICalendar, type Property, property } from './icalendar-text.ts'
import { INSTANTS, NUMBERS, PRIVACIES, ROLES, SETS, TEXTS, TRANSPARENCIES } from './property-names.ts'

/**
 * Times in these zones are written with a "Z" and without a TZID, so they add no time zone
 * definition to the file.
 */
const UTC_ZONES = ['UTC', 'Etc/UTC', 'Etc/GMT', 'GMT']
/** Members that only a whole series has, not its occurrences. */
const SERIES_MEMBERS = ['recurrenceRules', 'excludedRecurrenceRules', 'recurrenceOverrides']
/** Not compared when a file is converted back: what identifies an occurrence, and what the mail server sets. */
const IGNORED_MEMBERS = [...SERIES_MEMBERS, 'recurrenceId', 'recurrenceIdTimeZone', 'isOrigin', 'created', 'updated']
const MAX_EXCEPTIONS = 5000

/**
 * Converts a JSCalendar group (RFC 8984) to a calendar file. What iCalendar has no property for is added as JSPROP,
 * which other programs ignore. So nothing is lost when the file is converted back.
 */
export function toIcalendar(
  { entries, title }: { entries: JsonObject[]; title: string },
  productId: string,
): ICalendar {
  // Throws the right error for an unknown zone, before anything else fails because of it.
  for (const zone of new Set(entries.map(({ timeZone }) => timeZone)))
    if (isNonEmptyString(zone)) calendarTimeZone(zone)
  // One entry can give several components, which stay next to each other with the series first.
  const components = entries.flatMap(componentsOf)
  const times = components.flatMap(({ properties }) =>
    properties.flatMap(({ parameters, value }) => (parameters.TZID ?? []).map((tzid) => ({ tzid, value }))),
  )
  // Grouping gives one definition per zone, however many properties use it. The values of a group
  // are split at commas, since RDATE and EXDATE can hold lists, and their compact form sorts by
  // time as plain text.
  const zones = Map.groupBy(times, ({ tzid }) => tzid)
  return {
    properties: [property('PRODID', escapeText(productId)), property('NAME', escapeText(title))],
    entries: components,
    // Kept properties may have a TZID that only their original file defined.
    timeZones: [...zones]
      .filter(([tzid]) => isZone(tzid))
      .map(([tzid, uses]) => calendarTimeZone(tzid, uses.flatMap(({ value }) => value.split(',')).sort()[0])),
  }
}

/** Returns the component of an entry, and one for each changed occurrence. */
function componentsOf(entry: JsonObject): Component[] {
  // A changed occurrence starts from these members. With the rules still in it, its component
  // would describe a series of its own.
  const inheritedMembers = Object.fromEntries(Object.entries(entry).filter(([name]) => !SERIES_MEMBERS.includes(name)))
  const overrides = Object.entries(overridesOf(entry))
  // Only patches that change something get a component. Excluded dates become an EXDATE instead,
  // and an empty patch gets at most an RDATE, both in `rdatesAndExdates`.
  const exceptions = overrides.filter(([, patch]) => hasOwnComponent(patch))
  // An entry can itself be a single occurrence of a series that isn't in the group. Its
  // RECURRENCE-ID is then written in the zone of that series, which may differ from its own. The
  // default only replaces a missing zone: with null, the time is written without any.
  const { recurrenceId, timeZone, recurrenceIdTimeZone = timeZone } = entry
  const recurrenceIdProperty = isNonEmptyString(recurrenceId)
    ? [dateProperty('RECURRENCE-ID', recurrenceId, { ...entry, timeZone: recurrenceIdTimeZone })]
    : []
  const series = componentOf(entry, [
    ...recurrenceIdProperty,
    ...ruleProperties(entry),
    ...rdatesAndExdates(entry, overrides),
  ])
  // The order matters: the entry is first moved to the date of the occurrence, then patched, so
  // that a patch with its own `start` wins. RECURRENCE-ID keeps the original date and the zone of
  // the series, even if the patch changes both, because programs find the replaced occurrence by
  // it.
  const changedOccurrences = exceptions.map(([date, patch]) =>
    componentOf(applyOverride(startingAt(inheritedMembers, date), patch), [dateProperty('RECURRENCE-ID', date, entry)]),
  )
  return [series, ...changedOccurrences]
}

/**
 * Whether an exception is written as a component. `excluded: false` is, too: a program has restored this occurrence,
 * and not all others support RDATE.
 */
const hasOwnComponent = (patch: JsonObject) => patch.excluded !== true && Object.keys(patch).length > 0

/** Returns an entry with the times of one of its occurrences. */
export function startingAt(entry: JsonObject, date: string): JsonObject {
  // A task may have only a due time, which then takes the place of the start.
  const firstStart = entry.start ?? entry.due
  if (!isNonEmptyString(firstStart)) throw new RangeError('The series has no start.')
  // The distance is measured on the wall clock, without a zone, so a change to daylight saving
  // time doesn't shift anything. For a task from 2024-03-01T09:00:00, due at 17:00:00 that day,
  // the date 2024-03-08T09:00:00 gives a distance of seven days and a due time of
  // 2024-03-08T17:00:00.
  const distance = Temporal.PlainDateTime.from(firstStart).until(Temporal.PlainDateTime.from(date))
  const move = (time: unknown) =>
    Temporal.PlainDateTime.from(String(time)).add(distance).toString({ smallestUnit: 'second' })
  return {
    ...entry,
    ...(isNonEmptyString(entry.start) && { start: date }),
    ...(isNonEmptyString(entry.due) && { due: move(entry.due) }),
  }
}

/**
 * `dates` holds what ties the component to a series: rules, added and excluded dates, or a
 * RECURRENCE-ID. The caller decides on them, so that the series and its changed occurrences can
 * share the rest.
 */
function componentOf(entry: JsonObject, dates: Property[]): Component {
  const isTask = entry['@type'] === 'Task'
  const component: Component = {
    name: isTask ? 'VTODO' : 'VEVENT',
    properties: [
      ...plainProperties(entry),
      ...timeProperties(entry, isTask).filter(({ value }) => value !== ''),
      ...dates,
      ...participantProperties(entry),
      ...linkProperties(entry),
    ],
    components: [...locationComponents(entry), ...entriesOf(entry.alerts).map((alert) => alarmComponent(alert, entry))],
  }
  // Has to run after all regular properties and components are in place, because it converts the
  // component back and writes whatever is missing. Called earlier, it would repeat as JSON what a
  // later property says anyway. Kept properties follow after it, since they only fill in names
  // that aren't there yet.
  component.properties.push(...jsonProperties(entry, component))
  addKeptProperties(component, entry)
  return component
}

/** Adds what the mail server has kept of the original file. */
function addKeptProperties(component: Component, entry: JsonObject): void {
  // Parameters of the original file return to the text properties. The ones written from the entry
  // are spread last and win, so a LANGUAGE from the current `locale` replaces a kept one.
  for (const member of Object.keys(convertedProperties(entry))) {
    const written = component.properties.find(({ name }) => name === TEXTS[member])
    if (written) written.parameters = { ...keptParameters(parametersOf(entry, member)), ...written.parameters }
  }
  // The names are collected before anything is added. A kept property is dropped if the entry
  // already produced one of that name, but several kept properties with the same name all stay.
  const names = new Set(component.properties.map(({ name }) => name))
  const kept = keptProperties(entry).map(fromJcal)
  component.properties.push(...kept.filter(({ name }) => !names.has(name)))
  component.components.push(...listOf(fileFormOf(entry).components).map(componentFromJcal))
}

function plainProperties(entry: JsonObject): Property[] {
  const { locale, description, descriptionContentType, privacy, freeBusyStatus, status, progress } = entry
  const convert = (names: Record<string, string>, write: (value: unknown) => string) =>
    Object.entries(names).flatMap(([member, name]) => {
      // Zero is a value here: a `priority` of 0 becomes PRIORITY:0, while null and an empty text
      // are left out.
      const value = entry[member]
      return value === undefined || value === null || value === '' ? [] : [property(name, write(value))]
    })
  // The description is written twice in this case: as DESCRIPTION for programs that know nothing
  // else, and as STYLED-DESCRIPTION with its content type. Below, an unknown `privacy` falls back
  // to PRIVATE and an unknown `freeBusyStatus` to OPAQUE, so that an entry doesn't appear more
  // public or more free than intended.
  const isStyled =
    isNonEmptyString(description) && isNonEmptyString(descriptionContentType) && descriptionContentType !== 'text/plain'
  const properties = [
    ...convert(TEXTS, (value) => escapeText(String(value))),
    ...convert(NUMBERS, (value) => String(Number(value))),
    ...convert(INSTANTS, (value) => instantText(String(value))),
    ...convert(SETS, (value) => trueKeys(value).map(escapeText).join()),
    ...(isStyled
      ? [property('STYLED-DESCRIPTION', escapeText(description), { FMTTYPE: [descriptionContentType] })]
      : []),
    ...(isNonEmptyString(privacy) ? [property('CLASS', PRIVACIES[privacy] ?? 'PRIVATE')] : []),
    // Tasks have no TRANSP.
    ...(isNonEmptyString(freeBusyStatus) && entry['@type'] !== 'Task'
      ? [property('TRANSP', TRANSPARENCIES[freeBusyStatus] ?? 'OPAQUE')]
      : []),
    ...[status, progress]
      .filter((one) => isNonEmptyString(one))
      .map((one) => property('STATUS', escapeText(one.toUpperCase()))),
  ].filter(({ value }) => value !== '')
  // DTSTAMP is required.
  if (!properties.some(({ name }) => name === 'DTSTAMP'))
    properties.push(property('DTSTAMP', instantText(String(entry.created ?? now())) || instantText(now())))
  // Runs after the list is complete, since it changes the parameters of the SUMMARY that is
  // already in it.
  if (isNonEmptyString(locale))
    for (const one of properties) if (one.name === 'SUMMARY') one.parameters.LANGUAGE = [locale]
  return properties
}

const now = () => Temporal.Now.instant().toString({ smallestUnit: 'second' })

/** Some programs omit the "Z". An invalid instant is left out, so that it doesn't prevent the export. */
function instantText(instant: string): string {
  try {
    // An offset is converted to UTC: "2024-05-01T10:00:00+02:00" becomes "20240501T080000Z".
    // Fractions of a second are cut off, because iCalendar has none.
    const complete = /(Z|[+-]\d\d:?\d\d)$/i.test(instant) ? instant : `${instant}Z`
    return Temporal.Instant.from(complete).toString({ smallestUnit: 'second' }).replace(/[-:]/g, '')
  } catch {
    return ''
  }
}

function timeProperties(entry: JsonObject, isTask: boolean): Property[] {
  // iCalendar doesn't allow DUE in events, and `duration` is only written for them. A `duration`
  // or `due` in the wrong type of entry isn't lost, as `jsonProperties` notices the difference.
  // COMPLETED can be empty here if its instant is invalid, and `componentOf` removes it.
  const { start, due, duration, estimatedDuration, progress, progressUpdated } = entry
  return [
    ...(isNonEmptyString(start) ? [dateProperty('DTSTART', start, entry)] : []),
    ...(isTask && isNonEmptyString(due) ? [dateProperty('DUE', due, entry)] : []),
    ...(!isTask && isNonEmptyString(duration)
      ? [property('DURATION', Temporal.Duration.from(duration).toString())]
      : []),
    ...(isNonEmptyString(estimatedDuration) ? [property('ESTIMATED-DURATION', escapeText(estimatedDuration))] : []),
    ...(progress === 'completed' && isNonEmptyString(progressUpdated)
      ? [property('COMPLETED', instantText(progressUpdated))]
      : []),
  ]
}

/**
 * Returns a property with a time in the zone of an entry. All-day events are written as days, even if the mail server
 * has given them a zone. Otherwise other programs would show them from midnight to midnight.
 */
function dateProperty(name: string, time: string, entry: JsonObject): Property {
  const { '@type': type, showWithoutTime, timeZone } = entry
  // The start 2024-05-01T09:00:00 gives "20240501T090000" with a TZID for a zone such as
  // Europe/Berlin, "20240501T090000Z" for UTC, and the bare value without a zone, which means the
  // local time of whoever reads it. An all-day event at midnight gives "20240501" as a DATE. A
  // task with a zone keeps its time, even with `showWithoutTime`.
  const value = time.replace(/[-:]/g, '')
  if (showWithoutTime === true && time.endsWith('T00:00:00') && (type === 'Event' || !timeZone))
    return property(name, value.slice(0, 8), { VALUE: ['DATE'] })
  if (!timeZone) return property(name, value)
  return UTC_ZONES.includes(String(timeZone))
    ? property(name, `${value}Z`)
    : property(name, value, { TZID: [String(timeZone)] })
}

function ruleProperties(entry: JsonObject): Property[] {
  const { timeZone } = entry
  // iCalendar wants UNTIL in the same form as DTSTART, but in UTC if the start has a zone. Days
  // and times without a zone are therefore taken as they are, and others converted:
  // 2024-12-31T23:00:00 in Europe/Berlin becomes "20241231T220000Z".
  const until = (time: string) => {
    const { value, parameters } = dateProperty('UNTIL', time, entry)
    if (parameters.VALUE || !timeZone) return value
    return `${changeZone(time, String(timeZone), 'UTC').replace(/[-:]/g, '')}Z`
  }
  return [
    ...listOf(entry.recurrenceRules).map((rule) => property('RRULE', textFromRecurrence(rule as JsonObject, until))),
    ...listOf(entry.excludedRecurrenceRules).map((rule) =>
      property('EXRULE', textFromRecurrence(rule as JsonObject, until)),
    ),
  ]
}

function rdatesAndExdates(entry: JsonObject, overrides: [string, JsonObject][]): Property[] {
  // Calculated once for all overrides, because it goes through the rules of the series.
  const regular = regularStarts(entry, overrides)
  return overrides.flatMap(([date, { excluded }]) => {
    if (excluded === true) return [dateProperty('EXDATE', date, entry)]
    // Some programs don't support RDATE, so it is only written for occurrences that don't follow from the rule.
    return regular.has(date) ? [] : [dateProperty('RDATE', date, entry)]
  })
}

/** The changed occurrences that follow from the rule. */
function regularStarts(entry: JsonObject, overrides: [string, JsonObject][]): Set<string> {
  const changed = overrides.filter(([, patch]) => hasOwnComponent(patch))
  // Local times in this form sort by time as text. The first and last changed date limit how far
  // the rules are followed, so a series without an end stays manageable.
  const [from, to] = [
    changed.map(([date]) => date).sort()[0],
    changed
      .map(([date]) => date)
      .sort()
      .at(-1),
  ]
  const start = entry.start ?? entry.due
  // Without changed occurrences nothing is calculated, and each date with an empty patch gets an
  // RDATE.
  if (!from || !isNonEmptyString(start)) return new Set()
  const rules = listOf(entry.recurrenceRules) as JsonObject[]
  // The start counts as an occurrence in any case, since DTSTART already names it. In a weekly
  // series from 2024-01-01T09:00:00 with changes on January 8 and 10 at that time, January 8
  // follows from the rule, so only January 10 needs an RDATE.
  return new Set([start, ...rules.flatMap((rule) => ruleStarts(rule, start, { from, to, limit: MAX_EXCEPTIONS }))])
}

function participantProperties({ replyTo, participants }: JsonObject): Property[] {
  // Only the first reply address is used, since ORGANIZER holds a single one. The participant with
  // exactly this address and the role `owner` lends it the name and other parameters.
  const organizer = Object.values(objectOf(replyTo)).map(String)[0]
  const participantList = entriesOf(participants).map(([key, person]) => ({ key, person, address: addressOf(person) }))
  const owner = participantList.find(
    ({ person, address }) => address === organizer && trueKeys(person.roles).includes('owner'),
  )
  // The owner is left out of the guests unless a reply status or another role shows that they also
  // attend. Then they appear both as ORGANIZER and as ATTENDEE. Participants without an address
  // can't be written as ATTENDEE and are left to `jsonProperties`.
  const guests = participantList.filter(({ person }) => person !== owner?.person || isGuest(person))
  return [
    ...(organizer
      ? [property('ORGANIZER', encodeUri(organizer), owner ? participantParameters(owner.key, owner.person) : {})]
      : []),
    ...guests.flatMap(({ key, person, address }) =>
      address
        ? [
            property('ATTENDEE', encodeUri(address), {
              ...participantParameters(key, person),
              ...replyParameters(person),
            }),
          ]
        : [],
    ),
  ]
}

function addressOf({ sendTo, email }: JsonObject): string | undefined {
  // An address in `sendTo` goes before `email`, which only serves as a replacement.
  const address = Object.values(objectOf(sendTo)).find((one) => isNonEmptyString(one))
  return address ? String(address) : isNonEmptyString(email) ? `mailto:${email}` : undefined
}

const isGuest = ({ roles, participationStatus }: JsonObject) =>
  isNonEmptyString(participationStatus) || trueKeys(roles).some((role) => role !== 'owner')

function participantParameters(key: string, { name, email, kind }: JsonObject): Property['parameters'] {
  // JSID carries the key of the participant in the entry, which no standard parameter has a place
  // for.
  return {
    JSID: [key],
    ...(isNonEmptyString(name) && { CN: [name] }),
    ...(isNonEmptyString(email) && { EMAIL: [email] }),
    ...(isNonEmptyString(kind) && { CUTYPE: [kind === 'location' ? 'ROOM' : kind.toUpperCase()] }),
  }
}

function replyParameters({ roles, participationStatus, expectReply }: JsonObject): Property['parameters'] {
  // Goes through `ROLES` in its order, not through those of the guest: someone who is both
  // `optional` and `chair` becomes CHAIR. Roles missing from that table give no ROLE.
  const role = Object.keys(ROLES).find((one) => trueKeys(roles).includes(one))
  return {
    ...(role && { ROLE: [ROLES[role]!] }),
    ...(isNonEmptyString(participationStatus) && { PARTSTAT: [participationStatus.toUpperCase()] }),
    ...(typeof expectReply === 'boolean' && { RSVP: [String(expectReply).toUpperCase()] }),
  }
}

function linkProperties({ links, locations, mainLocationId, virtualLocations, relatedTo }: JsonObject): Property[] {
  const mainLocation = mainLocationOf(locations, mainLocationId)
  // Has to be read once and reused: `entriesOf` creates new pairs with each call, and the main
  // page is recognized below by being the same pair.
  const entries = entriesOf(links)
  const mainPage = entries.find(isPage)
  return [
    ...(isNonEmptyString(mainLocation?.[1].name)
      ? [property('LOCATION', escapeText(mainLocation[1].name), { JSID: [mainLocation[0]] })]
      : []),
    ...geoProperties(mainLocation),
    ...entries.map((link) => linkProperty(link, link === mainPage)),
    ...entriesOf(virtualLocations).flatMap(([key, { name, uri: address, features }]) =>
      isNonEmptyString(address)
        ? [
            property('CONFERENCE', encodeUri(address), {
              VALUE: ['URI'],
              JSID: [key],
              ...(isNonEmptyString(name) && { LABEL: [name] }),
              ...(trueKeys(features).length > 0 && { FEATURE: trueKeys(features).map((one) => one.toUpperCase()) }),
            }),
          ]
        : [],
    ),
    ...entriesOf(relatedTo).map(([uid, { relation }]) => {
      // All relations share one parameter. Without any, RELTYPE is left out, which iCalendar reads
      // as PARENT.
      const types = trueKeys(relation).map((one) => one.toUpperCase())
      return property('RELATED-TO', escapeText(uid), types.length > 0 ? { RELTYPE: types } : {})
    }),
  ]
}

/**
 * Matches only a type directly followed by base64 data. Other data addresses, such as one with a
 * charset, are treated like ordinary links.
 */
const DATA_URL = /^data:([^;,]*);base64,([A-Za-z0-9+/=]*)$/

/** Whether a link is a web page. The first one becomes the URL, which all programs support. */
const isPage = ([, { rel, href }]: [string, JsonObject]) => rel === 'describedby' && !DATA_URL.test(String(href))

function linkProperty([key, link]: [string, JsonObject], isMainPage: boolean): Property {
  const { href, rel, contentType, title, size, display } = link
  const [, type, bytes] = DATA_URL.exec(String(href)) ?? []
  // A stated content type goes before the one in the data address.
  const format = isNonEmptyString(contentType) ? contentType : type
  const parameters = {
    JSID: [key],
    ...(format && { FMTTYPE: [format] }),
    ...(isNonEmptyString(title) && { LABEL: [title] }),
    ...(typeof size === 'number' && { SIZE: [String(size)] }),
    ...(trueKeys(display).length > 0 && { DISPLAY: trueKeys(display).map((one) => one.toUpperCase()) }),
  }
  // The data comes first, whatever the relation: "data:image/png;base64,QQ==" becomes an ATTACH
  // with the value "QQ==" and the FMTTYPE image/png. The comparison with undefined lets an empty
  // file through, whose data is an empty text.
  if (bytes !== undefined) return property('ATTACH', bytes, { ...parameters, ENCODING: ['BASE64'], VALUE: ['BINARY'] })
  if (isMainPage) return property('URL', encodeUri(String(href)), parameters)
  if (rel === undefined || rel === 'enclosure') return property('ATTACH', encodeUri(String(href)), parameters)
  // Also takes web pages after the first one, with "describedby" as their LINKREL, so that URL
  // occurs only once.
  return property('LINK', encodeUri(String(href)), { VALUE: ['URI'], LINKREL: [String(rel)], ...parameters })
}

/** The coordinates of the event for maps. */
function geoProperties(place: [string, JsonObject] | undefined): Property[] {
  // "geo:52.5,13.4" becomes "52.5;13.4". Coordinates with an altitude or further parameters don't
  // match and give no GEO, but they are still in the VLOCATION component.
  const [, latitude, longitude] = /^geo:(-?[\d.]+),(-?[\d.]+)$/.exec(String(place?.[1].coordinates)) ?? []
  return place && latitude ? [property('GEO', `${latitude};${longitude}`, { JSID: [place[0]] })] : []
}

/**
 * Other programs only support one location, and only its name. All others, and further details, are written as
 * components.
 */
function locationComponents({ locations, mainLocationId }: JsonObject): Component[] {
  const mainLocation = mainLocationOf(locations, mainLocationId)
  return entriesOf(locations)
    .filter(([key, place]) => key !== mainLocation?.[0] || Object.keys(place).some(isMoreThanAName))
    .map(([key, place]) => {
      const texts = { NAME: place.name, DESCRIPTION: place.description, COORDINATES: place.coordinates }
      const properties = Object.entries(texts).flatMap(([name, value]) =>
        isNonEmptyString(value) ? [property(name, escapeText(value))] : [],
      )
      // Each type is escaped before joining, so that the commas between them remain separators.
      const types = trueKeys(place.locationTypes)
      if (types.length > 0) properties.push(property('LOCATION-TYPE', types.map(escapeText).join()))
      properties.push(...keptProperties(place).map(fromJcal))
      return { name: 'VLOCATION', properties: [property('JSID', escapeText(key)), ...properties], components: [] }
    })
}

const isMoreThanAName = (member: string) => !['@type', 'name'].includes(member)

function mainLocationOf(locations: unknown, mainLocationId: unknown): [string, JsonObject] | undefined {
  const places = entriesOf(locations)
  // Falls back to the first location if the id is missing or unknown. `linkProperties` and
  // `locationComponents` both ask here, so they agree on which location is already written as
  // LOCATION. They compare keys, as the pairs are new each time.
  return places.find(([key]) => key === mainLocationId) ?? places[0]
}

function alarmComponent([key, alert]: [string, JsonObject], { title }: JsonObject): Component {
  const { action = 'display', trigger, acknowledged } = alert
  // A kept ACTION or DESCRIPTION replaces the generated one, because an alarm may only have one of
  // each. So an original action that the entry can't express survives the export.
  const kept = keptProperties(alert).map(fromJcal)
  const has = (name: string) => kept.some((each) => each.name === name)
  const { when, offset, relativeTo } = objectOf(trigger)
  const properties = [
    property('JSID', escapeText(key)),
    ...(has('ACTION') ? [] : [property('ACTION', escapeText(String(action).toUpperCase()))]),
    ...(isNonEmptyString(when) ? [property('TRIGGER', instantText(when), { VALUE: ['DATE-TIME'] })] : []),
    ...(isNonEmptyString(offset)
      ? [
          property(
            'TRIGGER',
            Temporal.Duration.from(offset).toString(),
            relativeTo === 'end' ? { RELATED: ['END'] } : {},
          ),
        ]
      : []),
    ...(isNonEmptyString(acknowledged) ? [property('ACKNOWLEDGED', instantText(acknowledged))] : []),
    ...(has('DESCRIPTION') ? [] : [property('DESCRIPTION', escapeText(isNonEmptyString(title) ? title : 'Reminder'))]),
  ]
  // The filter removes a TRIGGER or ACKNOWLEDGED whose instant was invalid. Kept properties are
  // added behind it and stay even when empty.
  return { name: 'VALARM', properties: [...properties.filter(({ value }) => value !== ''), ...kept], components: [] }
}

/**
 * In these, semicolons and commas belong to the syntax. Escaped, a rule such as
 * "FREQ=WEEKLY;COUNT=3" would become unreadable.
 */
const UNESCAPED_PROPERTIES = ['RRULE', 'EXRULE', 'GEO', 'REQUEST-STATUS', 'URL']

/** Converts a kept property of the original file. */
function fromJcal(row: unknown): Property {
  // A row has the form of jCal: name, parameters, type, then one or more values. The values "a,b"
  // and "c" of a text property become "a\,b,c", so the first comma stays part of its text.
  const [name, parameters, type, ...values] = row as [string, JsonObject, unknown, ...unknown[]]
  const isRaw = UNESCAPED_PROPERTIES.includes(name.toUpperCase()) || /^uri$/i.test(String(parameters.value ?? type))
  const value = values.flat().map((one) => (isRaw ? String(one) : escapeText(String(one))))
  return property(name.toUpperCase(), value.join(), keptParameters(parameters))
}

function keptParameters(parameters: unknown): Property['parameters'] {
  // A name with other characters, such as a colon or a line break, would change the structure of
  // the line, so its parameter is dropped. Single values and lists both end up as lists of texts.
  const valid = Object.entries(objectOf(parameters)).filter(([name]) => /^[\w-]+$/.test(name))
  return Object.fromEntries(valid.map(([name, value]) => [name.toUpperCase(), [value].flat().map(String)]))
}

function componentFromJcal(row: unknown): Component {
  // Components can contain others, so this calls itself for the inner ones.
  const [name, properties, components] = row as [string, unknown[], unknown[]]
  return {
    name: name.toUpperCase(),
    properties: properties.map(fromJcal),
    components: components.map(componentFromJcal),
  }
}

/**
 * Left out when a component is converted back, matching the members in `IGNORED_MEMBERS`:
 * recurrence is written by its own functions and not compared.
 */
const RECURRENCE_PROPERTIES = ['RRULE', 'EXRULE', 'RDATE', 'EXDATE', 'RECURRENCE-ID']

/**
 * Returns JSPROP properties for members that the other properties don't fully represent, each with its path and JSON.
 */
function jsonProperties(entry: JsonObject, component: Component): Property[] {
  // Both sides go through the same reduction. If nothing remains, an empty object stands in,
  // because `patchBetween` needs one.
  const comparableMembers = (all: JsonObject) =>
    comparable(Object.fromEntries(Object.entries(all).filter(([name]) => !IGNORED_MEMBERS.includes(name)))) ?? {}
  const properties = component.properties.filter(({ name }) => !RECURRENCE_PROPERTIES.includes(name))
  const { duration, ...rest } = convertComponent({ ...component, properties }, new FileZones([]))
  // `convertComponent` adds a duration to all-day events without one.
  const converted = comparableMembers(entry.duration ? { ...rest, duration } : rest)
  // Each difference becomes a line of its own. A value of null stands for a member that the
  // conversion adds but the entry doesn't have.
  return patchBetween(comparableMembers(entry) as JsonObject, converted as JsonObject).map(([pointer, value]) =>
    property('JSPROP', escapeText(JSON.stringify(value)), { JSPTR: [pointer] }),
  )
}

/** Returns a value without types and defaults, so that only real differences remain. */
function comparable(value: unknown): unknown {
  // These count as missing, so `showWithoutTime: false` and no such member are equal. Zero isn't
  // among them.
  if (value === null || value === false || value === '') return undefined
  // The type of an embedded file is also in `contentType`.
  if (typeof value === 'string') return value.replace(/^data:[^,;]*;base64,/, 'data:;base64,')
  if (!isObject(value)) return value
  const members = Object.entries(value).flatMap(([name, member]) => {
    const isDefault = (name === 'attendee' && member === true) || member === 'text/plain'
    // Applies at every depth, since nested objects come back here through `comparable`.
    const compared = ['@type', 'iCalendar'].includes(name) || isDefault ? undefined : comparable(member)
    return compared === undefined ? [] : [[name, compared]]
  })
  // An object whose members have all been dropped counts as missing too, so an empty `alerts`
  // makes no difference.
  return members.length > 0 ? Object.fromEntries(members) : undefined
}

/** Returns the patch that changes the converted entry back to the original. */
function patchBetween(original: JsonObject, converted: JsonObject, path = ''): [pointer: string, value: unknown][] {
  const names = new Set([...Object.keys(original), ...Object.keys(converted)])
  return [...names].flatMap((name): [string, unknown][] => {
    const [originalValue, convertedValue] = [original[name], converted[name]]
    const memberPath = path + escapePointer(name)
    // Missing and null are equal here.
    if (canonicalJson(originalValue ?? null) === canonicalJson(convertedValue ?? null)) return []
    // Goes deeper only if both sides are objects, which keeps the patch small: if just the
    // description of location "1" is lost, the result is the pointer "locations/1/description"
    // with its text. Otherwise the whole value is written. Names are escaped, so a slash within
    // one doesn't look like another step.
    return isObject(originalValue) && isObject(convertedValue)
      ? patchBetween(originalValue, convertedValue, `${memberPath}/`)
      : [[memberPath, originalValue ?? null]]
  })
}

/** Encodes line breaks, so that an address can't add lines to the file. */
const encodeUri = (address: string) => address.replace(/\s/g, encodeURIComponent)

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function entriesOf(map: unknown): [string, JsonObject][] {
  // Members that aren't objects are skipped, so callers can read the properties of each value
  // without checking it.
  return Object.entries(objectOf(map)).flatMap(([key, value]) => (isObject(value) ? [[key, value]] : []))
}
