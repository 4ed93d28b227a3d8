/*
 * Converts an event or task read from a file to the members that the mail server stores, or throws
 * a `Failure` with a message for the user. The whole entry is checked first, then the series is
 * converted without its exceptions. An exception is applied to the series in its source form,
 * converted in the same way, and compared with the converted series to find what it changes. The
 * series therefore has to be converted before its exceptions. Limits on frequency and size are
 * checked last, on the complete result.
 */
import { rootOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyLine, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalJson, same } from '../../lib/revision.ts'
import { CALENDAR_EXPORT_LIMIT } from '../conversion/calendar-file.ts'
import { checkTree, hasTooManyExceptions, tooNested, withoutInvalidAddresses } from '../conversion/check-tree.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import { checkRecurrenceRules } from '../conversion/recurrence-check.ts'
import { isDisplayAlert } from '../entries/calendar-alerts.ts'
import { isLocalTime, isZone } from '../local-time.ts'
import { ruleForStalwart } from '../recurrence/rule-for-stalwart.ts'
import { completeException } from '../recurrence/series-exceptions.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { recurrenceIdInOwnZone } from '../recurrence/single-event.ts'
import { isTooFrequent, TOO_FREQUENT } from '../recurrence/too-frequent.ts'
import { TAKES_NO_TIME } from '../tasks/task-fields.ts'
import { hasBlob } from './embedded-files.ts'

const MAX_UID_LENGTH = 2048
/** Members that are not imported, since they belong to the old calendar or to the message with the file. */
export const EXCLUDED_MEMBERS = [
  'id',
  'baseEventId',
  'calendarIds',
  'isOrigin',
  'method',
  'utcStart',
  'utcEnd',
  'iCalComponent',
]
/** Members that an exception cannot change. */
const SERIES_MEMBERS = [
  'uid',
  '@type',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
]

/**
 * With neither option set, all alerts are dropped and an exception holds just its changes.
 */
export interface ImportOptions {
  /** Imports the reminders that are displayed. Others would send mail. */
  reminders?: boolean
  /** Stalwart stores each exception with all of its members. */
  isStalwart?: boolean
}

export const invalidImport = (message: string) => new Failure(422, 'CALENDAR_IMPORT_FILE', message)
export const notWhole = () =>
  invalidImport(
    'Import a whole event or task. Replies, cancellations and detached occurrences must be reviewed through their existing calendar entry.',
  )

/** Validates an event or task from a file, and converts it to the form in which the mail server stores it. */
export function calendarImportEntry(source: unknown, options: ImportOptions = {}): JsonObject & { uid: string } {
  checkTree(source)
  const input = withoutInvalidAddresses(source)
  checkTree(input, { strict: true })
  if (!isObject(input) || !isImportable(input)) throw notWhole()
  // Looks through the exceptions too, where a pointer such as `links/b/blobId` also counts.
  rejectBlobs(input)
  // Has to come before the conversion, which builds and compares a full occurrence for an
  // exception.
  if (hasTooManyExceptions(input)) throw tooNested()
  const { recurrenceOverrides, ...series } = input
  const entry = toStoredMembers(series, options)
  if (recurrenceOverrides) {
    if (!isObject(recurrenceOverrides)) throw invalidImport('The repeat exceptions are invalid.')
    const dates = Object.entries(recurrenceOverrides).map(([date, patch]) => {
      if (!isLocalTime(date)) throw invalidImport('A repeat exception has an invalid date.')
      if (!isObject(patch)) throw invalidImport('A repeat exception is invalid.')
      return [date, toStoredException({ series, entry, date, patch }, options)]
    })
    // Set after all exceptions are converted: `entry` is what they are compared with, and this
    // member would appear as a difference in it.
    entry.recurrenceOverrides = Object.fromEntries(dates)
  }
  if (isTooFrequent(entry)) throw invalidImport(TOO_FREQUENT)
  // Counts UTF-8 bytes, which can be more than the characters of the string.
  if (Buffer.byteLength(JSON.stringify(entry)) > CALENDAR_EXPORT_LIMIT)
    throw invalidImport('This entry exceeds the 16 MiB file limit.')
  return { ...entry, ...(options.isStalwart && recurrenceIdInOwnZone(entry)), uid: input.uid }
}

function isImportable(entry: JsonObject): entry is JsonObject & { uid: string } {
  const { '@type': type, uid, recurrenceId, method } = entry
  // A file without a method counts as new; `REPLY` or `CANCEL` does not.
  const isNew = !method || ['publish', 'request'].includes(String(method).toLowerCase())
  // An occurrence without its series, to which the user was invited alone.
  const isWhole = !recurrenceId || (type === 'Event' && isLocalTime(recurrenceId))
  return (type === 'Event' || type === 'Task') && isNonEmptyLine(uid, MAX_UID_LENGTH) && isWhole && isNew
}

function rejectBlobs(entry: JsonObject): void {
  if (hasBlob(entry))
    throw invalidImport(
      'This file contains server-specific attachment references. Export a portable file with embedded attachments first.',
    )
}

/** Converts an entry without its exceptions. */
function toStoredMembers(source: JsonObject, { reminders, isStalwart }: ImportOptions): JsonObject {
  const { recurrenceRules, replyTo, useDefaultAlerts: _, ...members } = source
  const imported = Object.entries(members).filter(([name]) => !EXCLUDED_MEMBERS.includes(name))
  // Later members win, so the values computed here replace those from `asNewEntry`.
  // `recurrenceRules` and `replyTo` were taken out above and return under the singular names of
  // the server.
  const entry: JsonObject = {
    ...asNewEntry(Object.fromEntries(imported)),
    ...(recurrenceRules ? { recurrenceRule: singleRule(members.recurrenceRule, recurrenceRules) } : {}),
    ...(replyTo
      ? { organizerCalendarAddress: singleAddress(members.organizerCalendarAddress, replyTo, ORGANIZER) }
      : {}),
    ...(members.participants ? { participants: toParticipants(members.participants) } : {}),
    isDraft: members.isDraft ?? false,
    showWithoutTime: members.showWithoutTime ?? false,
    ...(members['@type'] === 'Task' && TAKES_NO_TIME),
    alerts: reminders ? displayAlerts(members.alerts) : null,
    ...(!isStalwart && { useDefaultAlerts: false }),
  }
  // The rule is checked in its standard form, before `ruleForStalwart` rewrites it.
  checkRules(entry)
  checkTimes(entry)
  return isStalwart && entry.recurrenceRule ? { ...entry, recurrenceRule: ruleForStalwart(entry) } : entry
}

const ORGANIZER = 'The organizer addresses cannot be represented unambiguously.'

function singleRule(rule: unknown, rules: unknown): unknown {
  // An empty list passes as no rule and gives null. If the entry also has a single rule, it has to
  // equal the one in the list.
  const isOne = Array.isArray(rules) && rules.length <= 1
  if (!isOne || (rule && canonicalJson(rule) !== canonicalJson(rules[0])))
    throw invalidImport('This server cannot represent multiple or conflicting recurrence rules.')
  return rules[0] ?? null
}

function singleAddress(current: unknown, methods: unknown, message: string): unknown {
  // The set merges equal addresses, so `imip` and `web` with the same value pass, while two
  // different ones are ambiguous. An empty or malformed `methods` leaves no address and is
  // rejected as well.
  const [address, ...others] = new Set(isObject(methods) ? Object.values(methods) : [])
  if (!address || others.length > 0 || (current && current !== address)) throw invalidImport(message)
  return address
}

function toParticipants(participants: unknown): JsonObject {
  const converted = Object.entries(objectOf(participants)).map(([id, participant]) => {
    if (!isObject(participant)) throw invalidImport('A participant is invalid.')
    const { sendTo, ...members } = participant
    if (!sendTo) return [id, members]
    const address = singleAddress(members.calendarAddress, sendTo, 'A participant has conflicting addresses.')
    return [id, { ...members, calendarAddress: address }]
  })
  return Object.fromEntries(converted)
}

function displayAlerts(alerts: unknown): JsonObject | null {
  const displayed = Object.entries(objectOf(alerts)).filter(([, alert]) => isObject(alert) && isDisplayAlert(alert))
  // Null rather than an empty object, the same value as without reminders.
  return displayed.length > 0 ? Object.fromEntries(displayed) : null
}

function checkRules({ recurrenceRule, excludedRecurrenceRules }: JsonObject): void {
  try {
    if (recurrenceRule) checkRecurrenceRules([recurrenceRule])
    if (excludedRecurrenceRules) checkRecurrenceRules(excludedRecurrenceRules)
  } catch {
    throw invalidImport('An entry contains an invalid repeat rule.')
  }
}

function checkTimes({ '@type': type, start, due, timeZone, duration }: JsonObject): void {
  // Local times start with a four-digit year, so comparing text compares years:
  // `9999-01-01T00:00:00` is longer than `9999` and thus not below it, and the year 0000 sorts
  // before `0001`.
  const isTime = (time: unknown) => isLocalTime(time) && time >= '0001' && time < '9999'
  const times = [start, due].filter((time) => time !== undefined && time !== null)
  // A task may have neither start nor due date, an event needs a start.
  const hasValidTimes = times.every(isTime) && (type === 'Task' || Boolean(start)) && (!timeZone || isZone(timeZone))
  if (!hasValidTimes || !isDuration(duration ?? 'PT0S'))
    throw invalidImport('An entry has an unreadable date, time zone or duration.')
}

function isDuration(duration: unknown): boolean {
  try {
    // Zero passes, and `-PT1H` has the sign -1 and is refused; unreadable text throws and ends in
    // the `catch`.
    return Temporal.Duration.from(String(duration)).sign >= 0
  } catch {
    return false
  }
}

/**
 * Converts an exception. It may use the members of RFC 8984, so it is applied to the series before these are converted.
 */
function toStoredException(
  { series, entry, date, patch }: { series: JsonObject; entry: JsonObject; date: string; patch: JsonObject },
  options: ImportOptions,
): JsonObject {
  // A pointer is judged by its first member, so `recurrenceRules/0/count` is refused like
  // `recurrenceRules`.
  if (Object.keys(patch).some((pointer) => [...EXCLUDED_MEMBERS, ...SERIES_MEMBERS].includes(rootOf(pointer))))
    throw invalidImport('A repeat exception cannot change the entry identity or calendar membership.')
  if (patch.excluded === true) return { excluded: true }
  const { start, ...changed } = occurrenceAt(series, date, patch, false)
  // The occurrences of a task without a start have none either.
  const occurrence = series.start || patch.start ? { ...changed, start } : changed
  checkTree(occurrence, { strict: true })
  rejectBlobs(occurrence)
  const after = toStoredMembers(occurrence, options)
  // This is the occurrence without the exception. With `start` set to its date, an exception at 10
  // May that changes the title gives `{ title }`, and `start` is added if it moves from 10:00 to
  // 12:00.
  const before: JsonObject = { ...entry, ...(series.start ? { start: date } : {}) }
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])].filter(
    (name) => !same(before[name], after[name]),
  )
  // Without a difference, the result is an empty object on Stalwart as well.
  if (names.length > 0 && options.isStalwart) return completeException(entry, after)
  // Null marks a member of the series that the occurrence no longer has.
  return Object.fromEntries(names.map((name) => [name, after[name] ?? null]))
}
