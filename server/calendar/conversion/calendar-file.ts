import { applyOverride, type OverridePatch } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object, text } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isLocalTime, LOCAL_TIME } from '../local-time.ts'
import { checkTree, isMistyped, unfit, withoutBadAddresses } from './calendar-tree.ts'
import { stringifyIcalendar } from './icalendar-text.ts'
import { checkRecurrenceRules } from './recurrence-check.ts'
import { toIcalendar } from './to-icalendar.ts'

export const CALENDAR_EXPORT_LIMIT = 16_777_216
const PRODUCT = '-//Corvane Works//Tavro Calendar//EN'
const MOST_ENTRIES = 5000
const MOST_EXCEPTIONS = 1000
const LONGEST_UID = 2048
/** What belongs to the place of an entry on one mail server. */
const LOCAL_MEMBERS = ['id', 'baseEventId', 'calendarIds', 'method', 'utcStart', 'utcEnd']

export type CalendarFileFormat = 'ics' | 'json'

/**
 * Entries of a mail server as one file: for other calendar programs, or as a backup that keeps every field. Fetches
 * nothing that an entry names.
 */
export function calendarFile(entries: unknown, format: CalendarFileFormat, title = 'Tavro calendar'): string {
  if (!['ics', 'json'].includes(format) || !Array.isArray(entries) || entries.length > MOST_ENTRIES)
    throw unfit('Choose a calendar file or a full JSON backup.')
  const portable = entries.map(portableEntry)
  if (format === 'json') {
    const group = { '@type': 'Group', uid: `urn:uuid:${crypto.randomUUID()}`, title, entries: portable }
    return JSON.stringify(group, null, 2)
  }
  try {
    return stringifyIcalendar(toIcalendar({ entries: portable.map(standardEntry), title }, PRODUCT))
  } catch (error) {
    if (error instanceof Failure) throw error
    throw unfit('An entry could not be represented as a calendar file. Download a full JSON backup to retain its data.')
  }
}

/** What has become of an entry, for the calendars of others (RFC 5546). */
export function schedulingFile(entry: JsonObject, method: string): string {
  const file = toIcalendar({ entries: [standardEntry(entry)], title: String(entry.title ?? '') }, PRODUCT)
  return stringifyIcalendar({ ...file, method })
}

/** An entry without what only its own mail server understands. */
export function portableEntry(entry: unknown): JsonObject {
  checkTree(entry)
  const isEntry = object(entry) && ['Event', 'Task'].includes(String(entry['@type']))
  if (!isEntry || !text(entry.uid, LONGEST_UID)) throw unfit('This calendar entry has no stable identity.')
  const members = Object.entries(entry).filter(([name]) => !LOCAL_MEMBERS.includes(name))
  const written = JSON.stringify(Object.fromEntries(members))
  if (Buffer.byteLength(written) > CALENDAR_EXPORT_LIMIT) throw unfit('An event exceeds the 16 MiB export limit.')
  return JSON.parse(written)
}

/** An entry in the names of RFC 8984, and each of its exceptions as whole members. */
export function standardEntry(entry: JsonObject): JsonObject {
  const source = withoutBadAddresses(portableEntry(entry), isMistyped)
  const { recurrenceOverrides, ...single } = source
  checkTree(source, { strict: true })
  const series = standardMembers(single)
  if (!recurrenceOverrides) return series
  if (!object(recurrenceOverrides) || Object.keys(recurrenceOverrides).length > MOST_EXCEPTIONS)
    throw unfit('This event has too many recurrence exceptions to export.')
  const overrides = Object.entries(recurrenceOverrides).map(([date, patch]) => {
    if (!LOCAL_TIME.test(date) || !object(patch)) throw unfit('A recurrence exception is invalid.')
    if (!isLocalTime(date)) throw unfit('A recurrence exception date is invalid.')
    return [date, standardPatch(single, date, patch)]
  })
  return { ...series, recurrenceOverrides: Object.fromEntries(overrides) }
}

function standardPatch(single: JsonObject, date: string, patch: OverridePatch): OverridePatch {
  if (patch.excluded === true) return { excluded: true }
  if (Object.keys(patch).length === 0) return {}
  const regular = { ...single, start: date }
  const [before, after] = [standardMembers(regular), standardMembers(applyOverride(regular, patch))]
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])]
  const changed = names.filter((name) => !equal(before[name], after[name]))
  return Object.fromEntries(changed.map((name) => [name, after[name] ?? null]))
}

const equal = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Mail servers have one rule and one address where RFC 8984 has several. */
function standardMembers(entry: JsonObject): JsonObject {
  const { recurrenceRule, organizerCalendarAddress, ...members } = entry
  const { recurrenceRules, excludedRecurrenceRules, participants } = members
  if (recurrenceRule) {
    const hasOthers = Array.isArray(recurrenceRules) && recurrenceRules.length > 0
    if (hasOthers && !equal(recurrenceRules, [recurrenceRule]))
      throw unfit('This event has conflicting recurrence rules. Download a full backup instead.')
    members.recurrenceRules = [recurrenceRule]
  }
  if (members.recurrenceRules) checkRecurrenceRules(members.recurrenceRules)
  if (excludedRecurrenceRules) checkRecurrenceRules(excludedRecurrenceRules)
  if (organizerCalendarAddress)
    members.replyTo = withAddress(members.replyTo, organizerCalendarAddress, 'organizer addresses')
  if (object(participants)) {
    const guests = Object.entries(participants).map(([id, guest]) => [id, standardParticipant(guest)])
    members.participants = Object.fromEntries(guests)
  }
  return members
}

function standardParticipant(participant: unknown): JsonObject {
  if (!object(participant)) throw unfit('A participant is invalid. Download a full backup instead.')
  const { calendarAddress, ...members } = participant
  if (!calendarAddress) return members
  return { ...members, sendTo: withAddress(members.sendTo, calendarAddress, 'participant addresses') }
}

function withAddress(known: unknown, address: unknown, what: string): JsonObject {
  const addresses = object(known) ? known : {}
  const method = /^mailto:/i.test(String(address)) ? 'imip' : 'other'
  if (addresses[method] !== undefined && addresses[method] !== address)
    throw unfit(`This event has conflicting ${what}. Download a full backup instead.`)
  return { ...addresses, [method]: address }
}
