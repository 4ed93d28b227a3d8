import {
  mergeOverride,
  type OverridePatch,
  overrideAt,
  overridesOf,
  rootOf,
} from '../../../shared/calendar/calendar-overrides.ts'
import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isSameJson } from '../../lib/revision.ts'
import { differences } from '../reading/event-changes.ts'
import { completeException, settingOf } from '../recurrence/series-exceptions.ts'
import { isSeriesMember, occurrenceAt } from '../recurrence/series-occurrences.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { calendarImportEntry } from '../transfer/import-entry.ts'
import { withFileDates } from '../transfer/whole-dates.ts'
import { exceptionIdsOf, withoutMembers } from '../writing/stored-copies.ts'

/** What the organizer decides for each date. */
const OF_DATES = [
  'title',
  'description',
  'descriptionContentType',
  'start',
  'duration',
  'timeZone',
  'showWithoutTime',
  'locations',
  'virtualLocations',
  'links',
  'status',
  'participants',
  'locale',
  'priority',
  'relatedTo',
]
const OF_ORGANIZER = [...OF_DATES, 'recurrenceRule', 'recurrenceOverrides', 'excludedRecurrenceRules', 'iCalendar']
/** What everybody decides for themselves. */
const PERSONAL = [
  'calendarIds',
  'alerts',
  'useDefaultAlerts',
  'privacy',
  'freeBusyStatus',
  'color',
  'keywords',
  'isDraft',
]
const METADATA = [
  'id',
  'uid',
  '@type',
  'created',
  'updated',
  'baseEventId',
  'isOrigin',
  'utcStart',
  'utcEnd',
  'method',
  'iCalComponent',
]
const OF_SERVER = ['@type', 'iCalendar', 'created', 'updated']

/** What an update makes of a stored meeting. */
export interface MeetingChange {
  patch: JsonObject
  /** The whole series with the patch in place. */
  desired: JsonObject
  /** The series, or the one date that the update is about. */
  before: JsonObject
  after: JsonObject
}

export function sequenceOf({ sequence }: JsonObject): number {
  if (sequence === undefined || sequence === null) return 0
  if (!isWholeNumber(sequence))
    throw new Failure(422, 'MEETING_UPDATE_VERSION', 'This meeting has an unreadable revision number.')
  return sequence
}

/** An update of all dates: the organizer's details as they are now, and the user's own as they were. */
export function seriesUpdate(incoming: JsonObject, series: JsonObject, isStalwart: boolean): MeetingChange {
  const patch = meetingUpdateFields(incoming, series, isStalwart)
  const desired = { ...series, ...patch }
  return { patch, desired, before: series, after: desired }
}

function meetingUpdateFields(incoming: JsonObject, series: JsonObject, isStalwart: boolean): JsonObject {
  const { recurrenceOverrides, ...mapped } = calendarImportEntry(isStalwart ? withFileDates(incoming) : incoming, {
    isStalwart,
  })
  const given = Object.entries(mapped).filter(([name]) => !PERSONAL.includes(name) && !METADATA.includes(name))
  const exceptions = exceptionsFrom(overridesOf({ recurrenceOverrides }), series, isStalwart)
  return {
    ...clearedMembers(OF_ORGANIZER, series, mapped),
    ...Object.fromEntries(given),
    sequence: sequenceOf(incoming),
    organizerCalendarAddress: series.organizerCalendarAddress || organizerOf(series),
    ...(!isStalwart && !Number.isNaN(instantOf(incoming)) && { updated: incoming.updated }),
    ...(Boolean(recurrenceOverrides || series.recurrenceOverrides) && {
      recurrenceOverrides: Object.keys(exceptions).length > 0 ? exceptions : null,
    }),
  }
}

export function instantOf({ updated }: JsonObject): number {
  return typeof updated === 'string' ? Date.parse(updated) : Number.NaN
}

/** When the message was written that one date of a series comes from; not a number where that is not kept. */
export function writtenAt(exception: OverridePatch | undefined): number {
  return typeof exception?.created === 'string' ? Date.parse(exception.created) : Number.NaN
}

export function withoutTimeOfMessage(patch: JsonObject, recurrenceId: string): JsonObject {
  const { created: _, ...exception } = overrideAt(patch, recurrenceId) ?? {}
  return { ...patch, recurrenceOverrides: { ...overridesOf(patch), [recurrenceId]: exception } }
}

/** What the organizer has taken away. */
function clearedMembers(names: string[], stored: JsonObject, given: JsonObject): JsonObject {
  const gone = names.filter((name) => !Object.hasOwn(given, name) && (stored[name] ?? null) !== null)
  const cleared = (value: unknown) => (typeof value === 'boolean' ? false : typeof value === 'number' ? 0 : null)
  return Object.fromEntries(gone.map((name) => [name, cleared(stored[name])]))
}

/** The organizer's exceptions, each with what the user has set for its date. */
function exceptionsFrom(given: Record<string, OverridePatch>, series: JsonObject, isStalwart: boolean): JsonObject {
  for (const [date, patch] of Object.entries(overridesOf(series))) {
    const isLost = !given[date] || given[date].excluded === true
    // A date is never added only to keep an old reminder.
    if (isLost && personalNames(patch, series, isStalwart).length > 0)
      throw new Failure(
        422,
        'MEETING_UPDATE_LOCAL_EXCEPTION',
        'This update changes dates with personal occurrence settings. Review those exceptions in Calendar before replacing the series.',
      )
  }
  const dates = Object.entries(given).map(([date, patch]) => {
    if (patch.excluded === true) return [date, patch]
    const shared = Object.entries(patch).filter(([pointer]) => !PERSONAL.includes(rootOf(pointer)))
    return [date, mergeOverride(Object.fromEntries(shared), personalMembers(date, patch, series, isStalwart))]
  })
  return Object.fromEntries(dates)
}

/** What an exception says of the user's own settings. One that stands alone also repeats those of the series. */
function personalNames(patch: OverridePatch, series: JsonObject, isStalwart: boolean): string[] {
  const roots = new Set(Object.keys(patch).map(rootOf))
  return PERSONAL.filter(
    (name) => roots.has(name) && !(isStalwart && isSameJson(settingOf(patch, name), settingOf(series, name))),
  )
}

function personalMembers(date: string, patch: OverridePatch, series: JsonObject, isStalwart: boolean): JsonObject {
  const stored = overrideAt(series, date)
  const settings = occurrenceAt(series, date, stored?.excluded === true ? undefined : stored, isStalwart)
  if (!isStalwart) return pick(settings, personalNames(stored ?? {}, series, false))
  // Nothing comes from the series here: without its reminders the date would have none.
  const isChanged = Object.keys(patch).length > 0
  const names = PERSONAL.filter((name) => !isSeriesMember(name) && (settings[name] ?? null) !== null)
  return isChanged ? pick(settings, names) : {}
}

const pick = (event: JsonObject, names: string[]): JsonObject =>
  Object.fromEntries(names.map((name) => [name, event[name] ?? null]))

/** An update of one date, which leaves all others and the series as they are. */
export function occurrenceUpdate(
  incoming: JsonObject,
  series: JsonObject,
  recurrenceId: string,
  isStalwart: boolean,
): MeetingChange {
  const {
    recurrenceId: _,
    recurrenceIdTimeZone: __,
    recurrenceRule: ___,
    recurrenceRules: ____,
    recurrenceOverrides: _____,
    excludedRecurrenceRules: ______,
    ...single
  } = incoming
  const mapped = calendarImportEntry(single, { isStalwart })
  const exception = overrideAt(series, recurrenceId)
  if (exception?.excluded === true)
    throw occurrenceRefused('This occurrence is excluded from the series. Review it in Calendar before updating.')
  const before = effectiveDate(series, recurrenceId, isStalwart)
  const fields = {
    ...pick(
      mapped,
      OF_DATES.filter((name) => Object.hasOwn(mapped, name)),
    ),
    ...clearedMembers(OF_DATES, before, mapped),
  }
  const changed = isStalwart
    ? // Here a date has the sequence of its series: which message it comes from, it tells by when that was written.
      { ...completeException(series, { ...before, ...fields }), created: incoming.updated }
    : mergeOverride(exception, { ...fields, sequence: sequenceOf(incoming) })
  const recurrenceOverrides = { ...overridesOf(series), [recurrenceId]: changed }
  const desired = { ...series, recurrenceOverrides }
  return { patch: { recurrenceOverrides }, desired, before, after: effectiveDate(desired, recurrenceId, isStalwart) }
}

export const occurrenceRefused = (message: string) => new Failure(422, 'MEETING_UPDATE_OCCURRENCE', message)

/** One date of a series, without its rule: what that means would hang on the time of the date (`ruleForStalwart`). */
function effectiveDate(series: JsonObject, recurrenceId: string, isStalwart: boolean): JsonObject {
  const { recurrenceOverrides: _, recurrenceRule: __, ...single } = series
  return { ...occurrenceAt(single, recurrenceId, overrideAt(series, recurrenceId), isStalwart), recurrenceId }
}

/** The members of an event that are not as an update wants them. */
export function changedMembers(saved: JsonObject, desired: JsonObject, isStalwart: boolean): string[] {
  const cleared = Object.keys(desired).filter((name) => desired[name] === null && !OF_SERVER.includes(name))
  const expected = { ...withoutMembers(desired, OF_SERVER), ...pick({}, cleared), sequence: sequenceOf(desired) }
  const found = { ...withoutMembers(saved, OF_SERVER), sequence: sequenceOf(saved) }
  return Object.keys(differences(found, expected, isStalwart))
}

/** Whether a stored series is as an update of all its dates, or of one, wants it. */
export function isUpdated(
  saved: JsonObject,
  { desired, after }: MeetingChange,
  recurrenceId: string | null,
  isStalwart: boolean,
): boolean {
  if (!isSameJson(exceptionIdsOf(saved), exceptionIdsOf(desired))) return false
  if (!recurrenceId) return changedMembers(saved, desired, isStalwart).length === 0
  const rest = (series: JsonObject) => {
    const { [recurrenceId]: _, ...others } = overridesOf(series)
    return { ...series, recurrenceOverrides: others }
  }
  const isKept = changedMembers(rest(saved), rest(desired), isStalwart).length === 0
  return isKept && changedMembers(effectiveDate(saved, recurrenceId, isStalwart), after, isStalwart).length === 0
}
