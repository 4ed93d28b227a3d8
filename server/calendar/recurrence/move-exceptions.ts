import { type OverridePatch, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import { dueAt } from './task-occurrences.ts'
import { mayBeFrequent } from './too-frequent.ts'

/** Days to try, the nearest first: the second Wednesday of a month isn't always the day after the first Tuesday. */
const NEARBY_DAYS = Array.from({ length: 31 }, (_, index) => Math.ceil(index / 2) * (index % 2 ? 1 : -1))
const PERIODS = { daily: 'days', weekly: 'weeks', monthly: 'months', yearly: 'years' } as const

/**
 * Returns the exceptions of a series that now starts at another time. They move with their occurrences, but one that
 * was moved separately or added keeps its own time, unless the entire series moves to another period.
 */
export function moveExceptions(before: JsonObject, after: JsonObject, overrides = overridesOf(before)): JsonObject {
  const [from, to] = [before, after].map(({ start, due }) => start ?? due)
  if (!isLocalTime(from) || !isLocalTime(to) || Object.keys(overrides).length === 0) return overrides
  if (from === to) return withoutEndedOccurrences(before, after, overrides)
  const dates = Object.keys(overrides).filter(isLocalTime).sort()
  // Completed occurrences of a task stay behind. Otherwise, a task that is planned again would be completed already.
  const newPeriod = before['@type'] === 'Task' ? undefined : startsInNewPeriod(before, after, dates)
  if (newPeriod) return moveToNewPeriod(overrides, newPeriod, before)
  const newStartOf = findNewStarts(before, after, dates)
  const moved = Object.entries(overrides).flatMap(([date, patch]) => {
    const newStart = newStartOf(date)
    return newStart === undefined ? [] : [[newStart, movePatch(patch, date, newStart, before)]]
  })
  return Object.fromEntries(moved)
}

/**
 * If a series has ended before its new start, such as a course that moves to the next week, returns the new start of
 * each of these dates, including added ones. The same applies in the other direction.
 */
function startsInNewPeriod(
  before: JsonObject,
  after: JsonObject,
  dates: string[],
): Map<string, string | undefined> | undefined {
  const [from, to] = [String(before.start), String(after.start)]
  const [rule, newRule] = [before.recurrenceRule, after.recurrenceRule]
  if (!isObject(rule) || !isObject(newRule) || mayBeFrequent(before)) return undefined
  const [remaining] =
    from < to ? ruleStarts(rule, from, { from: to, limit: 1 }) : ruleStarts(newRule, to, { from, limit: 1 })
  if (remaining !== undefined) return undefined
  const starts = ruleStarts(rule, from, { to: dates.at(-1), limit: Number.POSITIVE_INFINITY })
  const newStarts = ruleStarts(newRule, to, { limit: starts.length })
  const distance = localTime(from).toPlainDate().until(localTime(to).toPlainDate())
  const newStartOf = new Map<string, string | undefined>(
    dates.map((date) => [date, formatLocalTime(localTime(date).add(distance))]),
  )
  for (const [index, start] of starts.entries()) newStartOf.set(start, newStarts[index])
  return newStartOf
}

/** Moves each exception to the new day of its occurrence. There it keeps its own time of day. */
function moveToNewPeriod(
  overrides: Record<string, OverridePatch>,
  newPeriod: Map<string, string | undefined>,
  before: JsonObject,
): JsonObject {
  const entries = Object.entries(overrides).flatMap(([date, patch]) => {
    if (!newPeriod.has(date)) return [[date, patch]]
    const newStart = newPeriod.get(date)
    if (newStart === undefined) return []
    const distance = localTime(date).toPlainDate().until(localTime(newStart).toPlainDate())
    const onNewDay = (time: unknown) => formatLocalTime(localTime(time).add(distance))
    const moved = isLocalTime(patch.start) ? { ...patch, start: onNewDay(patch.start) } : patch
    return [[newStart, movePatch(moved, onNewDay(date), newStart, before)]]
  })
  return Object.fromEntries(entries)
}

/** Removes the exceptions of occurrences that a series no longer has since its end has changed. */
function withoutEndedOccurrences(before: JsonObject, after: JsonObject, overrides: JsonObject): JsonObject {
  const rules = [before.recurrenceRule, after.recurrenceRule]
  const dates = Object.keys(overrides).filter(isLocalTime).sort()
  if (!rules.every(isObject) || same(...(rules as [JsonObject, JsonObject])) || dates.length === 0) return overrides
  if (mayBeFrequent(before)) return overrides
  const start = String(before.start ?? before.due)
  const span = { from: dates[0], to: dates.at(-1), limit: Number.POSITIVE_INFINITY }
  const [previous, remaining] = rules.map((rule) => new Set(ruleStarts(rule, start, span)))
  return Object.fromEntries(Object.entries(overrides).filter(([date]) => !previous!.has(date) || remaining!.has(date)))
}

/**
 * Moves an exception with its occurrence. It keeps a time of its own, but some servers also return those that follow
 * from the series, and these have to change.
 */
function movePatch(patch: OverridePatch, date: string, newStart: string, before: JsonObject): OverridePatch {
  const { start, due } = patch
  if (start !== undefined && start !== date) return patch
  const isInherited = due !== undefined && Boolean(before.due) && due === dueAt(before, date)
  // Otherwise the task would start after it is due.
  if (isLocalTime(due) && !isInherited && before.start) return { ...patch, start: date }
  return {
    ...patch,
    ...(start !== undefined && { start: newStart }),
    ...(isInherited && { due: dueAt(before, newStart) }),
  }
}

/**
 * Returns a function that finds the new start of an occurrence. It is undefined if the new series has no such
 * occurrence.
 */
function findNewStarts(before: JsonObject, after: JsonObject, dates: string[]): (date: string) => string | undefined {
  const [from, to] = [before, after].map(({ start, due }) => localTime(start ?? due)) as [Time, Time]
  const [rule, newRule] = [before.recurrenceRule, after.recurrenceRule]
  if (!isObject(rule) || !isObject(newRule)) return (date) => date
  const span = { from: dates[0], to: dates.at(-1), limit: Number.POSITIVE_INFINITY }
  const oldStarts = new Set(ruleStarts(rule, formatLocalTime(from), span))
  if (mayBeFrequent(before))
    return (date) => (oldStarts.has(date) ? formatLocalTime(localTime(date).add(from.until(to))) : date)

  const shift = shiftWithinPeriod(rule, from, to)
  const widerSpan = {
    from: formatLocalTime(localTime(dates[0]).subtract({ months: 2 })),
    to: formatLocalTime(localTime(dates.at(-1)).add({ months: 2 })),
    limit: Number.POSITIVE_INFINITY,
  }
  const startByDay = new Map(
    ruleStarts(newRule, formatLocalTime(to), widerSpan).map((date) => [date.slice(0, 10), date]),
  )
  const keepsDays = same({ ...rule, until: null }, { ...newRule, until: null })
  const on = (day: Temporal.PlainDate) => startByDay.get(day.toString())
  return (date) => {
    if (!oldStarts.has(date)) return date
    const day = localTime(date).toPlainDate()
    const expectedDay = day.add(shift)
    const offsets = ['monthly', 'yearly'].includes(String(rule.frequency)) ? NEARBY_DAYS : [0]
    return (
      (keepsDays && on(day)) ||
      offsets.map((days) => on(expectedDay.add({ days }))).find((start) => start !== undefined)
    )
  }
}

type Time = Temporal.PlainDateTime

/** How far the occurrences move. If a series only begins some weeks later, they don't move at all. */
function shiftWithinPeriod({ frequency, interval = 1 }: JsonObject, from: Time, to: Time): Temporal.Duration {
  const unit = PERIODS[frequency as keyof typeof PERIODS]
  const distance = from.toPlainDate().until(to.toPlainDate(), { largestUnit: unit })
  return distance.with({ [unit]: distance[unit] % Number(interval) })
}
