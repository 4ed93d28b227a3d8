import { findIana } from 'windows-iana'
import { invalidProperties } from '../../server/jmap-host/errors.ts'
import { applyOverride, overridesOf, rootOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../shared/lib/json.ts'

/** What an event or a task can have; the server refuses any other member. */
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
 * An event as the server gives it back. It keeps iCalendar, which has no place for some of what JSCalendar can say;
 * `standard` servers keep the object itself.
 */
export function toStoredEvent(input: JsonObject, now: string, isStandard: boolean): JsonObject {
  const allowed = isStandard ? [...EVENT_MEMBERS, 'useDefaultAlerts', 'progressUpdated'] : EVENT_MEMBERS
  const unknown = Object.keys(input).find((name) => !allowed.includes(name))
  if (unknown !== undefined) throw invalidProperties('This property cannot be kept.', unknown)
  if (Buffer.byteLength(JSON.stringify(input)) > MAX_EVENT_SIZE) throw invalidProperties('The event is too large.')
  const event = isStandard
    ? toStoredMembers(input)
    : withFileDuration(withConvertedTimes(withoutLostTimes(withFileTimeZone(withFileTimes(withoutLostLocationNames(toStoredMembers(input)))))))
  const overrides = Object.entries(overridesOf(event)).map(([recurrenceId, patch]) => [
    recurrenceId,
    isStandard ? patch : toStoredOverride(event, patch, now),
  ])
  return {
    ...event,
    '@type': event['@type'] ?? 'Event',
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
    updated: now,
  }
}

/** Days are midnights after a change if a task is said to take some hours of them, or an exception is named by another time. */
export function withImpliedTimes(event: JsonObject): JsonObject {
  const { showWithoutTime, estimatedDuration } = event
  const hasTimes =
    String(estimatedDuration ?? '').includes('T') ||
    Object.keys(overridesOf(event)).some((recurrenceId) => !recurrenceId.endsWith('T00:00:00'))
  return showWithoutTime === true && hasTimes ? { ...event, showWithoutTime: false } : event
}

/** Its length may also stand in the form of the file, which does no harm. */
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
 * An event goes back into the zone of the file that it came from, as its iCalendar form tells it: with a name that only the
 * file explains there is none.
 */
function withFileTimeZone(event: JsonObject): JsonObject {
  const { timeZone, ...rest } = event
  const converted = isObject(event.iCalendar) ? event.iCalendar.convertedProperties : undefined
  const { parameters } = asObject(asObject(converted).start)
  const tzid = isObject(parameters) ? parameters.tzid : undefined
  const isResolvable = tzid === undefined || findTimeZone(String(tzid)) !== undefined
  return timeZone === undefined || isResolvable ? event : rest
}

/**
 * The file goes on to tell times in the form of before: as whole days, so that phones and guests see no more of them, or when
 * a task is due in the zone that it had.
 */
function withFileTimes(event: JsonObject): JsonObject {
  const { start, due } = convertedPropertiesOf(event) as Record<string, JsonObject | undefined>
  const { timeZone, endTimeZone, showWithoutTime } = event
  // The zone in which something ends counts for its start, too, where that has none.
  if (endTimeZone && !timeZone) return { ...event, timeZone: endTimeZone }
  const isDay = isObject(start?.parameters) && start.parameters.value === 'DATE' && showWithoutTime !== true
  const dueZone = isObject(due?.parameters) && !timeZone && showWithoutTime !== true ? due.parameters.tzid : undefined
  if (isDay && event.start) return { ...event, start: `${String(event.start).slice(0, 10)}T00:00:00` }
  if (!isZone(dueZone) || !event.due) return event
  const zonedDue = Temporal.PlainDateTime.from(String(event.due)).toZonedDateTime('UTC').withTimeZone(dueZone)
  return { ...event, timeZone: dueZone, due: zonedDue.toPlainDateTime().toString({ smallestUnit: 'second' }) }
}

/** With the forms that its times have in the file. */
function withConvertedTimes(event: JsonObject): JsonObject {
  const { start: convertedStart, due: _, ...others } = convertedPropertiesOf(event)
  const { start, due, timeZone, showWithoutTime } = event
  const isDay = showWithoutTime === true && !timeZone
  const { tzid } = asObject(asObject(convertedStart).parameters)
  const converted = {
    ...others,
    // Under a name of its own, its zone stays in the file.
    ...(tzid !== undefined && tzid !== timeZone && findTimeZone(String(tzid)) === timeZone && { start: convertedStart }),
    ...(isDay && start !== undefined && { start: { parameters: { value: 'DATE' } } }),
    ...(timeZone !== undefined &&
      start !== undefined &&
      due !== undefined && { due: { parameters: { tzid: timeZone } } }),
  }
  if (Object.keys(converted).length === 0) return event
  const fileForm = isObject(event.iCalendar) ? event.iCalendar : { name: event['@type'] === 'Task' ? 'vtodo' : 'vevent' }
  return { ...event, iCalendar: { ...fileForm, convertedProperties: converted } }
}

function convertedPropertiesOf({ iCalendar }: JsonObject): JsonObject {
  return asObject(asObject(iCalendar).convertedProperties)
}

/** The name of a place is lost where its file form has a point on the map, which is told again after each write. */
function withoutLostLocationNames(event: JsonObject): JsonObject {
  const { locations } = event
  const converted = convertedPropertiesOf(event)
  if (!isObject(locations)) return event
  const kept = Object.entries(locations as Record<string, JsonObject>).map(([id, location]) => {
    const { name: _, ...rest } = location
    return [id, coordinatesPath(id) in converted ? rest : location]
  })
  return { ...event, locations: Object.fromEntries(kept) }
}

const coordinatesPath = (id: string) => `locations/${id}/coordinates`

/** With the form of its places on the map. */
function withConvertedCoordinates(event: JsonObject): JsonObject {
  const locations = Object.entries(asObject(event.locations))
  const converted = locations.flatMap(([id, location]) =>
    isObject(location) && location.coordinates !== undefined ? [[coordinatesPath(id), { name: 'geo' }]] : [],
  )
  if (converted.length === 0) return event
  const fileForm = isObject(event.iCalendar) ? event.iCalendar : { name: 'vevent' }
  const convertedProperties = { ...(fileForm.convertedProperties as JsonObject), ...Object.fromEntries(converted) }
  return { ...event, iCalendar: { ...fileForm, convertedProperties } }
}

/**
 * A start in the hour that clocks skip or repeat is lost with its zone, and an event in a zone that comes with its
 * iCalendar form is all-day no longer.
 */
function withoutLostTimes(input: JsonObject): JsonObject {
  const event = withRecurrenceIdInEventZone(input)
  const { start, timeZone, showWithoutTime, ...rest } = event
  if (typeof timeZone !== 'string') return event
  if (showWithoutTime === true) return event.iCalendar === undefined ? event : { ...rest, start, timeZone }
  return typeof start === 'string' && !isUnambiguous(start, timeZone) ? rest : event
}

/** Which date an event is of a series is read on the clock that is named for it, and told on that of the event. */
function withRecurrenceIdInEventZone(event: JsonObject): JsonObject {
  const { recurrenceId, timeZone: to, recurrenceIdTimeZone: from = to } = event
  if (!recurrenceId || !isZone(from) || !isZone(to)) return event
  const zonedId = Temporal.PlainDateTime.from(String(recurrenceId)).toZonedDateTime(from).withTimeZone(to)
  const localId = zonedId.toPlainDateTime().toString({ smallestUnit: 'second' })
  return { ...event, recurrenceId: localId, recurrenceIdTimeZone: from }
}

export function isUnambiguous(time: string, zone: string): boolean {
  const [earlier, later] = (['earlier', 'later'] as const).map((disambiguation) =>
    Temporal.PlainDateTime.from(time).toZonedDateTime(zone, { disambiguation }),
  )
  return earlier!.equals(later!)
}

/** One member, or nothing when it says no more than its absence. */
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

/** An exception keeps whole members alone, and no word of what it takes away. */
function toStoredOverride(series: JsonObject, patch: JsonObject, now: string): JsonObject {
  if (patch.excluded === true) return { excluded: true }
  const { recurrenceOverrides: _, ...base } = series
  const occurrence = applyOverride(base, patch)
  const roots = new Set(Object.keys(patch).map(rootOf))
  const members = toStoredMembers(Object.fromEntries([...roots].map((root) => [root, occurrence[root] ?? null])))
  return Object.keys(members).length > 0 ? { ...members, updated: now } : {}
}

/** A time that does not exist, such as 25 o'clock, runs on into the next day. */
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

/** The zone that a name of a file means to the server, whatever the file itself says of it. */
export function findTimeZone(tzid: string): string | undefined {
  // Some programs put the name of their own zone collection in front; known are those of two steps.
  const steps = tzid.split('/')
  const [zone] = [...[0, 1, 3].map((index) => steps.slice(index).join('/')).filter(isZone), ...findIana(tzid)]
  if (zone) return zone
  // Of what Windows shows, such as "(UTC+05:30) Chennai, Kolkata", often the whole hours alone are understood.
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
 * The event that a client sees and whose members its patch changes. The zone of an exception is never shown, so the
 * next write loses it. And where a date became all-day, or a date of an all-day series was changed, the server shows
 * that exception in place of the series.
 */
export function toClientEvent(content: JsonObject, isStandard: boolean): JsonObject {
  if (isStandard) return content
  const clientEvent = clientEvents.get(content) ?? withConvertedCoordinates(withStalwartLosses(content))
  clientEvents.set(content, clientEvent)
  return clientEvent
}

/** An event's content is never changed in place. */
const clientEvents = new WeakMap<JsonObject, JsonObject>()

function withStalwartLosses(content: JsonObject): JsonObject {
  const overrides = overridesOf(content)
  const hidingId = findHidingException(content)
  if (hidingId !== undefined) {
    const { '@type': type, uid, showWithoutTime } = content
    return { '@type': type, uid, showWithoutTime, start: hidingId, recurrenceId: hidingId, ...overrides[hidingId] }
  }
  if (!Object.values(overrides).some((patch) => 'timeZone' in patch || hasRecurrenceIdProperty(patch))) return content
  const visible = Object.entries(overrides).map(([recurrenceId, { timeZone: _, iCalendar, ...patch }]) => [
    recurrenceId,
    isForAllFollowing({ iCalendar }) ? { ...patch, iCalendar } : patch,
  ])
  return { ...content, recurrenceOverrides: Object.fromEntries(visible) }
}

function rangeOf({ iCalendar }: JsonObject): unknown {
  const converted = isObject(iCalendar) ? iCalendar.convertedProperties : undefined
  const idConversion = isObject(converted) ? converted.recurrenceId : undefined
  const [, rowParameters] = recurrenceIdProperties({ iCalendar })[0] ?? []
  const parameters = isObject(idConversion) && isObject(idConversion.parameters) ? idConversion.parameters : rowParameters
  return isObject(parameters) ? parameters.range : undefined
}

/** The lines of its file by which an exception is named. */
function recurrenceIdProperties({ iCalendar }: JsonObject): unknown[][] {
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? iCalendar.properties : []
  return rows.filter((row): row is unknown[] => Array.isArray(row) && row[0] === 'recurrence-id')
}

/** Whether an exception is for all dates that follow. */
export const isForAllFollowing = (patch: JsonObject) => rangeOf(patch) !== undefined

/** That an exception is for all dates that follow is told in another way than it has to be written: any change loses it. */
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

/** How an answer names the day that it is for, until the next write. */
export const recurrenceIdFileForm = (recurrenceId: string) => ({
  name: 'vevent',
  properties: [['recurrence-id', {}, 'date-time', recurrenceId.replace(/[-:]/g, '')]],
})

const hasRecurrenceIdProperty = (patch: JsonObject) => recurrenceIdProperties(patch).length > 0

/** The exception that hides its series, if there is one. */
export function findHidingException(content: JsonObject): string | undefined {
  const exceptions = Object.entries(overridesOf(content)).filter(
    ([, patch]) => patch.excluded !== true && Object.keys(patch).length > 0 && !hasRecurrenceIdProperty(patch),
  )
  const isAllDay = content.showWithoutTime === true
  // A day that a file names by midnight in some zone is known by that moment in UTC, which can be read.
  const isHiding = (recurrenceId: string, patch: JsonObject) =>
    isAllDay ? recurrenceId.endsWith('T00:00:00') : patch.showWithoutTime === true
  return exceptions.find(([recurrenceId, patch]) => isHiding(recurrenceId, patch))?.[0]
}
