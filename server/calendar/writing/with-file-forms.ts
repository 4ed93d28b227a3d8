import {
  isChangedDate,
  mergeOverride,
  overrideAt,
  overridesOf,
  withOverrides,
} from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { isNoReminder } from '../entries/calendar-alerts.ts'
import { isDone } from '../entries/calendar-records.ts'
import {
  convertedPath,
  convertedProperties,
  fileFormOf,
  hasLostTimes,
  isProperty,
  keptProperties,
  LOST_TIMES,
  tzidOf,
} from '../entries/file-form.ts'
import { withMainLocation } from '../entries/main-location.ts'
import { withOwnReplies } from '../entries/series-guests.ts'
import { utcNow } from '../local-time.ts'
import { withDayKeys } from '../reading/changed-days.ts'
import { differences, isAllDayEvent } from '../reading/event-changes.ts'
import { repeatedDates } from '../recurrence/listed-dates.ts'
import { completeException } from '../recurrence/series-exceptions.ts'
import { isComplete, occurrenceAt } from '../recurrence/series-occurrences.ts'
import { rangePatch, withKeptRanges } from '../recurrence/this-and-future.ts'
import { hasDeclinedGuests, notifyingDeclined } from './declined-guests.ts'
import {
  excludesAddedDate,
  exdateProperties,
  hasChangedDates,
  rdateProperties,
  withSingleTzids,
  withTimedRecurrenceIds,
  withWritableDates,
} from './occurrences-in-file.ts'
import {
  ALL_DAY_END,
  adjustedTimes,
  hasSameZone,
  keepsOldTimes,
  startProperty,
  timesOf,
  withoutOldTimes,
  withStartInFile,
} from './times-in-file.ts'
import { withTzidOfFile } from './tzid-of-file.ts'

/** The properties to request of an entry for its file form. */
export const FILE_FORM_PROPERTIES = ['alerts', 'recurrenceOverrides', 'iCalendar', 'timeZone']

/** Properties of a file that have no equivalent in JSCalendar. */
interface PropertyChanges {
  /** The names of those to remove. */
  outdated: string[]
  added: unknown[]
}

/**
 * Returns a change together with what keeps the file of the entry correct for other programs. Stalwart writes the whole
 * file again after each change, and makes mistakes, which each function here corrects. `entry` is the entry before the
 * change, and `readStored` reads it with its file form.
 */
export async function withFileForms(
  entry: JsonObject | undefined,
  change: JsonObject,
  notifiesGuests: boolean,
  readStored: () => Promise<JsonObject>,
): Promise<JsonObject> {
  const requested = withMainLocation(change)
  if (!entry) return mergeOverride(keepPlaceNames(await readStored()), withStartInFile(requested))
  const corrected = withCorrectMembers(entry, requested)
  const after = { ...entry, ...corrected }
  const properties = propertyChanges(entry, corrected)
  const skipsDeclined = notifiesGuests && entry.isOrigin === true && hasDeclinedGuests(after)
  // Most changes don't need the file form, which takes another request.
  if (!skipsDeclined && !needsForm(entry, corrected, properties))
    return withWritableDates(after, withTimedRecurrenceIds(entry, corrected))

  const stored = await readStored()
  const notified = skipsDeclined ? notifyingDeclined(entry, corrected, stored) : corrected
  const complete = withExceptionForms(entry, notified, stored)
  return mergeOverride(formPatch(entry, after, stored, properties), withWritableDates(after, complete))
}

/** Corrects the members that Stalwart would misunderstand or lose. */
function withCorrectMembers(entry: JsonObject, requested: JsonObject): JsonObject {
  const withActions = withAlertActions(requested)
  const change = entry.isOrigin === false ? withActions : withoutPlainTextType(withActions, entry)
  const withTimes = { ...(hasLostTimes(entry) && timesOf(entry)), ...change, ...adjustedTimes(entry, change) }
  // Last, because it copies members of the series into its exceptions.
  return withCompleteReplies(entry, withTimes)
}

function propertyChanges(entry: JsonObject, change: JsonObject): PropertyChanges {
  const after = { ...entry, ...change }
  const isDoneChanged = isDone(entry) !== isDone(after)
  return {
    outdated: [
      ...(isDoneChanged ? ['completed'] : []),
      ...(keepsOldTimes(entry, change) ? LOST_TIMES : []),
      ...(repeatedDates(entry).length > 0 ? ['exdate'] : []),
      ...copiesOfChanged(entry, change),
    ],
    added: [
      ...estimateProperties(after),
      ...startProperty(after),
      ...rdateProperties(after),
      ...exdateProperties(after),
      ...(isDoneChanged && isDone(after) ? [completedProperty()] : []),
    ],
  }
}

function needsForm(entry: JsonObject, change: JsonObject, { outdated, added }: PropertyChanges): boolean {
  return (
    outdated.length + added.length > 0 ||
    !hasSameZone(entry, { ...entry, ...change }) ||
    tzidOf(entry) !== undefined ||
    hasChangedDates(entry) ||
    Object.values(overridesOf(change)).some(isDone) ||
    excludesAddedDate(entry) ||
    hasCoordinates(entry)
  )
}

/** Returns the change to the file form of an entry itself. */
function formPatch(
  entry: JsonObject,
  after: JsonObject,
  stored: JsonObject,
  { outdated, added }: PropertyChanges,
): JsonObject {
  return {
    ...keepPlaceNames(stored),
    ...rangePatch(stored),
    ...withSingleTzids(stored),
    ...(!hasSameZone(entry, after) && withoutOldTimes(stored, after)),
    ...patchKeptProperties('', stored, { without: outdated, added, name: componentName(after) }),
    ...(estimateProperties(after).length > 0 && { estimatedDuration: null }),
  }
}

/** Gives the exceptions that a change writes the file forms that they need. */
function withExceptionForms(entry: JsonObject, change: JsonObject, stored: JsonObject): JsonObject {
  const withEnds = entry.isOrigin === false ? withStoredEnds(change, stored) : change
  const withForms = withRanges(entry, withCompletedDates(withEnds, stored), stored)
  // After `withRanges`: it also writes the range of each exception.
  const withIds = withTimedRecurrenceIds(entry, withForms)
  // Last, because it gives the TZID of the file to all times that were written above.
  return tzidOf(entry) === undefined ? withIds : withTzidOfFile(entry, withIds, stored)
}

/**
 * Writes the exceptions of a meeting with an end if they had one. Otherwise, Stalwart would write their duration, and
 * reject the reply of a guest because of that change. The end is in the same time zone as the start.
 */
function withStoredEnds(change: JsonObject, stored: JsonObject): JsonObject {
  return withOverrides(change, (exception, recurrenceId) => {
    const { name } = objectOf(convertedProperties(overrideAt(stored, recurrenceId)).duration)
    if (!name || !exception.duration) return exception
    const properties = { duration: { name }, ...convertedProperties(exception) }
    return { ...exception, iCalendar: { name: 'vevent', ...fileFormOf(exception), convertedProperties: properties } }
  })
}

/** Properties of other programs that repeat a member. The program that wrote them prefers them to the standard one. */
const COPIES: Record<string, string> = {
  locations: 'x-apple-structured-location',
  description: 'x-alt-desc',
  freeBusyStatus: 'x-microsoft-cdo-busystatus',
  showWithoutTime: 'x-microsoft-cdo-alldayevent',
}

function copiesOfChanged(entry: JsonObject, change: JsonObject): string[] {
  const repeated = Object.entries(change).filter(([name]) => Object.hasOwn(COPIES, name))
  return Object.keys(differences(entry, Object.fromEntries(repeated), true)).map((name) => COPIES[name]!)
}

/**
 * The time at which a task was completed. Some programs recognize completed tasks only by this property. Stalwart
 * doesn't update it.
 */
export const completedProperty = () => ['completed', {}, 'unknown', utcNow().replace(/[-:]/g, '')]

function withCompletedDates(change: JsonObject, stored: JsonObject): JsonObject {
  return withOverrides(change, (exception, recurrenceId) => {
    if (!isDone(exception)) return exception
    const existing = keptProperties(overrideAt(stored, recurrenceId)).find((row) => isProperty(row, 'completed'))
    return { ...exception, iCalendar: { name: 'vtodo', properties: [existing ?? completedProperty()] } }
  })
}

/**
 * Adds the action to reminders that only play a sound. Stalwart returns and writes them without one, and GNOME ignores
 * such reminders.
 */
function withAlertActions(change: JsonObject): JsonObject {
  const alerts = Object.entries(objectOf(change.alerts)).map(([id, alert]) => {
    if (!isObject(alert) || alert.action !== undefined || alert.iCalendar !== undefined) return [id, alert]
    const properties = [['action', {}, 'unknown', isNoReminder(alert) ? 'NONE' : 'AUDIO']]
    return [id, { ...alert, iCalendar: { name: 'valarm', properties } }]
  })
  return {
    ...withOverrides(change, withAlertActions),
    ...(alerts.length > 0 && { alerts: Object.fromEntries(alerts) }),
  }
}

/** Keeps the ranges of exceptions for this and all future occurrences, if a change writes exceptions. */
function withRanges(entry: JsonObject, change: JsonObject, stored: JsonObject): JsonObject {
  const { recurrenceOverrides } = change
  const before = withDayKeys({ ...entry, recurrenceOverrides: stored.recurrenceOverrides })
  // `withTimedRecurrenceIds` writes all-day exceptions even if they don't change.
  const isImplied = recurrenceOverrides === undefined && isAllDayEvent({ ...entry, ...change })
  const written = isImplied ? entry.recurrenceOverrides : recurrenceOverrides
  return isObject(written) ? { ...change, recurrenceOverrides: withKeptRanges(written, before) } : change
}

/**
 * Returns an entry, or a change to the entry `before`, without the content type of its description if that is plain
 * text, the default. If it is given, Stalwart writes the description into a property that phones and guests' programs
 * don't read, and notifies nobody of a change.
 */
export function withoutPlainTextType(entry: JsonObject, before: JsonObject = {}): JsonObject {
  const { descriptionContentType: type } = { ...before, ...entry }
  if (type && type !== 'text/plain') return entry
  const { descriptionContentType: _, ...change } = withOverrides(entry, (exception) => withoutPlainTextType(exception))
  return { ...change, ...(before.descriptionContentType !== undefined && { descriptionContentType: null }) }
}

/**
 * Completes exceptions in which guests have replied for a single occurrence. Stalwart stores such an exception without
 * its start and title. Thunderbird doesn't show such an occurrence, and that also affects the calendars of the guests.
 */
function withCompleteReplies(entry: JsonObject, change: JsonObject): JsonObject {
  const after = { ...entry, ...change }
  const isBare = (exception: JsonObject) => isChangedDate(exception) && !(exception.start && isComplete(exception))
  const hasBareReply = Object.values(overridesOf(after)).some((each) => isBare(each) && each.participants)
  if (entry.isOrigin !== true || !hasBareReply) return change
  const { recurrenceOverrides } = withOverrides(after, (exception, recurrenceId) => {
    if (!isBare(exception)) return exception
    const complete = completeException(after, occurrenceAt(after, recurrenceId, exception, true))
    return { ...complete, participants: withOwnReplies(complete, exception) }
  })
  return { ...change, recurrenceOverrides }
}

/** A patch that removes the uids which phones give to reminders. */
export function withoutReminderUids(entry: JsonObject): JsonObject {
  const reminders = entryAndExceptions(entry).flatMap(([path, { alerts }]) =>
    Object.entries(objectOf(alerts)).map(([id, alert]) => [`${path}alerts/${escapePointer(id)}`, alert] as const),
  )
  const patches = reminders.map(([path, alert]) => patchKeptProperties(`${path}/`, alert, { without: ['uid'] }))
  return Object.assign({}, ...patches)
}

/** Returns a new event or task with the file form that it needs. */
export function withInitialForm(entry: JsonObject): JsonObject {
  const form = fileFormOf(entry)
  if (isAllDayEvent(entry) && entry.duration) {
    return { ...entry, iCalendar: { name: 'vevent', ...form, convertedProperties: { duration: ALL_DAY_END } } }
  }
  const estimate = estimateProperties(entry)
  if (estimate.length === 0) return withStartInFile(entry)
  const { estimatedDuration: _, ...task } = entry
  return { ...task, iCalendar: { name: 'vtodo', ...form, properties: [...keptProperties(entry), ...estimate] } }
}

/**
 * The estimated duration of an all-day task as a property of its file. If it were a member with hours, Stalwart would
 * turn the days of the task into midnights.
 */
function estimateProperties({ showWithoutTime, estimatedDuration }: JsonObject): unknown[] {
  const hasHours = showWithoutTime === true && String(estimatedDuration ?? '').includes('T')
  return hasHours ? [['estimated-duration', {}, 'unknown', estimatedDuration]] : []
}

/** Returns a patch that changes the kept properties of an entry, or of the exception or reminder at `path`. */
function patchKeptProperties(
  path: string,
  part: unknown,
  { without = [] as string[], added = [] as unknown[], name = 'vtodo' },
): JsonObject {
  const before = keptProperties(part)
  const kept = before.filter((row) => !without.some((each) => isProperty(row, each)))
  if (kept.length === before.length && added.length === 0) return {}
  const properties = [...kept, ...added]
  // A path into a file form that doesn't exist would be rejected.
  const hasForm = isObject(part) && isObject(part.iCalendar)
  return hasForm ? { [`${path}iCalendar/properties`]: properties } : { iCalendar: { name, properties } }
}

/** Removes the file form of coordinates, with which Stalwart would lose the names of their places. */
function keepPlaceNames(entry: JsonObject): JsonObject {
  const patches = entryAndExceptions(entry).flatMap(([path, part]) => {
    const members = Object.keys(convertedProperties(part)).filter((name) => /^locations\/.*\/coordinates$/.test(name))
    return members.map((member) => [path + convertedPath(member), null])
  })
  return Object.fromEntries(patches)
}

function hasCoordinates(entry: JsonObject): boolean {
  const places = entryAndExceptions(entry).flatMap(([, { locations }]) =>
    isObject(locations) ? Object.values(locations) : [],
  )
  return places.some((place) => isObject(place) && place.coordinates !== undefined)
}

/** The entry and its exceptions, each with the path to its members. */
function entryAndExceptions(entry: JsonObject): [path: string, part: JsonObject][] {
  const exceptions = Object.entries(overridesOf(entry)).map(([recurrenceId, patch]): [string, JsonObject] => [
    `recurrenceOverrides/${escapePointer(recurrenceId)}/`,
    patch,
  ])
  return [['', entry], ...exceptions]
}

const componentName = (entry: JsonObject) => (entry['@type'] === 'Task' ? 'vtodo' : 'vevent')
