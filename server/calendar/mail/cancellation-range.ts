import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isLocalTime, toZonedTime } from '../local-time.ts'
import { occurrences } from '../recurrence/occurrences.ts'

const MOST_DATES = 10_000

const unverified = () =>
  new Failure(
    422,
    'CANCELLATION_RANGE_UNVERIFIED',
    'The earlier recurrence history cannot be verified. Nothing has been changed.',
  )

/**
 * The change that ends a series before one of its dates and leaves all earlier ones as they are; null when there are
 * none. `cutoff` is the start that the series gives the first date to go.
 */
export function planFutureCancellation(series: JsonObject, cutoff: string): JsonObject | null {
  const { start, timeZone, recurrenceRule, recurrenceRules } = series
  // Some servers list only the first date of a series with several rules, so nobody could check the others.
  if (Array.isArray(recurrenceRules) && recurrenceRules.length > 1) throw unverified()
  if (!isLocalTime(cutoff) || !isLocalTime(start)) throw unverified()
  const recurrenceOverrides = earlierCancellationOverrides(series.recurrenceOverrides, cutoff)
  const isWhole = start >= cutoff
  if (isWhole && Object.values(recurrenceOverrides).every((patch) => patch.excluded === true)) return null

  const trimmed = (rule: unknown) => trimCancellationRule(rule, start, cutoff, timeZone ? String(timeZone) : null)
  const plan: JsonObject = { recurrenceOverrides }
  if (recurrenceRule) plan.recurrenceRule = trimmed(recurrenceRule)
  if (recurrenceRules) {
    if (!Array.isArray(recurrenceRules)) throw unverified()
    plan.recurrenceRules = recurrenceRules.map(trimmed).filter((rule) => rule !== null)
  }
  if (!isWhole) return plan
  // The start is a date without any rule, and some servers ignore its exclusion where nothing repeats.
  const once = { frequency: 'daily', count: 1 }
  return {
    ...plan,
    recurrenceOverrides: { ...recurrenceOverrides, [start]: { excluded: true } },
    ...(recurrenceRules ? { recurrenceRules: [once] } : { recurrenceRule: once }),
  }
}

/**
 * A rule that ends before a date, or null when nothing of it is left. It gets an exact count: a new last day could make a
 * short rule longer, and servers differ in whether they include it.
 */
function trimCancellationRule(
  rule: unknown,
  start: unknown,
  cutoff: unknown,
  timeZone: string | null = 'UTC',
): JsonObject | null {
  if (!isObject(rule) || !isLocalTime(start) || !isLocalTime(cutoff)) throw unverified()
  if (start >= cutoff) return null
  const { until, ...kept } = rule
  const count = rule.count ?? undefined
  const isEnded = until !== undefined && until !== null
  if (count !== undefined && (!isWholeNumber(count, 1) || isEnded)) throw unverified()
  if (isEnded && !isLocalTime(until)) throw unverified()
  const retained = datesBefore(rule, start, cutoff, timeZone)
  return retained === 0 ? null : { ...kept, count: Math.min(retained, count ?? retained) }
}

function datesBefore(rule: JsonObject, start: string, cutoff: string, timeZone: string | null): number {
  const zone = timeZone ?? 'UTC'
  const entry = { '@type': 'Event', start, timeZone, duration: 'PT0S', recurrenceRules: [rule] }
  try {
    const [from, to] = [start, cutoff].map((time) => toZonedTime(time, zone, 'exact').epochMilliseconds) as [
      number,
      number,
    ]
    const dates = occurrences(entry, { from, to, timeZone: zone, limit: MOST_DATES + 1 })
    if (dates.length <= MOST_DATES) return dates.filter(({ recurrenceId }) => recurrenceId < cutoff).length
  } catch {
    throw unverified()
  }
  throw unverified()
}

/** The exceptions of the dates before one; where an exception has moved its date to does not count. */
function earlierCancellationOverrides(overrides: unknown, cutoff: unknown): Record<string, JsonObject> {
  if (!isLocalTime(cutoff) || (overrides && !isObject(overrides))) throw unverified()
  const dates = Object.entries(overridesOf({ recurrenceOverrides: overrides }))
  if (!dates.every(([date, patch]) => isLocalTime(date) && isObject(patch))) throw unverified()
  return structuredClone(Object.fromEntries(dates.filter(([date]) => date < cutoff)))
}
