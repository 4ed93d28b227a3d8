import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { convertedProperties, parametersOf } from '../entries/file-form.ts'
import { changeZone, formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'

export const cancellationChanged = () =>
  new Failure(
    409,
    'CANCELLATION_CHANGED',
    'The message or calendar changed. Reload the cancellation before removing anything.',
  )
const tooManyDates = () =>
  new Failure(
    422,
    'CANCELLATION_RANGE_LIMIT',
    'There are too many occurrences in this range to verify this cancellation.',
  )

/** How far a mailed date reaches beyond itself; Stalwart tells "TRUE" for this and all future ones. */
export function rangeOf(entry: JsonObject): unknown {
  return parametersOf(entry, 'recurrenceId').range
}

/** Whether an entry was one date of a series in its file, but no longer says which: it looks like the whole series. */
export function hasLostDate(entry: JsonObject): boolean {
  return !entry.recurrenceId && Boolean(convertedProperties(entry).recurrenceId)
}

/**
 * The name that a mailed date has in the stored series, whose clock may be another; null when the entry is no single
 * date. Stalwart tells it on the clock of the entry, whatever `recurrenceIdTimeZone` says. Trying both could hit the
 * wrong date.
 */
export function cancellationRecurrenceId(incoming: JsonObject, series: JsonObject, isStalwart = false): string | null {
  const { recurrenceId, recurrenceIdTimeZone, timeZone } = incoming
  if (!recurrenceId) return null
  const from = isStalwart ? timeZone || recurrenceIdTimeZone : recurrenceIdTimeZone
  const to = isStalwart ? series.timeZone : series.recurrenceIdTimeZone || series.timeZone
  try {
    const time = localTime(recurrenceId)
    const isDay = formatLocalTime(time).endsWith('T00:00:00')
    if (series.showWithoutTime === true ? from || !isDay : from && !to)
      throw new RangeError('Not a date of the series.')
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

/** Whether a mailed date is stored itself, as the only one of its series. */
export function isStoredDate(entry: JsonObject, stored: JsonObject, isStalwart: boolean): boolean {
  const { recurrenceId } = stored
  return Boolean(recurrenceId) && cancellationRecurrenceId(entry, stored, isStalwart) === recurrenceId
}

/** The date of a series with this name as the server lists it, around where it should be or was `before`. */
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
  const zone = timeZone ? String(timeZone) : 'UTC'
  const found: JsonObject[] = []
  for await (const date of actions.occurrencesBetween(series, [day, day], zone, state, cancellationChanged, tooManyDates))
    if (date.recurrenceId === recurrenceId) found.push(date)
  if (found.length > 1) throw cancellationChanged()
  return found[0]
}
