import {
  mergeOverride,
  type OverridePatch,
  overrideAt,
  overridesOf,
  rootOf,
} from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { differences } from '../reading/event-changes.ts'
import { completeException, settingOf } from '../recurrence/series-exceptions.ts'
import { isSeriesMember, occurrenceAt } from '../recurrence/series-occurrences.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { calendarImportEntry } from '../transfer/import-entry.ts'
import { withStandardFileExceptions } from '../transfer/standard-exceptions.ts'
import { exceptionIdsOf, withoutMembers } from '../writing/stored-copies.ts'
import { sequenceOf, updateTimeOf, withModificationTime } from './versions.ts'

/** Members that the organizer sets for each occurrence. */
const OCCURRENCE_MEMBERS = [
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
const ORGANIZER_MEMBERS = [
  ...OCCURRENCE_MEMBERS,
  'recurrenceRule',
  'recurrenceOverrides',
  'excludedRecurrenceRules',
  'iCalendar',
]
/** Members that each participant sets for themselves. */
const PERSONAL_MEMBERS = [
  'calendarIds',
  'alerts',
  'useDefaultAlerts',
  'privacy',
  'freeBusyStatus',
  'color',
  'keywords',
  'isDraft',
]
const METADATA_MEMBERS = [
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
const SERVER_MEMBERS = ['@type', 'iCalendar', 'created', 'updated']

/** How an update changes a stored meeting. */
export interface MeetingChange {
  patch: JsonObject
  /** The whole series after the update. */
  desired: JsonObject
  /** The updated occurrence, or the whole series. */
  before: JsonObject
  after: JsonObject
}

/** Updates the whole series with the organizer's data, and keeps the user's own settings. */
export function seriesUpdate(incoming: JsonObject, series: JsonObject, isStalwart: boolean): MeetingChange {
  const patch = meetingUpdateFields(incoming, series, isStalwart)
  const desired = { ...series, ...patch }
  return { patch, desired, before: series, after: desired }
}

function meetingUpdateFields(incoming: JsonObject, series: JsonObject, isStalwart: boolean): JsonObject {
  const { recurrenceOverrides, ...converted } = calendarImportEntry(
    isStalwart ? withStandardFileExceptions(withModificationTime(incoming)) : incoming,
    { isStalwart },
  )
  const incomingMembers = Object.entries(converted).filter(
    ([name]) => !PERSONAL_MEMBERS.includes(name) && !METADATA_MEMBERS.includes(name),
  )
  const exceptions = mergeExceptions(overridesOf({ recurrenceOverrides }), series, isStalwart)
  return {
    ...clearedMembers(ORGANIZER_MEMBERS, series, converted),
    ...Object.fromEntries(incomingMembers),
    sequence: sequenceOf(incoming),
    organizerCalendarAddress: series.organizerCalendarAddress || organizerOf(series),
    ...(!isStalwart && !Number.isNaN(updateTimeOf(incoming)) && { updated: incoming.updated }),
    ...(Boolean(recurrenceOverrides || series.recurrenceOverrides) && {
      recurrenceOverrides: Object.keys(exceptions).length > 0 ? exceptions : null,
    }),
  }
}

export function withoutMessageTime(patch: JsonObject, recurrenceId: string): JsonObject {
  const { created: _, ...exception } = overrideAt(patch, recurrenceId) ?? {}
  return { ...patch, recurrenceOverrides: { ...overridesOf(patch), [recurrenceId]: exception } }
}

/** Returns empty values for members that the organizer has removed. */
function clearedMembers(names: string[], stored: JsonObject, incoming: JsonObject): JsonObject {
  const removed = names.filter((name) => !Object.hasOwn(incoming, name) && (stored[name] ?? null) !== null)
  const emptyValue = (value: unknown) => (typeof value === 'boolean' ? false : typeof value === 'number' ? 0 : null)
  return Object.fromEntries(removed.map((name) => [name, emptyValue(stored[name])]))
}

/** Returns the organizer's exceptions, each with the user's own settings for that occurrence. */
function mergeExceptions(
  incomingExceptions: Record<string, OverridePatch>,
  series: JsonObject,
  isStalwart: boolean,
): JsonObject {
  for (const [date, patch] of Object.entries(overridesOf(series))) {
    const isLost = !incomingExceptions[date] || incomingExceptions[date].excluded === true
    // An occurrence that the organizer has removed is not restored just to keep its reminder.
    if (isLost && changedPersonalMembers(patch, series, isStalwart).length > 0)
      throw new Failure(
        422,
        'MEETING_UPDATE_LOCAL_EXCEPTION',
        'This update changes dates with personal occurrence settings. Review those exceptions in Calendar before replacing the series.',
      )
  }
  const exceptions = Object.entries(incomingExceptions).map(([date, patch]) => {
    if (patch.excluded === true) return [date, patch]
    const organizerMembers = Object.entries(patch).filter(([pointer]) => !PERSONAL_MEMBERS.includes(rootOf(pointer)))
    return [
      date,
      mergeOverride(Object.fromEntries(organizerMembers), personalSettingsOf(date, patch, series, isStalwart)),
    ]
  })
  return Object.fromEntries(exceptions)
}

/** Returns which personal settings an exception changes. On Stalwart, exceptions also repeat those of the series. */
function changedPersonalMembers(patch: OverridePatch, series: JsonObject, isStalwart: boolean): string[] {
  const roots = new Set(Object.keys(patch).map(rootOf))
  return PERSONAL_MEMBERS.filter(
    (name) => roots.has(name) && !(isStalwart && same(settingOf(patch, name), settingOf(series, name))),
  )
}

function personalSettingsOf(date: string, patch: OverridePatch, series: JsonObject, isStalwart: boolean): JsonObject {
  const stored = overrideAt(series, date)
  const settings = occurrenceAt(series, date, stored?.excluded === true ? undefined : stored, isStalwart)
  if (!isStalwart) return pick(settings, changedPersonalMembers(stored ?? {}, series, false))
  // On Stalwart, an exception inherits nothing: without the reminders of the series, it would have none.
  const isChanged = Object.keys(patch).length > 0
  const names = PERSONAL_MEMBERS.filter((name) => !isSeriesMember(name) && (settings[name] ?? null) !== null)
  return isChanged ? pick(settings, names) : {}
}

const pick = (event: JsonObject, names: string[]): JsonObject =>
  Object.fromEntries(names.map((name) => [name, event[name] ?? null]))

/** Updates one occurrence, and leaves the series and all others unchanged. */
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
  const converted = calendarImportEntry(single, { isStalwart })
  const exception = overrideAt(series, recurrenceId)
  if (exception?.excluded === true)
    throw invalidOccurrence('This occurrence is excluded from the series. Review it in Calendar before updating.')
  const before = effectiveOccurrence(series, recurrenceId, isStalwart)
  const members = {
    ...pick(
      converted,
      OCCURRENCE_MEMBERS.filter((name) => Object.hasOwn(converted, name)),
    ),
    ...clearedMembers(OCCURRENCE_MEMBERS, before, converted),
  }
  const changed = isStalwart
    ? // On Stalwart, an occurrence has the sequence of its series. `created` stores the time of the message instead.
      { ...completeException(series, { ...before, ...members }), created: incoming.updated }
    : mergeOverride(exception, { ...members, sequence: sequenceOf(incoming) })
  const recurrenceOverrides = { ...overridesOf(series), [recurrenceId]: changed }
  const desired = { ...series, recurrenceOverrides }
  return {
    patch: { recurrenceOverrides },
    desired,
    before,
    after: effectiveOccurrence(desired, recurrenceId, isStalwart),
  }
}

export const invalidOccurrence = (message: string) => new Failure(422, 'MEETING_UPDATE_OCCURRENCE', message)

/**
 * Returns one occurrence without the rule of its series, which `ruleForStalwart` would adapt to the time of the
 * occurrence.
 */
function effectiveOccurrence(series: JsonObject, recurrenceId: string, isStalwart: boolean): JsonObject {
  const { recurrenceOverrides: _, recurrenceRule: __, ...single } = series
  return { ...occurrenceAt(single, recurrenceId, overrideAt(series, recurrenceId), isStalwart), recurrenceId }
}

/** Returns the names of members that differ from the desired event. */
export function changedMembers(saved: JsonObject, desired: JsonObject, isStalwart: boolean): string[] {
  const clearedNames = Object.keys(desired).filter((name) => desired[name] === null && !SERVER_MEMBERS.includes(name))
  const expected = {
    ...withoutMembers(desired, SERVER_MEMBERS),
    ...pick({}, clearedNames),
    sequence: sequenceOf(desired),
  }
  const actual = { ...withoutMembers(saved, SERVER_MEMBERS), sequence: sequenceOf(saved) }
  return Object.keys(differences(actual, expected, isStalwart))
}

/** Whether a stored series already matches an update of the whole series or of one occurrence. */
export function isUpdated(
  saved: JsonObject,
  { desired, after }: MeetingChange,
  recurrenceId: string | null,
  isStalwart: boolean,
): boolean {
  if (!same(exceptionIdsOf(saved), exceptionIdsOf(desired))) return false
  if (!recurrenceId) return changedMembers(saved, desired, isStalwart).length === 0
  const rest = (series: JsonObject) => {
    const { [recurrenceId]: _, ...others } = overridesOf(series)
    return { ...series, recurrenceOverrides: others }
  }
  const isRestUnchanged = changedMembers(rest(saved), rest(desired), isStalwart).length === 0
  return (
    isRestUnchanged &&
    changedMembers(effectiveOccurrence(saved, recurrenceId, isStalwart), after, isStalwart).length === 0
  )
}
