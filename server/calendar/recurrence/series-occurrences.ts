import { applyOverride, type OverridePatch } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { chosenAlerts } from '../entries/calendar-alerts.ts'
import { guestsWithReplies, withRepliesToSeries } from '../entries/series-guests.ts'

/** The members that an occurrence always shares with its series. */
const SERIES_MEMBERS = [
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

export function isSeriesMember(name: string): boolean {
  return SERIES_MEMBERS.includes(name)
}

/** Whether an exception on Stalwart has all members of its occurrence, so that it inherits none from the series. */
export function isComplete(patch: OverridePatch): boolean {
  return 'title' in patch && 'duration' in patch
}

/** The members of an occurrence that a complete exception contains. */
export function occurrenceMembers(occurrence: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(occurrence).filter(([name]) => !isSeriesMember(name)))
}

/**
 * Returns one occurrence of a series with its exception. On most servers, it inherits all other members from the
 * series. Stalwart keeps an exception as an event of its own: it inherits no reminders, and if it has a title and a
 * duration, it inherits nothing. Only a reply to the occurrence changes nothing else, so its reminders stay.
 */
export function occurrenceAt(
  series: JsonObject,
  recurrenceId: string,
  patch: OverridePatch | undefined,
  isStalwart: boolean,
): JsonObject {
  const occurrence: JsonObject = { ...series, start: recurrenceId }
  if (!patch || !isStalwart || !changesAnything(patch)) return applyOverride(occurrence, patch)
  const { alerts, ...withoutAlerts } = occurrence
  if (!isComplete(patch)) {
    const inherited = alerts && isReply(patch) ? { ...withoutAlerts, alerts: chosenAlerts(alerts) } : withoutAlerts
    return applyOverride(inherited, withRepliesOfOthers(series, patch))
  }
  const seriesMembers = Object.entries(occurrence).filter(([name]) => name === 'start' || isSeriesMember(name))
  return applyOverride(Object.fromEntries(seriesMembers), withRepliesToSeries(patch, series, recurrenceId))
}

/** Whether an exception on Stalwart only exists because a guest has replied to a single occurrence. */
export function isReply(patch: OverridePatch): boolean {
  return isObject(patch.participants) && !patch.start && !isComplete(patch)
}

/**
 * Whether an exception on Stalwart only exists because a guest has replied to an earlier version of the series. Then
 * the organizer may have moved or deleted the occurrence since, and Stalwart lists the reply as if it still took place.
 */
export function isLateReply(patch: OverridePatch, series: JsonObject): boolean {
  return isReply(patch) && patch.sequence !== series.sequence
}

/** Adds the other guests to an exception that only contains the reply of one guest. */
export function withRepliesOfOthers(series: JsonObject, patch: OverridePatch): OverridePatch {
  if (isComplete(patch) || !isObject(patch.participants) || !isObject(series.participants)) return patch
  return { ...patch, participants: guestsWithReplies(series, patch) }
}

/** Whether an exception changes more than the server's time stamp. */
export function changesAnything(patch: OverridePatch): boolean {
  return Object.keys(patch).some((name) => name !== 'updated') && !isAddedDate(patch)
}

/** Whether an exception only adds an occurrence with its own duration. Stalwart gives all others a time stamp. */
export function isAddedDate(patch: OverridePatch): boolean {
  return Object.keys(patch).join() === 'duration'
}

/** Returns which of some times are starts according to the rule of a series. None if it takes too long to evaluate. */
export function occurrencesAmong({ recurrenceRule, start, due }: JsonObject, times: string[]): Set<string> {
  const [from, to] = [times.toSorted()[0], times.toSorted().at(-1)]
  if (!isObject(recurrenceRule) || from === undefined) return new Set(times.filter((time) => time === (start ?? due)))
  try {
    const starts = ruleStarts(recurrenceRule, String(start ?? due), { from, to, limit: Number.POSITIVE_INFINITY })
    return new Set(starts).intersection(new Set(times))
  } catch {
    return new Set()
  }
}
