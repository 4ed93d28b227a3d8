import { applyOverride, type OverridePatch } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { answeredGuests } from '../entries/series-guests.ts'

/** What a date of a series never has for itself. */
const OF_SERIES = [
  '@type',
  'iCalendar',
  'id',
  'uid',
  'baseEventId',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'calendarIds',
  'isDraft',
  'isOrigin',
  'privacy',
  'timeZone',
  'showWithoutTime',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
  'created',
  'updated',
]

export function isOfSeries(name: string): boolean {
  return OF_SERIES.includes(name)
}

/** Whether an exception that stands alone says all there is: what it lacks, its date lacks. */
export function isComplete(patch: OverridePatch): boolean {
  return 'title' in patch && 'duration' in patch
}

/** What an exception says that is written whole: all that the date has, but for what is the series' own. */
export function ownMembers(date: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(date).filter(([name]) => !isOfSeries(name)))
}

/**
 * One date of a series with its exception. Most servers take from the series what the exception does not mention.
 * Stalwart keeps an exception as an event of its own (`standsAlone`): it has only its own reminders, and one with a
 * title and a length is complete, so that what it lacks is lacking.
 */
export function dateOfSeries(
  series: JsonObject,
  recurrenceId: string,
  patch: OverridePatch | undefined,
  standsAlone: boolean,
): JsonObject {
  const date: JsonObject = { ...series, start: recurrenceId }
  if (!patch || !standsAlone || !changesAnything(patch)) return applyOverride(date, patch)
  const { alerts: _, ...withoutAlerts } = date
  if (!isComplete(patch)) return applyOverride(withoutAlerts, withAnswers(series, patch))
  const kept = Object.entries(date).filter(([name]) => name === 'start' || isOfSeries(name))
  return applyOverride(Object.fromEntries(kept), patch)
}

/** An exception that an answer to one date has made tells the answer, but not who else is invited. */
export function withAnswers(series: JsonObject, patch: OverridePatch): OverridePatch {
  if (isComplete(patch) || !object(patch.participants) || !object(series.participants)) return patch
  return { ...patch, participants: answeredGuests(series, patch) }
}

/** The server's own time stamp says nothing. */
export function changesAnything(patch: OverridePatch): boolean {
  return Object.keys(patch).some((name) => name !== 'updated') && !isAddedDate(patch)
}

/** Whether a date was added to a series with a length of its own: all other exceptions have a time stamp there. */
export function isAddedDate(patch: OverridePatch): boolean {
  return Object.keys(patch).join() === 'duration'
}

/** Those of some times at which a series has a date of its own; none where its rule takes too long to follow. */
export function datesAmong({ recurrenceRule, start, due }: JsonObject, times: string[]): Set<string> {
  const [from, to] = [times.toSorted()[0], times.toSorted().at(-1)]
  if (!object(recurrenceRule) || from === undefined) return new Set(times.filter((time) => time === (start ?? due)))
  try {
    const dates = ruleStarts(recurrenceRule, String(start ?? due), { from, to, limit: Number.POSITIVE_INFINITY })
    return new Set(dates).intersection(new Set(times))
  } catch {
    return new Set()
  }
}
