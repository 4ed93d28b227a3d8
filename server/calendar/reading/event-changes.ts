import { hash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object, text, trueKeys } from '../../../shared/lib/json.ts'
import { canonicalJson, same } from '../../lib/revision.ts'
import { hasTooMuchInDates } from '../conversion/calendar-tree.ts'
import { normalizeAlerts } from '../entries/calendar-alerts.ts'
import { zoneId } from '../local-time.ts'
import { listedRule } from '../recurrence/listed-end.ts'
import { dateOfSeries } from '../recurrence/series-dates.ts'

/** Says exactly which event or task somebody was shown: a later write quotes it, and a changed object has another. */
export function eventFingerprint(event: unknown): string {
  return hash('sha256', canonicalJson(event))
}

/**
 * Those of the desired members that would really change an event, once the different ways to write the same are folded
 * together. `standsAlone` tells how the server keeps the exceptions of a series (`dateOfSeries`).
 */
export function differences(current: JsonObject, desired: JsonObject, standsAlone: boolean): JsonObject {
  const merged = { ...current, ...desired }
  const changed = Object.entries(desired).filter(
    ([name]) => !same(normalized(current, name, standsAlone), normalized(merged, name, standsAlone)),
  )
  return Object.fromEntries(changed)
}

/** The revision of what an event says, without the time and the count of its versions. */
export function calendarContentFingerprint(event: JsonObject, standsAlone: boolean): string {
  const names = Object.keys(event).filter((name) => !['updated', 'sequence', 'iCalendar'].includes(name))
  return eventFingerprint(Object.fromEntries(names.map((name) => [name, normalized(event, name, standsAlone)])))
}

/** What a member counts as when it is absent or empty. */
const USUAL: JsonObject = {
  privacy: 'public',
  status: 'confirmed',
  freeBusyStatus: 'busy',
  description: '',
  descriptionContentType: 'text/plain',
}
const TRUTHS = ['useDefaultAlerts', 'showWithoutTime', 'isDraft']

function normalized(event: JsonObject, name: string, standsAlone: boolean): unknown {
  const value = event[name]
  if (TRUTHS.includes(name)) return value === true
  if (Object.hasOwn(USUAL, name)) return value || USUAL[name]
  switch (name) {
    case 'alerts':
      return normalizeAlerts(value)
    case 'recurrenceOverrides':
      return exceptions(event, standsAlone)
    case 'recurrenceRule':
      return value ? withoutServerMetadata(standsAlone ? listedRule(event) : value) : null
    case 'locations':
      return value ? withoutServerMetadata(value) : null
    case 'participants':
      return object(value) ? withoutUsualRoles(value) : (value ?? null)
    case 'timeZone':
      return text(value) && !takesWholeDays(event) ? (zoneId(value) ?? value) : null
    case 'duration':
      return seconds(value, event.start)
    case 'recurrenceIdTimeZone':
      // There the name of a date is told on the clock of its event, whatever this says.
      return standsAlone ? null : (value ?? null)
    default:
      return value ?? null
  }
}

/** Some programs give such an event a zone, which says nothing there. That of a task tells when its day ends. */
export function takesWholeDays({ '@type': type, showWithoutTime }: JsonObject): boolean {
  return showWithoutTime === true && type !== 'Task'
}

function withoutServerMetadata(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutServerMetadata)
  if (!object(value)) return value
  const members = Object.entries(value).filter(([name]) => name !== '@type' && name !== 'iCalendar')
  return Object.fromEntries(members.map(([name, member]) => [name, withoutServerMetadata(member)]))
}

/** Some servers drop the roles of somebody who is just a guest, and those that only Yahoo knows ("REQ_PARTICIPANT"). */
function withoutUsualRoles(participants: JsonObject): JsonObject {
  const members = Object.entries(participants).map(([id, participant]) => {
    const roles = trueKeys(object(participant) ? participant.roles : undefined)
    const isGuest = roles.length > 0 && roles.every((role) => role === 'attendee' || !/^[a-z]+$/.test(role))
    if (!object(participant) || !isGuest) return [id, participant]
    const { roles: _, ...rest } = participant
    return [id, rest]
  })
  return Object.fromEntries(members)
}

function seconds(duration: unknown, start: unknown): unknown {
  try {
    const relativeTo = Temporal.PlainDateTime.from(String(start))
    return Temporal.Duration.from(String(duration ?? 'PT0S')).total({ unit: 'second', relativeTo })
  } catch {
    return duration
  }
}

const NOT_OF_DATES = ['id', 'baseEventId', 'recurrenceId', 'recurrenceIdTimeZone', 'recurrenceRule', 'recurrenceRules']
const VERSION = ['recurrenceOverrides', 'updated', 'sequence', 'iCalendar']

/** What the dates say that really differ from their series; an exception that restates the series is none. */
function exceptions(event: JsonObject, standsAlone: boolean): JsonObject | null {
  // A stranger can invite a thousand people to a thousand dates. These count as they are written.
  if (hasTooMuchInDates(event)) return overridesOf(event)
  const left = Object.entries(event).filter(([name]) => ![...NOT_OF_DATES, ...VERSION].includes(name))
  const series = Object.fromEntries(left)
  const found = Object.entries(overridesOf(event)).flatMap(([date, patch]) => {
    if (patch?.excluded === true) return [[date, { excluded: true }]]
    try {
      const own = ownMembers({ ...series, start: date }, dateOfSeries(series, date, patch, standsAlone))
      return Object.keys(own).length > 0 ? [[date, own]] : []
    } catch {
      return [[date, { unsupportedPatch: patch }]]
    }
  })
  return found.length > 0 ? Object.fromEntries(found) : null
}

/**
 * The members of a date that say something else than those of its series. Most are shared with it and not looked at: a
 * stranger's series can have thousands of guests and as many dates.
 */
function ownMembers(inherited: JsonObject, date: JsonObject): JsonObject {
  const names = new Set([...Object.keys(inherited), ...Object.keys(date)]).difference(new Set(VERSION))
  const meaning = (event: JsonObject, name: string, value: unknown) =>
    withoutServerMetadata(normalized({ ...event, [name]: value }, name, false))
  const own = [...names].flatMap((name) => {
    if (date[name] === inherited[name]) return []
    const value = meaning(date, name, without(date[name], inherited[name]))
    const usual = meaning(inherited, name, without(inherited[name], date[name]))
    return same(value, usual) ? [] : [[name, changeOf(value, usual)]]
  })
  return Object.fromEntries(own)
}

/**
 * What a date says otherwise; of a map also what it has no more, which is not the same for one and for all. Beside a guest
 * who has declined that date, others may only be written in another way.
 */
function changeOf(value: unknown, usual: unknown): unknown {
  if (!object(usual) || !(object(value) || (value ?? null) === null)) return value ?? null
  const own = (value ?? {}) as JsonObject
  const missing = Object.keys(without(usual, own) as JsonObject).map((name) => [name, null])
  return { ...Object.fromEntries(missing), ...(without(own, usual) as JsonObject) }
}

/** What an object holds that is not the same in another one. */
function without(value: unknown, other: unknown): unknown {
  if (!object(value) || !object(other)) return value
  return Object.fromEntries(Object.entries(value).filter(([name, member]) => !isDeepStrictEqual(member, other[name])))
}
