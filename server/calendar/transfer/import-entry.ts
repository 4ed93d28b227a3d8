import { rootOf } from '../../../shared/calendar/calendar-overrides.ts'
import { asObject, isNonEmptyLine, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalJson, isSameJson } from '../../lib/revision.ts'
import { CALENDAR_EXPORT_LIMIT } from '../conversion/calendar-file.ts'
import { checkTree, hasTooManyExceptions, tooNested, withoutInvalidAddresses } from '../conversion/check-tree.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import { checkRecurrenceRules } from '../conversion/recurrence-check.ts'
import { isDisplayAlert } from '../entries/calendar-alerts.ts'
import { isLocalTime, isZone } from '../local-time.ts'
import { ruleForStalwart } from '../recurrence/rule-for-stalwart.ts'
import { completeException } from '../recurrence/series-exceptions.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { isTooFrequent, TOO_FREQUENT } from '../recurrence/too-frequent.ts'
import { TAKES_NO_TIME } from '../tasks/task-fields.ts'
import { holdsBlob } from './embedded-files.ts'

const LONGEST_ID = 2048
/** What an entry never brings along: the calendar says it, or the message that it came in. */
export const LEFT_OUT = [
  'id',
  'baseEventId',
  'calendarIds',
  'isOrigin',
  'method',
  'utcStart',
  'utcEnd',
  'iCalComponent',
]
/** What a date of a series cannot have for itself. */
const IDENTITY = [
  'uid',
  '@type',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
]

export interface ImportOptions {
  /** Keeps reminders that are shown. Others would send mail. */
  reminders?: boolean
  /** The mail server keeps each exception as an event of its own. */
  isStalwart?: boolean
}

export const invalidImport = (message: string) => new Failure(422, 'CALENDAR_IMPORT_FILE', message)

/** A whole event or task from outside, checked, as the mail server keeps it. */
export function calendarImportEntry(given: unknown, options: ImportOptions = {}): JsonObject & { uid: string } {
  checkTree(given)
  const input = withoutInvalidAddresses(given)
  checkTree(input, { strict: true })
  if (!isObject(input) || !isWhole(input))
    throw invalidImport(
      'Import a whole event or task. Replies, cancellations and detached occurrences must be reviewed through their existing calendar entry.',
    )
  checkBlobs(input)
  if (hasTooManyExceptions(input)) throw tooNested()
  const { recurrenceOverrides, ...series } = input
  const entry = stored(series, options)
  if (recurrenceOverrides) {
    if (!isObject(recurrenceOverrides)) throw invalidImport('The repeat exceptions are invalid.')
    const dates = Object.entries(recurrenceOverrides).map(([date, patch]) => {
      if (!isLocalTime(date)) throw invalidImport('A repeat exception has an invalid date.')
      if (!isObject(patch)) throw invalidImport('A repeat exception is invalid.')
      return [date, exception({ series, entry, date, patch }, options)]
    })
    entry.recurrenceOverrides = Object.fromEntries(dates)
  }
  if (isTooFrequent(entry)) throw invalidImport(TOO_FREQUENT)
  if (Buffer.byteLength(JSON.stringify(entry)) > CALENDAR_EXPORT_LIMIT)
    throw invalidImport('This entry exceeds the 16 MiB file limit.')
  return { ...entry, uid: input.uid }
}

function isWhole(entry: JsonObject): entry is JsonObject & { uid: string } {
  const { '@type': type, uid, recurrenceId, method } = entry
  const isNew = !method || ['publish', 'request'].includes(String(method).toLowerCase())
  return (type === 'Event' || type === 'Task') && isNonEmptyLine(uid, LONGEST_ID) && !recurrenceId && isNew
}

function checkBlobs(entry: JsonObject): void {
  if (holdsBlob(entry))
    throw invalidImport(
      'This file contains server-specific attachment references. Export a portable file with embedded attachments first.',
    )
}

/** An entry in the names of the mail server, without its exceptions. */
function stored(source: JsonObject, { reminders, isStalwart }: ImportOptions): JsonObject {
  const { recurrenceRules, replyTo, useDefaultAlerts: _, ...given } = source
  const members = Object.entries(given).filter(([name]) => !LEFT_OUT.includes(name))
  const entry: JsonObject = {
    ...asNewEntry(Object.fromEntries(members)),
    ...(recurrenceRules ? { recurrenceRule: onlyRule(given.recurrenceRule, recurrenceRules) } : {}),
    ...(replyTo ? { organizerCalendarAddress: onlyAddress(given.organizerCalendarAddress, replyTo, ORGANIZER) } : {}),
    ...(given.participants ? { participants: participantsFrom(given.participants) } : {}),
    isDraft: given.isDraft ?? false,
    showWithoutTime: given.showWithoutTime ?? false,
    ...(given['@type'] === 'Task' && TAKES_NO_TIME),
    alerts: reminders ? shownAlerts(given.alerts) : null,
    ...(!isStalwart && { useDefaultAlerts: false }),
  }
  checkRules(entry)
  checkTimes(entry)
  return isStalwart && entry.recurrenceRule ? { ...entry, recurrenceRule: ruleForStalwart(entry) } : entry
}

const ORGANIZER = 'The organizer addresses cannot be represented unambiguously.'

function onlyRule(rule: unknown, rules: unknown): unknown {
  const isOne = Array.isArray(rules) && rules.length <= 1
  if (!isOne || (rule && canonicalJson(rule) !== canonicalJson(rules[0])))
    throw invalidImport('This server cannot represent multiple or conflicting recurrence rules.')
  return rules[0] ?? null
}

function onlyAddress(known: unknown, methods: unknown, complaint: string): unknown {
  const [address, ...others] = new Set(isObject(methods) ? Object.values(methods) : [])
  if (!address || others.length > 0 || (known && known !== address)) throw invalidImport(complaint)
  return address
}

function participantsFrom(participants: unknown): JsonObject {
  const places = Object.entries(asObject(participants)).map(([id, place]) => {
    if (!isObject(place)) throw invalidImport('A participant is invalid.')
    const { sendTo, ...kept } = place
    if (!sendTo) return [id, kept]
    const address = onlyAddress(kept.calendarAddress, sendTo, 'A participant has conflicting addresses.')
    return [id, { ...kept, calendarAddress: address }]
  })
  return Object.fromEntries(places)
}

function shownAlerts(alerts: unknown): JsonObject | null {
  const shown = Object.entries(asObject(alerts)).filter(([, alert]) => isObject(alert) && isDisplayAlert(alert))
  return shown.length > 0 ? Object.fromEntries(shown) : null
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
  const isTime = (time: unknown) => isLocalTime(time) && time >= '0001' && time < '9999'
  const times = [start, due].filter((time) => time !== undefined && time !== null)
  const isPlaced = times.every(isTime) && (type === 'Task' || Boolean(start)) && (!timeZone || isZone(timeZone))
  if (!isPlaced || !isLength(duration ?? 'PT0S'))
    throw invalidImport('An entry has an unreadable date, time zone or duration.')
}

function isLength(duration: unknown): boolean {
  try {
    return Temporal.Duration.from(String(duration)).sign >= 0
  } catch {
    return false
  }
}

/** One exception: the patch may be written in the names of RFC 8984, so it is applied before these are changed. */
function exception(
  { series, entry, date, patch }: { series: JsonObject; entry: JsonObject; date: string; patch: JsonObject },
  options: ImportOptions,
): JsonObject {
  if (Object.keys(patch).some((pointer) => [...LEFT_OUT, ...IDENTITY].includes(rootOf(pointer))))
    throw invalidImport('A repeat exception cannot change the entry identity or calendar membership.')
  if (patch.excluded === true) return { excluded: true }
  const { start, ...changed } = occurrenceAt(series, date, patch, false)
  // A task that is only due has no start on any date.
  const own = series.start || patch.start ? { ...changed, start } : changed
  checkTree(own, { strict: true })
  checkBlobs(own)
  const after = stored(own, options)
  const before: JsonObject = { ...entry, ...(series.start ? { start: date } : {}) }
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])].filter(
    (name) => !isSameJson(before[name], after[name]),
  )
  if (names.length > 0 && options.isStalwart) return completeException(entry, after)
  return Object.fromEntries(names.map((name) => [name, after[name] ?? null]))
}
