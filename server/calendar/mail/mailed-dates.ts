import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { inZone, isLocalTime, localTime, stamp } from '../local-time.ts'
import { dateOfSeries } from '../recurrence/series-dates.ts'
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

/** How far a mailed date reaches beyond itself; the main peer tells "TRUE" for this and all future ones. */
export function rangeOf(entry: JsonObject): unknown {
  const recurrenceId = convertedDate(entry)
  const parameters = object(recurrenceId) ? recurrenceId.parameters : undefined
  return object(parameters) ? parameters.range : undefined
}

/** Whether an entry was one date of a series in its file, but no longer says which: it looks like the whole series. */
export function hasLostDate(entry: JsonObject): boolean {
  return !entry.recurrenceId && Boolean(convertedDate(entry))
}

function convertedDate({ iCalendar }: JsonObject): unknown {
  const converted = object(iCalendar) ? iCalendar.convertedProperties : undefined
  return object(converted) ? converted.recurrenceId : undefined
}

/**
 * The name that a mailed date has in the stored series, whose clock may be another; null when the entry is no single
 * date. The main peer tells it on the clock of the entry, whatever `recurrenceIdTimeZone` says. Trying both could hit the
 * wrong date.
 */
export function cancellationRecurrenceId(incoming: JsonObject, series: JsonObject, isMainPeer = false): string | null {
  const { recurrenceId, recurrenceIdTimeZone, timeZone } = incoming
  if (!recurrenceId) return null
  const from = isMainPeer ? timeZone || recurrenceIdTimeZone : recurrenceIdTimeZone
  const to = isMainPeer ? series.timeZone : series.recurrenceIdTimeZone || series.timeZone
  try {
    const time = localTime(recurrenceId)
    const isDay = stamp(time).endsWith('T00:00:00')
    if (series.showWithoutTime === true ? from || !isDay : from && !to)
      throw new RangeError('Not a date of the series.')
    return from && to && from !== to ? inZone(recurrenceId, String(from), String(to), 'exact') : stamp(time)
  } catch {
    throw new Failure(
      422,
      'CANCELLATION_TIME_ZONE',
      'This cancellation cannot be matched to an exact occurrence in the calendar time zone.',
    )
  }
}

/** Whether a mailed date is stored itself, as the only one of its series. */
export function isStoredDate(entry: JsonObject, stored: JsonObject, isMainPeer: boolean): boolean {
  const { recurrenceId } = stored
  return Boolean(recurrenceId) && cancellationRecurrenceId(entry, stored, isMainPeer) === recurrenceId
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
  const { start, timeZone } = before ?? dateOfSeries(series, recurrenceId, patch, actions.calendars.isMainPeer)
  if (!isLocalTime(start)) throw cancellationChanged()
  const day = start.slice(0, 10)
  const zone = timeZone ? String(timeZone) : 'UTC'
  const found: JsonObject[] = []
  for await (const date of actions.dates(series, [day, day], zone, state, cancellationChanged, tooManyDates))
    if (date.recurrenceId === recurrenceId) found.push(date)
  if (found.length > 1) throw cancellationChanged()
  return found[0]
}
