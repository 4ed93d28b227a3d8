import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { hasLostTimes } from '../entries/file-form.ts'
import { changeZone, formatLocalTime, localTime, timeGaps } from '../local-time.ts'
import { ruleForStalwart } from './rule-for-stalwart.ts'
import { occurrenceAt } from './series-occurrences.ts'

/** The id of an occurrence to which the mail server gives none: that of its series, and the recurrenceId. */
const UNLISTED_ID = /^(.+)\.(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)$/

/** The number of occurrences in one range that are returned of a series without times. */
const MAX_DATES = 1000

/** Longer events aren't checked: an outsider's event can last thousands of years, each of which skips an hour. */
const MAX_DURATION = { years: 1 }

export function isUnlistedId(id: unknown): id is string {
  return isNonEmptyString(id) && UNLISTED_ID.test(id)
}

export function seriesIdOf(id: unknown): unknown {
  return isUnlistedId(id) ? UNLISTED_ID.exec(id)![1] : id
}

/** Returns the occurrence with such an id, unless Stalwart lists it by now. */
export function unlistedOccurrence(series: JsonObject, id: string): JsonObject[] {
  const recurrenceId = UNLISTED_ID.exec(id)![2]!
  return unlistedOccurrences(series, recurrenceId, recurrenceId).filter((each) => each.id === id)
}

/**
 * Returns the occurrences of an event that Stalwart doesn't list, though the event is valid:
 * - those between `from` and `to` that end in the hour skipped in spring,
 * - the first one of a series, if it doesn't follow from the rule,
 * - the last one, if the end of the rule is not as Stalwart needs it (`ruleForStalwart`),
 * - those whose times it has lost (`withLostTimes`).
 *
 * `stored` is the event as Stalwart returned it: if that doesn't know the zone, it knows no skipped hours either.
 */
export function unlistedOccurrences(event: JsonObject, from: string, to: string, stored = event): JsonObject[] {
  try {
    const endingSkipped = occurrencesEndingInGap({ ...event, timeZone: stored.timeZone }, from, to)
    const recurrenceIds = new Set([
      ...irregularStart(event),
      ...missingLast(event),
      ...endingSkipped,
      ...withoutTimes(event, from, to),
    ])
    if (!isSeries(event)) return recurrenceIds.size > 0 ? [event] : []
    const { recurrenceRule: _, recurrenceRules: __, recurrenceOverrides: ___, ...single } = event
    return [...recurrenceIds].map((recurrenceId) => ({
      ...occurrenceAt(single, recurrenceId, overrideAt(event, recurrenceId), true),
      id: `${event.id}.${recurrenceId}`,
      baseEventId: event.id,
      recurrenceId,
      recurrenceIdTimeZone: event.timeZone,
    }))
  } catch {
    // The rule takes too long to evaluate.
    return []
  }
}

function irregularStart({ '@type': type, start, recurrenceRule: rule, recurrenceOverrides }: JsonObject): string[] {
  if (type !== 'Event' || !isObject(rule)) return []
  const recurrenceId = String(start)
  const isRegular =
    ruleStarts(rule, recurrenceId, { from: recurrenceId, to: recurrenceId, limit: 1, excluding: true }).length > 0
  return isRegular || overrideAt({ recurrenceOverrides }, recurrenceId) ? [] : [recurrenceId]
}

function missingLast(series: JsonObject): string[] {
  const { recurrenceRule: rule, start, timeZone, showWithoutTime } = series
  const neededRule = ruleForStalwart(series)
  if (neededRule === rule || !isObject(rule) || !isObject(neededRule) || rule.count) return []
  const isAllDay = showWithoutTime === true
  const end = isAllDay ? String(rule.until) : changeZone(rule.until, String(timeZone), 'UTC')
  const starts = ruleStarts(isAllDay ? neededRule : rule, String(start), { from: end, limit: 2 })
  const last = starts.find((each) => each > end)
  return last === undefined || overrideAt(series, last) ? [] : [last]
}

function withoutTimes(event: JsonObject, from: string, to: string): string[] {
  const { start, duration = 'PT0S', recurrenceRule: rule } = event
  const exceptions = Object.entries(overridesOf(event)).flatMap(([date, patch]) => (hasLostTimes(patch) ? [date] : []))
  if (!hasLostTimes(event)) return exceptions
  const earliest = formatLocalTime(localTime(from).subtract(String(duration)))
  const dates = isObject(rule)
    ? ruleStarts(rule, String(start), { from: earliest, to, limit: MAX_DATES })
    : [String(start)]
  return [...exceptions, ...dates.filter((date) => !overrideAt(event, date))]
}

/** For example a party until 2:30 in the night when clocks change from 2:00 to 3:00. */
function occurrencesEndingInGap(event: JsonObject, from: string, to: string): string[] {
  const { '@type': type, start, timeZone, duration, showWithoutTime, recurrenceRule: rule } = event
  if (type !== 'Event' || !timeZone || !duration || showWithoutTime === true) return []
  const latestEnd = localTime(to).add(String(duration))
  if (Temporal.PlainDateTime.compare(latestEnd, localTime(to).add(MAX_DURATION)) > 0) return []
  const skipped = timeGaps(String(timeZone), from, formatLocalTime(latestEnd))
  if (skipped.length === 0) return []

  const endsInGap = (date: JsonObject) => {
    const end = formatLocalTime(localTime(date.start).add(String(date.duration)))
    return skipped.some((gap) => end >= gap.from && end < gap.to)
  }
  const startsEndingIn = (gap: { from: string; to: string }) => {
    const [first, last] = [gap.from, gap.to].map((time) => formatLocalTime(localTime(time).subtract(String(duration))))
    return isObject(rule) ? ruleStarts(rule, String(start), { from: first, to: last, limit: 100 }) : [String(start)]
  }
  const times = { start, duration }
  const exceptions = Object.entries(overridesOf(event)).filter(([, patch]) => patch.excluded !== true)
  return [
    ...skipped
      .flatMap(startsEndingIn)
      .filter((date) => !overrideAt(event, date) && endsInGap({ ...times, start: date })),
    // A reply to one occurrence is an exception without a duration, which Stalwart lists.
    ...exceptions.filter(([start, patch]) => patch.duration && endsInGap({ start, ...patch })).map(([date]) => date),
  ]
}
