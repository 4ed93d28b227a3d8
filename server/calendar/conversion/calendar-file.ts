/*
 * Turns JSON calendar entries into text: an iCalendar file, a JSON backup or a scheduling message.
 * Exported entries are first reduced to plain copies without server members, which is all that a
 * backup needs. For iCalendar they are then converted to the member names of RFC 8984, with
 * changed dates recomputed as differences from their series. Scheduling messages go straight to
 * that conversion, which makes the copies itself. Nothing is kept between calls, and one refused
 * entry stops the whole file.
 */
import { applyOverride, type OverridePatch } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isLocalTime, LOCAL_TIME } from '../local-time.ts'
import { checkTree, isMistyped, notExportable, withoutInvalidAddresses } from './check-tree.ts'
import { stringifyIcalendar } from './icalendar-text.ts'
import { checkRecurrenceRules } from './recurrence-check.ts'
import { toIcalendar } from './to-icalendar.ts'

/**
 * Applies to the UTF-8 bytes of each entry's JSON, not to the whole file.
 */
export const CALENDAR_EXPORT_LIMIT = 16_777_216
const PRODUCT_ID = '-//Corvane Works//Tavro Calendar//EN'
const MAX_ENTRIES = 5000
const MAX_EXCEPTIONS = 1000
const MAX_UID_LENGTH = 2048
/** These only have a meaning on the mail server that returned them. */
const SERVER_MEMBERS = ['id', 'baseEventId', 'calendarIds', 'method', 'utcStart', 'utcEnd']

export type CalendarFileFormat = 'ics' | 'json'

/**
 * Returns entries of a mail server as a file: for other calendar programs, or as a backup that keeps every field.
 * Doesn't download any links.
 */
export function calendarFile(entries: unknown, format: CalendarFileFormat, title = 'Tavro calendar'): string {
  if (!['ics', 'json'].includes(format) || !Array.isArray(entries) || entries.length > MAX_ENTRIES)
    throw notExportable('Choose a calendar file or a full JSON backup.')
  // Also runs for a backup, so an entry without a UID is refused in both formats.
  const portable = entries.map(portableEntry)
  if (format === 'json') {
    const group = { '@type': 'Group', uid: `urn:uuid:${crypto.randomUUID()}`, title, entries: portable }
    return JSON.stringify(group, null, 2)
  }
  try {
    return stringifyIcalendar(toIcalendar({ entries: portable.map(standardEntry), title }, PRODUCT_ID))
  } catch (error) {
    // A failure already says what is wrong with the entry. Other errors get a general message that
    // points to the backup.
    if (error instanceof Failure) throw error
    throw notExportable(
      'An entry could not be represented as a calendar file. Download a full JSON backup to retain its data.',
    )
  }
}

/**
 * Returns a scheduling message about an event, such as a cancellation (RFC 5546), or about several dates of it. Like
 * those of Stalwart, it has no VTIMEZONE, because some programs ignore messages with one that they don't understand.
 */
export function schedulingFile(entries: JsonObject[], method: string): string {
  const title = String(entries[0]?.title ?? '')
  const file = toIcalendar({ entries: entries.map(standardEntry), title }, PRODUCT_ID)
  // The spread comes first, so that the empty list replaces any zones from the conversion.
  return stringifyIcalendar({ ...file, method, timeZones: [] })
}

/** Returns an entry without what only its mail server understands. */
export function portableEntry(entry: unknown): JsonObject {
  // Has to come before JSON.stringify: an object that contains itself ends here at the depth
  // limit, with a readable failure.
  checkTree(entry)
  const isEntry = isObject(entry) && ['Event', 'Task'].includes(String(entry['@type']))
  if (!isEntry || !isNonEmptyString(entry.uid, MAX_UID_LENGTH))
    throw notExportable('This calendar entry has no stable identity.')
  // Only the top level is filtered. An `id` within a participant stays.
  const members = Object.entries(entry).filter(([name]) => !SERVER_MEMBERS.includes(name))
  const json = JSON.stringify(Object.fromEntries(members))
  if (Buffer.byteLength(json) > CALENDAR_EXPORT_LIMIT) throw notExportable('An event exceeds the 16 MiB export limit.')
  // Parsing the text again gives a deep copy, so later steps can't change the caller's entry.
  return JSON.parse(json)
}

/**
 * Returns an entry with the member names of RFC 8984. Its exceptions contain whole members instead of paths into them.
 */
export function standardEntry(entry: JsonObject): JsonObject {
  // Drops only mistyped addresses. One with control characters stays in the entry, so that the
  // strict check below refuses the export instead of hiding it. That check also covers the
  // exceptions.
  const entryToExport = withoutInvalidAddresses(portableEntry(entry), isMistyped)
  const { recurrenceOverrides, ...single } = entryToExport
  checkTree(entryToExport, { strict: true })
  const standardSeries = standardMembers(single)
  if (!recurrenceOverrides) return standardSeries
  if (!isObject(recurrenceOverrides) || Object.keys(recurrenceOverrides).length > MAX_EXCEPTIONS)
    throw notExportable('This event has too many recurrence exceptions to export.')
  const overrides = Object.entries(recurrenceOverrides).map(([date, patch]) => {
    if (!LOCAL_TIME.test(date) || !isObject(patch)) throw notExportable('A recurrence exception is invalid.')
    if (!isLocalTime(date)) throw notExportable('A recurrence exception date is invalid.')
    return [date, standardPatch(single, date, patch)]
  })
  return { ...standardSeries, recurrenceOverrides: Object.fromEntries(overrides) }
}

/**
 * Converts the occurrence with and without its patch, and keeps the top-level members that differ.
 * With the title "Team" in the series, a patch to "Moved" gives only the new title, and a patch to
 * "Team" gives an empty one.
 */
function standardPatch(single: JsonObject, date: string, patch: OverridePatch): OverridePatch {
  if (patch.excluded === true) return { excluded: true }
  if (Object.keys(patch).length === 0) return {}
  // An unchanged occurrence starts at its own date. With the start of the series, each patch would
  // seem to move it.
  const regular = { ...single, start: date }
  const [before, after] = [standardMembers(regular), standardMembers(applyOverride(regular, patch))]
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])]
  const changed = names.filter((name) => !equal(before[name], after[name]))
  // A member that the patch removes is missing afterwards. Null says so, while undefined would be
  // lost in JSON.
  return Object.fromEntries(changed.map((name) => [name, after[name] ?? null]))
}

/**
 * Compares JSON texts, so the order of members counts.
 */
const equal = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Mail servers use newer members with a single rule and address, while RFC 8984 has lists of them. */
function standardMembers(entry: JsonObject): JsonObject {
  const { recurrenceRule, organizerCalendarAddress, ...members } = entry
  const { recurrenceRules, excludedRecurrenceRules, participants } = members
  if (recurrenceRule) {
    const hasOthers = Array.isArray(recurrenceRules) && recurrenceRules.length > 0
    // Both forms may be present if the list has just the same rule. Otherwise it is unclear which
    // one counts.
    if (hasOthers && !equal(recurrenceRules, [recurrenceRule]))
      throw notExportable('This event has conflicting recurrence rules. Download a full backup instead.')
    members.recurrenceRules = [recurrenceRule]
  }
  if (members.recurrenceRules) checkRecurrenceRules(members.recurrenceRules)
  if (excludedRecurrenceRules) checkRecurrenceRules(excludedRecurrenceRules)
  if (organizerCalendarAddress)
    members.replyTo = withAddress(members.replyTo, organizerCalendarAddress, 'organizer addresses')
  if (isObject(participants)) {
    const standardParticipants = Object.entries(participants).map(([id, guest]) => [id, standardParticipant(guest)])
    members.participants = Object.fromEntries(standardParticipants)
  }
  return members
}

function standardParticipant(participant: unknown): JsonObject {
  if (!isObject(participant)) throw notExportable('A participant is invalid. Download a full backup instead.')
  const { calendarAddress, ...members } = participant
  if (!calendarAddress) return members
  return { ...members, sendTo: withAddress(members.sendTo, calendarAddress, 'participant addresses') }
}

/**
 * Files an address under its method: "mailto:" in any case becomes `imip`, everything else
 * `other`. Addresses of other methods are kept, and a different one under the same method is
 * refused.
 */
function withAddress(existing: unknown, address: unknown, kind: string): JsonObject {
  const addresses = objectOf(existing)
  const method = /^mailto:/i.test(String(address)) ? 'imip' : 'other'
  if (addresses[method] !== undefined && addresses[method] !== address)
    throw notExportable(`This event has conflicting ${kind}. Download a full backup instead.`)
  return { ...addresses, [method]: address }
}
