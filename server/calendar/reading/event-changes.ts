import { hash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { canonicalJson, same } from '../../lib/revision.ts'
import { hasTooManyExceptions } from '../conversion/check-tree.ts'
import { normalizeAlerts } from '../entries/calendar-alerts.ts'
import { canonicalZone } from '../local-time.ts'
import { ruleForStalwart } from '../recurrence/rule-for-stalwart.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'

/** Identifies the exact version of an event or task that the user saw. A later change sends it back for comparison. */
export function eventFingerprint(event: unknown): string {
  return hash('sha256', canonicalJson(event))
}

/**
 * Returns those of the desired members that really change an event. Members that are only written differently don't.
 * `isStalwart` decides what exceptions inherit from their series (`occurrenceAt`).
 */
export function differences(current: JsonObject, desired: JsonObject, isStalwart: boolean): JsonObject {
  const merged = { ...current, ...desired }
  const changed = Object.entries(desired).filter(
    ([name]) => !same(normalized(current, name, isStalwart), normalized(merged, name, isStalwart)),
  )
  return Object.fromEntries(changed)
}

/** Identifies the content of an event, regardless of its `updated` and `sequence`. */
export function calendarContentFingerprint(event: JsonObject, isStalwart: boolean): string {
  const names = Object.keys(event).filter((name) => !['updated', 'sequence', 'iCalendar'].includes(name))
  return eventFingerprint(Object.fromEntries(names.map((name) => [name, normalized(event, name, isStalwart)])))
}

/** The values of members that are missing or empty. */
const DEFAULTS: JsonObject = {
  privacy: 'public',
  status: 'confirmed',
  freeBusyStatus: 'busy',
  description: '',
  descriptionContentType: 'text/plain',
}
const BOOLEANS = ['useDefaultAlerts', 'showWithoutTime', 'isDraft']

function normalized(event: JsonObject, name: string, isStalwart: boolean): unknown {
  const value = event[name]
  if (BOOLEANS.includes(name)) return value === true
  if (Object.hasOwn(DEFAULTS, name)) return value || DEFAULTS[name]
  switch (name) {
    case 'alerts':
      return normalizeAlerts(value)
    case 'recurrenceOverrides':
      return normalizedExceptions(event, isStalwart)
    case 'recurrenceRule':
      return value ? withoutServerMetadata(isStalwart ? ruleForStalwart(event) : value) : null
    case 'locations':
      return value ? withoutServerMetadata(value) : null
    case 'participants':
      return isObject(value) ? withoutGuestRoles(value) : (value ?? null)
    case 'timeZone':
      return isNonEmptyString(value) && !isAllDayEvent(event) ? (canonicalZone(value) ?? value) : null
    case 'duration':
      return durationInSeconds(value, event.start)
    case 'mainLocationId':
      // Tavro only sets it for programs that show a single location (`withMainLocation`).
      return null
    case 'recurrenceIdTimeZone':
      // Stalwart returns the recurrenceId in the zone of the event, whatever this says.
      return isStalwart ? null : (value ?? null)
    default:
      return value ?? null
  }
}

/**
 * Whether an event is all-day, so that its zone has no meaning. Some programs write one all the same. The zone of an
 * all-day task does matter: it says when its day ends.
 */
export function isAllDayEvent({ '@type': type, showWithoutTime }: JsonObject): boolean {
  return showWithoutTime === true && type !== 'Task'
}

function withoutServerMetadata(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutServerMetadata)
  if (!isObject(value)) return value
  const members = Object.entries(value).filter(([name]) => name !== '@type' && name !== 'iCalendar')
  return Object.fromEntries(members.map(([name, member]) => [name, withoutServerMetadata(member)]))
}

/** Some servers don't store the role of ordinary guests, nor unknown ones such as "REQ_PARTICIPANT" from Yahoo. */
function withoutGuestRoles(participants: JsonObject): JsonObject {
  const members = Object.entries(participants).map(([id, participant]) => {
    const roles = trueKeys(isObject(participant) ? participant.roles : undefined)
    const isGuest = roles.length > 0 && roles.every((role) => role === 'attendee' || !/^[a-z]+$/.test(role))
    if (!isObject(participant) || !isGuest) return [id, participant]
    const { roles: _, ...rest } = participant
    return [id, rest]
  })
  return Object.fromEntries(members)
}

export function durationInSeconds(duration: unknown, start: unknown): unknown {
  try {
    const relativeTo = Temporal.PlainDateTime.from(String(start))
    return Temporal.Duration.from(String(duration ?? 'PT0S')).total({ unit: 'second', relativeTo })
  } catch {
    return duration
  }
}

const SERIES_ONLY = ['id', 'baseEventId', 'recurrenceId', 'recurrenceIdTimeZone', 'recurrenceRule', 'recurrenceRules']
const VERSION_MEMBERS = ['recurrenceOverrides', 'updated', 'sequence', 'iCalendar']

/** Returns the exceptions with only those members that really differ from the series. */
function normalizedExceptions(event: JsonObject, isStalwart: boolean): JsonObject | null {
  // An outsider's series can have thousands of guests and exceptions. Those are compared as they are.
  if (hasTooManyExceptions(event)) return overridesOf(event)
  const shared = Object.entries(event).filter(([name]) => ![...SERIES_ONLY, ...VERSION_MEMBERS].includes(name))
  const series = Object.fromEntries(shared)
  const changed = Object.entries(overridesOf(event)).flatMap(([date, patch]) => {
    if (patch?.excluded === true) return [[date, { excluded: true }]]
    try {
      const changes = changedMembers({ ...series, start: date }, occurrenceAt(series, date, patch, isStalwart))
      return Object.keys(changes).length > 0 ? [[date, changes]] : []
    } catch {
      return [[date, { unsupportedPatch: patch }]]
    }
  })
  return changed.length > 0 ? Object.fromEntries(changed) : null
}

/**
 * Returns the members of an occurrence that differ from its series. Members that are the same object are skipped,
 * because a series can have thousands of guests and occurrences.
 */
function changedMembers(series: JsonObject, occurrence: JsonObject): JsonObject {
  const names = new Set([...Object.keys(series), ...Object.keys(occurrence)]).difference(new Set(VERSION_MEMBERS))
  const normalize = (event: JsonObject, name: string, value: unknown) =>
    withoutServerMetadata(normalized({ ...event, [name]: value }, name, false))
  const changed = [...names].flatMap((name) => {
    if (occurrence[name] === series[name]) return []
    const value = normalize(occurrence, name, differingMembers(occurrence[name], series[name]))
    const inherited = normalize(series, name, differingMembers(series[name], occurrence[name]))
    return same(value, inherited) ? [] : [[name, changeOf(value, inherited)]]
  })
  return Object.fromEntries(changed)
}

/**
 * Returns how a member of an occurrence differs from that of its series. In a map, only the entries that differ count,
 * and removed ones are null. So if one guest has declined, it doesn't matter how the others are written.
 */
function changeOf(value: unknown, inherited: unknown): unknown {
  if (!isObject(inherited) || !(isObject(value) || (value ?? null) === null)) return value ?? null
  const members = (value ?? {}) as JsonObject
  const removed = Object.keys(differingMembers(inherited, members) as JsonObject).map((name) => [name, null])
  return { ...Object.fromEntries(removed), ...(differingMembers(members, inherited) as JsonObject) }
}

/** Returns the members of an object that are different in another one. */
function differingMembers(value: unknown, other: unknown): unknown {
  if (!isObject(value) || !isObject(other)) return value
  return Object.fromEntries(Object.entries(value).filter(([name, member]) => !isDeepStrictEqual(member, other[name])))
}
