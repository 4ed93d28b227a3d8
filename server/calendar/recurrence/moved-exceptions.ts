import { type OverridePatch, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { isLocalTime, localTime, stamp } from '../local-time.ts'
import { mayBeFrequent } from './frequent-dates.ts'
import { dueAt } from './task-occurrences.ts'

/** In days: the second Wednesday of a month is not always the day after the first Tuesday, as it was at the start. */
const NEARBY = Array.from({ length: 31 }, (_, index) => Math.ceil(index / 2) * (index % 2 ? 1 : -1))
const PERIODS = { daily: 'days', weekly: 'weeks', monthly: 'months', yearly: 'years' } as const

/**
 * The exceptions of a series that now starts at another time: what was taken out stays out, and each change goes along
 * with its date. A date that somebody has moved by itself, or added, stays at its own time.
 */
export function movedExceptions(before: JsonObject, after: JsonObject, overrides = overridesOf(before)): JsonObject {
  const [from, to] = [before, after].map(({ start, due }) => start ?? due)
  if (!isLocalTime(from) || !isLocalTime(to) || Object.keys(overrides).length === 0) return overrides
  if (from === to) return withinRule(before, after, overrides)
  const placeOf = places(before, after, Object.keys(overrides).filter(isLocalTime).sort())
  const moved = Object.entries(overrides).flatMap(([date, patch]) => {
    const place = placeOf(date)
    return place === undefined ? [] : [[place, movedPatch(patch, date, place, before)]]
  })
  return Object.fromEntries(moved)
}

/** The exceptions of a series that ends earlier or later: those of dates that it no longer reaches go. */
function withinRule(before: JsonObject, after: JsonObject, overrides: JsonObject): JsonObject {
  const rules = [before.recurrenceRule, after.recurrenceRule]
  const dates = Object.keys(overrides).filter(isLocalTime).sort()
  if (!rules.every(object) || same(...(rules as [JsonObject, JsonObject])) || dates.length === 0) return overrides
  if (mayBeFrequent(before)) return overrides
  const start = String(before.start ?? before.due)
  const span = { from: dates[0], to: dates.at(-1), limit: Number.POSITIVE_INFINITY }
  const [old, now] = rules.map((rule) => new Set(ruleStarts(rule, start, span)))
  return Object.fromEntries(Object.entries(overrides).filter(([date]) => !old!.has(date) || now!.has(date)))
}

/** Some servers keep the times of an exception also where they are those of its date. */
function movedPatch(patch: OverridePatch, date: string, place: string, before: JsonObject): OverridePatch {
  const { start, due } = patch
  if (start !== undefined && start !== date) return patch
  const isOfDate = due !== undefined && Boolean(before.due) && due === dueAt(before, date)
  // It would start after it is due.
  if (isLocalTime(due) && !isOfDate && before.start) return { ...patch, start: date }
  return { ...patch, ...(start !== undefined && { start: place }), ...(isOfDate && { due: dueAt(before, place) }) }
}

/** Tells where a date of the old series is in the new one; nothing for one that the new series does not reach. */
function places(before: JsonObject, after: JsonObject, dates: string[]): (date: string) => string | undefined {
  const [from, to] = [before, after].map(({ start, due }) => localTime(start ?? due)) as [Time, Time]
  const [rule, newRule] = [before.recurrenceRule, after.recurrenceRule]
  if (!object(rule) || !object(newRule)) return (date) => date
  const span = { from: dates[0], to: dates.at(-1), limit: Number.POSITIVE_INFINITY }
  const regular = new Set(ruleStarts(rule, stamp(from), span))
  if (mayBeFrequent(before)) return (date) => (regular.has(date) ? stamp(localTime(date).add(from.until(to))) : date)

  const shift = withinPeriod(rule, from, to)
  const wide = {
    from: stamp(localTime(dates[0]).subtract({ months: 2 })),
    to: stamp(localTime(dates.at(-1)).add({ months: 2 })),
    limit: Number.POSITIVE_INFINITY,
  }
  const days = new Map(ruleStarts(newRule, stamp(to), wide).map((date) => [date.slice(0, 10), date]))
  const keepsDays = same({ ...rule, until: null }, { ...newRule, until: null })
  const on = (day: Temporal.PlainDate) => days.get(day.toString())
  return (date) => {
    if (!regular.has(date)) return date
    const day = localTime(date).toPlainDate()
    const wanted = day.add(shift)
    const around = ['monthly', 'yearly'].includes(String(rule.frequency)) ? NEARBY : [0]
    return (keepsDays && on(day)) || around.map((days) => on(wanted.add({ days }))).find((place) => place !== undefined)
  }
}

type Time = Temporal.PlainDateTime

/** How far the dates move: a series that only begins some weeks later has the same dates as before. */
function withinPeriod({ frequency, interval = 1 }: JsonObject, from: Time, to: Time): Temporal.Duration {
  const unit = PERIODS[frequency as keyof typeof PERIODS]
  const distance = from.toPlainDate().until(to.toPlainDate(), { largestUnit: unit })
  return distance.with({ [unit]: distance[unit] % Number(interval) })
}
