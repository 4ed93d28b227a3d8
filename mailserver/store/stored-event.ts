import { findIana } from 'windows-iana'
import { invalidProperties } from '../../server/jmap-host/errors.ts'
import { applyOverride, overridesOf, rootOf } from '../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../shared/lib/json.ts'

/** The members of events and tasks. The server rejects all others. */
export const EVENT_MEMBERS = [
  '@type',
  'uid',
  'relatedTo',
  'prodId',
  'created',
  'updated',
  'sequence',
  'title',
  'description',
  'locale',
  'descriptionContentType',
  'showWithoutTime',
  'locations',
  'mainLocationId',
  'virtualLocations',
  'links',
  'keywords',
  'categories',
  'color',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceOverrides',
  'priority',
  'freeBusyStatus',
  'privacy',
  'sentBy',
  'organizerCalendarAddress',
  'participants',
  'requestStatus',
  'alerts',
  'timeZone',
  'endTimeZone',
  'start',
  'duration',
  'status',
  'due',
  'estimatedDuration',
  'percentComplete',
  'progress',
  'iCalendar',
]

const MAX_EVENT_SIZE = 524_288

/**
 * Returns an event as the server returns it after it was stored. Stalwart stores iCalendar files, which can't represent
 * all of JSCalendar. Servers that follow the standards store the object itself.
 */
export function toStoredEvent(input: JsonObject, now: string, isStandard: boolean): JsonObject {
  const allowed = isStandard ? [...EVENT_MEMBERS, 'useDefaultAlerts', 'progressUpdated'] : EVENT_MEMBERS
  const unknown = Object.keys(input).find((name) => !allowed.includes(name))
  if (unknown !== undefined) throw invalidProperties("This property can't be stored.", unknown)
  if (Buffer.byteLength(JSON.stringify(input)) > MAX_EVENT_SIZE) throw invalidProperties('The event is too large.')
  const event = isStandard
    ? toStoredMembers(input)
    : withFileDuration(
        withConvertedTimes(
          withoutLostTimes(withFileTimeZone(withFileTimes(withoutLostLocationNames(toStoredMembers(input))))),
        ),
      )
  const { timeZone } = event
  // Stalwart ignores exceptions for times that clocks repeat or skip.
  const isStored = (recurrenceId: string) => isStandard || !isZone(timeZone) || isUnambiguous(recurrenceId, timeZone)
  const overrides = Object.entries(overridesOf(event))
    .filter(([recurrenceId]) => isStored(recurrenceId))
    .map(([recurrenceId, patch]) => [recurrenceId, isStandard ? patch : toStoredOverride(event, patch, now)])
  return {
    ...event,
    '@type': event['@type'] ?? 'Event',
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
    updated: now,
  }
}

/**
 * After a change, Stalwart no longer treats an entry as all-day if its estimated duration has hours, or if the
 * recurrence id of an exception isn't midnight.
 */
export function withImpliedTimes(event: JsonObject): JsonObject {
  const { showWithoutTime, estimatedDuration } = event
  const hasTimes =
    String(estimatedDuration ?? '').includes('T') ||
    Object.keys(overridesOf(event)).some((recurrenceId) => !recurrenceId.endsWith('T00:00:00'))
  return showWithoutTime === true && hasTimes ? { ...event, showWithoutTime: false } : event
}

/** An estimated duration may also be among the properties of the file form. */
function withFileDuration(event: JsonObject): JsonObject {
  const { iCalendar } = event
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? iCalendar.properties : []
  const row = rows.find((each) => Array.isArray(each) && each[0] === 'estimated-duration')
  if (!row) return event
  const properties = rows.filter((each) => each !== row)
  return { ...event, estimatedDuration: row[3], iCalendar: { ...(iCalendar as JsonObject), properties } }
}

function toStoredMembers(members: JsonObject): JsonObject {
  return Object.fromEntries(
    Object.entries(members).flatMap(([name, value]) => {
      const stored = toStoredMember(name, value)
      return stored === undefined ? [] : [[name, stored]]
    }),
  )
}

/**
 * Stalwart writes the start with the TZID that it had in the file. If only that file defined the TZID, the event loses
 * its time zone.
 */
function withFileTimeZone(event: JsonObject): JsonObject {
  const { timeZone, ...rest } = event
  const converted = isObject(event.iCalendar) ? event.iCalendar.convertedProperties : undefined
  const { parameters } = objectOf(objectOf(converted).start)
  const tzid = isObject(parameters) ? parameters.tzid : undefined
  const isResolvable = tzid === undefined || findTimeZone(String(tzid)) !== undefined
  return timeZone === undefined || isResolvable ? event : rest
}

/**
 * Stalwart writes times in the form that they had in the file. A date remains one, so the event loses its time of day.
 * The due time of a task without a time zone is converted to the one in the file.
 */
function withFileTimes(event: JsonObject): JsonObject {
  const { start, due } = convertedPropertiesOf(event) as Record<string, JsonObject | undefined>
  const { timeZone, endTimeZone, showWithoutTime } = event
  // If only the end has a time zone, it applies to the start as well.
  if (endTimeZone && !timeZone) return { ...event, timeZone: endTimeZone }
  const isDay = isObject(start?.parameters) && start.parameters.value === 'DATE' && showWithoutTime !== true
  const dueZone = isObject(due?.parameters) && !timeZone && showWithoutTime !== true ? due.parameters.tzid : undefined
  if (isDay && event.start) return { ...event, start: `${String(event.start).slice(0, 10)}T00:00:00` }
  if (!isZone(dueZone) || !event.due) return event
  const zonedDue = Temporal.PlainDateTime.from(String(event.due)).toZonedDateTime('UTC').withTimeZone(dueZone)
  return { ...event, timeZone: dueZone, due: zonedDue.toPlainDateTime().toString({ smallestUnit: 'second' }) }
}

/** Adds the converted properties of the times. */
function withConvertedTimes(event: JsonObject): JsonObject {
  const { start: convertedStart, due: _, ...others } = convertedPropertiesOf(event)
  const { start, due, timeZone, showWithoutTime } = event
  const isDay = showWithoutTime === true && !timeZone
  const { tzid } = objectOf(objectOf(convertedStart).parameters)
  const converted = {
    ...others,
    // If the file has a different name for the time zone, it keeps that.
    ...(tzid !== undefined &&
      tzid !== timeZone &&
      findTimeZone(String(tzid)) === timeZone && { start: convertedStart }),
    ...(isDay && start !== undefined && { start: { parameters: { value: 'DATE' } } }),
    ...(timeZone !== undefined &&
      start !== undefined &&
      due !== undefined && { due: { parameters: { tzid: timeZone } } }),
  }
  if (Object.keys(converted).length === 0) return event
  const fileForm = isObject(event.iCalendar)
    ? event.iCalendar
    : { name: event['@type'] === 'Task' ? 'vtodo' : 'vevent' }
  return { ...event, iCalendar: { ...fileForm, convertedProperties: converted } }
}

function convertedPropertiesOf({ iCalendar }: JsonObject): JsonObject {
  return objectOf(objectOf(iCalendar).convertedProperties)
}

/**
 * A location loses its name if it is written with the converted property of its coordinates. Stalwart adds that again
 * with every write.
 */
function withoutLostLocationNames(event: JsonObject): JsonObject {
  const { locations } = event
  const converted = convertedPropertiesOf(event)
  if (!isObject(locations)) return event
  const remaining = Object.entries(locations as Record<string, JsonObject>).map(([id, location]) => {
    const { name: _, ...rest } = location
    return [id, coordinatesPath(id) in converted ? rest : location]
  })
  return { ...event, locations: Object.fromEntries(remaining) }
}

const coordinatesPath = (id: string) => `locations/${id}/coordinates`

/** Adds the converted properties of the coordinates. */
function withConvertedCoordinates(event: JsonObject): JsonObject {
  const locations = Object.entries(objectOf(event.locations))
  const converted = locations.flatMap(([id, location]) =>
    isObject(location) && location.coordinates !== undefined ? [[coordinatesPath(id), { name: 'geo' }]] : [],
  )
  if (converted.length === 0) return event
  const fileForm = isObject(event.iCalendar) ? event.iCalendar : { name: 'vevent' }
  const convertedProperties = { ...(fileForm.convertedProperties as JsonObject), ...Object.fromEntries(converted) }
  return { ...event, iCalendar: { ...fileForm, convertedProperties } }
}

/**
 * Stalwart loses the time zone and the start of an event if it starts in an hour that clocks skip or repeat. An all-day
 * event that has a time zone and a file form is no longer all-day.
 */
function withoutLostTimes(input: JsonObject): JsonObject {
  const event = withRecurrenceIdInEventZone(input)
  const { start, timeZone, showWithoutTime, ...rest } = event
  if (typeof timeZone !== 'string') return event
  if (showWithoutTime === true) return event.iCalendar === undefined ? event : { ...rest, start, timeZone }
  return typeof start === 'string' && !isUnambiguous(start, timeZone) ? rest : event
}

/** Stalwart converts the recurrence id to the time zone of the event. */
function withRecurrenceIdInEventZone(event: JsonObject): JsonObject {
  const { recurrenceId, timeZone, recurrenceIdTimeZone = timeZone } = event
  if (!recurrenceId || !isZone(recurrenceIdTimeZone) || !isZone(timeZone)) return event
  const zonedId = Temporal.PlainDateTime.from(String(recurrenceId))
    .toZonedDateTime(recurrenceIdTimeZone)
    .withTimeZone(timeZone)
  const localId = zonedId.toPlainDateTime().toString({ smallestUnit: 'second' })
  return { ...event, recurrenceId: localId, recurrenceIdTimeZone }
}

export function isUnambiguous(time: string, timeZone: string): boolean {
  const [earlier, later] = (['earlier', 'later'] as const).map((disambiguation) =>
    Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone, { disambiguation }),
  )
  return earlier!.equals(later!)
}

/** Returns a member as it is stored, or undefined if it has the default value. */
function toStoredMember(name: string, value: unknown): unknown {
  if (value === null || value === '' || value === false) return undefined
  if (name === 'timeZone') return isZone(value) ? value : undefined
  if (name === 'start' || name === 'due') return normalizeLocalTime(name, value)
  if (name === 'recurrenceRule') return withoutTypes(value)
  if (!isObject(value)) return value
  const entries = Object.entries(value).flatMap(([id, entry]) => toStoredEntry(name, id, entry))
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

function toStoredEntry(name: string, id: string, entry: unknown): [string, unknown][] {
  if (!isObject(entry)) return [[id, entry]]
  if (name === 'links') return entry.blobId === undefined ? [[id, entry]] : []
  if (name === 'relatedTo') return [[id, withoutTypes(entry)]]
  if (name === 'alerts' && isObject(entry.relatedTo)) {
    return [[id, { ...entry, relatedTo: withoutTypes(entry.relatedTo) }]]
  }
  if (name !== 'participants') return [[id, entry]]
  if (typeof entry.calendarAddress !== 'string') return []
  const { roles, ...guest } = entry
  const isGuest = trueKeys(roles).join() === 'attendee'
  return [[id, isGuest || roles === undefined ? guest : entry]]
}

/** Stalwart stores only complete members of an exception, and forgets which ones it removes. */
function toStoredOverride(series: JsonObject, patch: JsonObject, now: string): JsonObject {
  if (patch.excluded === true) return { excluded: true }
  const { recurrenceOverrides: _, ...base } = series
  const occurrence = applyOverride(base, patch)
  const roots = new Set(Object.keys(patch).map(rootOf))
  const members = toStoredMembers(Object.fromEntries([...roots].map((root) => [root, occurrence[root] ?? null])))
  return Object.keys(members).length > 0 ? { ...members, updated: now } : {}
}

/** Returns a local time. One that doesn't exist, such as 25:00, continues on the next day. */
function normalizeLocalTime(name: string, value: unknown): string {
  const parts = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)$/.exec(String(value))?.slice(1).map(Number)
  if (!parts) throw invalidProperties('Not a local time.', name)
  const [year, month, ...rest] = parts as [number, number, number, number, number, number]
  const time = new Date(Date.UTC(2000, month - 1, ...rest))
  time.setUTCFullYear(time.getUTCFullYear() + year - 2000)
  return time.toISOString().slice(0, 19)
}

export function isZone(value: unknown): value is string {
  try {
    return typeof value === 'string' && new Intl.DateTimeFormat('en', { timeZone: value }) !== null
  } catch {
    return false
  }
}

/** Returns the time zone that Stalwart uses for a TZID, regardless of its definition in the file. */
export function findTimeZone(tzid: string): string | undefined {
  // Some programs put a prefix before the name. Stalwart recognizes those with two segments, such as
  // "/example.org/2024_1/Europe/Berlin".
  const steps = tzid.split('/')
  const [timeZone] = [...[0, 1, 3].map((index) => steps.slice(index).join('/')).filter(isZone), ...findIana(tzid)]
  if (timeZone) return timeZone
  // Of Windows names such as "(UTC+05:30) Chennai, Kolkata", often only the whole hours are recognized.
  const [, sign, hours] = /^\((?:UTC|GMT)([+-])(\d\d)/.exec(tzid) ?? []
  return sign && `Etc/GMT${sign === '+' ? '-' : '+'}${Number(hours)}`
}

function withoutTypes(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutTypes)
  if (!isObject(value)) return value
  const members = Object.entries(value).filter(([name]) => name !== '@type')
  return Object.fromEntries(members.map(([name, member]) => [name, withoutTypes(member)]))
}

/**
 * Returns the event that clients read, and to which their patches apply. Stalwart never returns the time zone of an
 * exception, so the next write loses it. If an occurrence became all-day, or one of an all-day series was changed,
 * Stalwart returns that exception instead of the series.
 */
export function toClientEvent(content: JsonObject, isStandard: boolean): JsonObject {
  if (isStandard) return content
  const clientEvent = clientEvents.get(content) ?? withConvertedCoordinates(withStalwartLosses(content))
  clientEvents.set(content, clientEvent)
  return clientEvent
}

/** An event's content is never modified, so it can be the key of a cache. */
const clientEvents = new WeakMap<JsonObject, JsonObject>()

function withStalwartLosses(content: JsonObject): JsonObject {
  const overrides = overridesOf(content)
  const hidingId = findHidingException(content)
  if (hidingId !== undefined) {
    const { '@type': type, uid, showWithoutTime } = content
    return { '@type': type, uid, showWithoutTime, start: hidingId, recurrenceId: hidingId, ...overrides[hidingId] }
  }
  if (!Object.values(overrides).some((patch) => 'timeZone' in patch || hasRecurrenceIdProperty(patch))) return content
  const visible = Object.entries(overrides).map(
    ([recurrenceId, { timeZone: _, recurrenceIdTimeZone: __, iCalendar, ...patch }]) => [
      recurrenceId,
      isForAllFollowing({ iCalendar }) ? { ...patch, iCalendar } : patch,
    ],
  )
  return { ...content, recurrenceOverrides: Object.fromEntries(visible) }
}

function rangeOf({ iCalendar }: JsonObject): unknown {
  const converted = isObject(iCalendar) ? iCalendar.convertedProperties : undefined
  const idConversion = isObject(converted) ? converted.recurrenceId : undefined
  const [, rowParameters] = recurrenceIdProperties({ iCalendar })[0] ?? []
  const parameters =
    isObject(idConversion) && isObject(idConversion.parameters) ? idConversion.parameters : rowParameters
  return isObject(parameters) ? parameters.range : undefined
}

/** Returns the RECURRENCE-ID properties in the file form of an exception. */
function recurrenceIdProperties({ iCalendar }: JsonObject): unknown[][] {
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? iCalendar.properties : []
  return rows.filter((row): row is unknown[] => Array.isArray(row) && row[0] === 'recurrence-id')
}

/** Whether an exception applies to all following occurrences. */
export const isForAllFollowing = (patch: JsonObject) => rangeOf(patch) !== undefined

/**
 * Stalwart returns the RANGE of an exception as "TRUE", but accepts only "THISANDFUTURE". A client that writes what it
 * has read loses the range.
 */
export function withAcceptedRanges(event: JsonObject): JsonObject {
  if (!Object.values(overridesOf(event)).some(isForAllFollowing)) return event
  const idConversion = { parameters: { range: 'TRUE' } }
  const exceptions = Object.entries(overridesOf(event)).map(([recurrenceId, { iCalendar, ...patch }]) => {
    const convertedProperties = { ...convertedPropertiesOf({ iCalendar }), recurrenceId: idConversion }
    const fileForm = { name: 'vevent', convertedProperties, properties: recurrenceIdProperties({ iCalendar }) }
    return [recurrenceId, rangeOf({ iCalendar }) === 'THISANDFUTURE' ? { ...patch, iCalendar: fileForm } : patch]
  })
  return { ...event, recurrenceOverrides: Object.fromEntries(exceptions) }
}

/** The file form of an exception that keeps the RECURRENCE-ID of its file until the next write. */
export const recurrenceIdFileForm = (recurrenceId: string) => ({
  name: 'vevent',
  properties: [['recurrence-id', {}, 'date-time', recurrenceId.replace(/[-:]/g, '')]],
})

const hasRecurrenceIdProperty = (patch: JsonObject) => recurrenceIdProperties(patch).length > 0

/** Returns the recurrence id of the exception that hides its series, if there is one. */
export function findHidingException(content: JsonObject): string | undefined {
  const exceptions = Object.entries(overridesOf(content)).filter(
    ([, patch]) => patch.excluded !== true && Object.keys(patch).length > 0 && !hasRecurrenceIdProperty(patch),
  )
  const isAllDay = content.showWithoutTime === true
  // If the file has midnight in a time zone, the recurrence id is that time in UTC. Such an exception hides nothing.
  const isHiding = (recurrenceId: string, patch: JsonObject) =>
    isAllDay ? recurrenceId.endsWith('T00:00:00') : patch.showWithoutTime === true
  return exceptions.find(([recurrenceId, patch]) => isHiding(recurrenceId, patch))?.[0]
}
