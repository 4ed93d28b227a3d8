import { isChangedDate, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { convertedProperties, isProperty, keptProperties, parametersOf } from '../entries/file-form.ts'
import { changeZone, formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { asSeparateEntry } from '../transfer/separate-changed-days.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'

export const cancellationChanged = () =>
  new Failure(
    409,
    'CANCELLATION_CHANGED',
    'The message or calendar changed. Reload the cancellation before removing anything.',
  )
const tooManyOccurrences = () =>
  new Failure(
    422,
    'CANCELLATION_RANGE_LIMIT',
    'There are too many occurrences in this range to verify this cancellation.',
  )

/** Returns the RANGE parameter of a mailed recurrence id. For THISANDFUTURE, Stalwart returns "TRUE". */
export function rangeOf(entry: JsonObject): unknown {
  return parametersOf(entry, 'recurrenceId').range
}

/** Whether an entry is one occurrence of a series whose recurrence id the mail server has not converted. */
export function hasUnreadRecurrenceId(entry: JsonObject): boolean {
  return keptProperties(entry).some((row) => isProperty(row, 'recurrence-id'))
}

/**
 * Whether an entry was one occurrence of a series in its file, but has lost its recurrence id, and looks like the
 * series.
 */
export function hasLostRecurrenceId(entry: JsonObject): boolean {
  return !entry.recurrenceId && Boolean(convertedProperties(entry).recurrenceId)
}

/**
 * The time zone of the recurrence id of a mailed occurrence. Stalwart returns it in the time zone of the entry, whatever
 * `recurrenceIdTimeZone` says. Trying both could match the wrong occurrence.
 */
export const recurrenceIdZoneOf = ({ recurrenceIdTimeZone, timeZone }: JsonObject, isStalwart: boolean): unknown =>
  isStalwart ? timeZone || recurrenceIdTimeZone : recurrenceIdTimeZone

/**
 * Converts the recurrence id of a mailed occurrence to the time zone of the stored series; null if the entry is not a
 * single occurrence.
 */
export function cancellationRecurrenceId(incoming: JsonObject, series: JsonObject, isStalwart = false): string | null {
  const { recurrenceId } = incoming
  if (!recurrenceId) return null
  const from = recurrenceIdZoneOf(incoming, isStalwart)
  const to = isStalwart ? series.timeZone : series.recurrenceIdTimeZone || series.timeZone
  try {
    const time = localTime(recurrenceId)
    const isDay = formatLocalTime(time).endsWith('T00:00:00')
    if (series.showWithoutTime === true ? from || !isDay : from && !to)
      throw new RangeError('Not an occurrence of the series.')
    return from && to && from !== to
      ? changeZone(recurrenceId, String(from), String(to), 'exact')
      : formatLocalTime(time)
  } catch {
    throw new Failure(
      422,
      'CANCELLATION_TIME_ZONE',
      'This cancellation cannot be matched to an exact occurrence in the calendar time zone.',
    )
  }
}

/** Whether a mailed occurrence is stored as an event without its series. */
export function isStoredAlone(entry: JsonObject, stored: JsonObject, isStalwart: boolean): boolean {
  const { recurrenceId } = stored
  return Boolean(recurrenceId) && cancellationRecurrenceId(entry, stored, isStalwart) === recurrenceId
}

/**
 * Finds an occurrence in the list of the server, on the day where it should be. `before` is how it was listed earlier,
 * if it should no longer exist.
 */
export async function findOccurrence(
  actions: CalendarActions,
  series: JsonObject,
  recurrenceId: string,
  state: string,
  before?: JsonObject,
): Promise<JsonObject | undefined> {
  const patch = overrideAt(series, recurrenceId)
  const { start, timeZone } = before ?? occurrenceAt(series, recurrenceId, patch, actions.calendars.isStalwart)
  if (!isLocalTime(start)) throw cancellationChanged()
  const day = start.slice(0, 10)
  const matches: JsonObject[] = []
  for await (const occurrence of actions.occurrencesBetween(
    series,
    [day, day],
    timeZone ? String(timeZone) : 'UTC',
    state,
    cancellationChanged,
    tooManyOccurrences,
  ))
    if (occurrence.recurrenceId === recurrenceId) matches.push(occurrence)
  if (matches.length > 1) throw cancellationChanged()
  return matches[0]
}

/**
 * Turns an occurrence that was forwarded without its series into a separate event. Otherwise, neither a second one nor
 * the series could be added. If there is an organizer, replies and updates need the UID of the series, unless the
 * calendar already has another occurrence with that UID.
 */
export function separateForwarded(entry: JsonObject, isUidTaken = false): JsonObject {
  const { recurrenceId } = entry
  if (!recurrenceId || (organizerOf(entry) && !isUidTaken)) return entry
  return asSeparateEntry(asSingleEvent(entry), String(recurrenceId))
}

/**
 * Whether the series of an entry has a changed occurrence that is all-day, before or after the change. Stalwart would
 * show it instead of the whole series.
 */
export function hasAllDayExceptions({ uid }: JsonObject, entries: JsonObject[]): boolean {
  return entries.some((other) => other.uid === uid && (hasUnreadRecurrenceId(other) || hasAllDayChanges(other)))
}

function hasAllDayChanges(series: JsonObject): boolean {
  return Object.values(overridesOf(series)).some(
    (patch) => isChangedDate(patch) && (series.showWithoutTime === true || patch.showWithoutTime === true),
  )
}
