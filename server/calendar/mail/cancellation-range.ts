import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isLocalTime, toZonedTime } from '../local-time.ts'
import { occurrences } from '../recurrence/occurrences.ts'

const MAX_OCCURRENCES = 10_000

const unverified = () =>
  new Failure(
    422,
    'CANCELLATION_RANGE_UNVERIFIED',
    'The earlier recurrence history cannot be verified. Nothing has been changed.',
  )

/**
 * Returns the change that removes an occurrence and all later ones from a series; null if none would be left. `cutoff`
 * is the recurrence id of the first occurrence to remove.
 */
export function planFutureCancellation(series: JsonObject, cutoff: string): JsonObject | null {
  const { start, timeZone, recurrenceRule, recurrenceRules } = series
  // Some servers list only the first occurrence of a series with several rules, so the result could not be verified.
  if (Array.isArray(recurrenceRules) && recurrenceRules.length > 1) throw unverified()
  if (!isLocalTime(cutoff) || !isLocalTime(start)) throw unverified()
  const recurrenceOverrides = earlierCancellationOverrides(series.recurrenceOverrides, cutoff)
  const isFromStart = start >= cutoff
  if (isFromStart && Object.values(recurrenceOverrides).every((patch) => patch.excluded === true)) return null

  const trim = (rule: unknown) => trimCancellationRule(rule, start, cutoff, timeZone ? String(timeZone) : null)
  const plan: JsonObject = { recurrenceOverrides }
  if (recurrenceRule) plan.recurrenceRule = trim(recurrenceRule)
  if (recurrenceRules) {
    if (!Array.isArray(recurrenceRules)) throw unverified()
    plan.recurrenceRules = recurrenceRules.map(trim).filter((rule) => rule !== null)
  }
  if (!isFromStart) return plan
  // Only added occurrences are left. Without a rule, some servers would ignore that the start is excluded.
  const once = { frequency: 'daily', count: 1 }
  return {
    ...plan,
    recurrenceOverrides: { ...recurrenceOverrides, [start]: { excluded: true } },
    ...(recurrenceRules ? { recurrenceRules: [once] } : { recurrenceRule: once }),
  }
}

/**
 * Ends a rule before an occurrence; returns null if nothing of it is left. It gets an exact count, because a new
 * `until` could extend a short rule, and servers disagree on whether it is inclusive.
 */
function trimCancellationRule(
  rule: unknown,
  start: unknown,
  cutoff: unknown,
  timeZone: string | null = 'UTC',
): JsonObject | null {
  if (!isObject(rule) || !isLocalTime(start) || !isLocalTime(cutoff)) throw unverified()
  if (start >= cutoff) return null
  const { until, ...rest } = rule
  const count = rule.count ?? undefined
  const isEnded = until !== undefined && until !== null
  if (count !== undefined && (!isWholeNumber(count, 1) || isEnded)) throw unverified()
  if (isEnded && !isLocalTime(until)) throw unverified()
  const remaining = countOccurrencesBefore(rule, start, cutoff, timeZone)
  return remaining === 0 ? null : { ...rest, count: Math.min(remaining, count ?? remaining) }
}

function countOccurrencesBefore(rule: JsonObject, start: string, cutoff: string, timeZone: string | null): number {
  const zone = timeZone ?? 'UTC'
  const entry = { '@type': 'Event', start, timeZone, duration: 'PT0S', recurrenceRules: [rule] }
  try {
    const [from, to] = [start, cutoff].map((time) => toZonedTime(time, zone, 'exact').epochMilliseconds) as [
      number,
      number,
    ]
    const instances = occurrences(entry, { from, to, timeZone: zone, limit: MAX_OCCURRENCES + 1 })
    if (instances.length <= MAX_OCCURRENCES) return instances.filter(({ recurrenceId }) => recurrenceId < cutoff).length
  } catch {
    throw unverified()
  }
  throw unverified()
}

/** Returns the exceptions whose recurrence id is before `cutoff`, wherever they have moved their occurrence. */
function earlierCancellationOverrides(overrides: unknown, cutoff: unknown): Record<string, JsonObject> {
  if (!isLocalTime(cutoff) || (overrides && !isObject(overrides))) throw unverified()
  const exceptions = Object.entries(overridesOf({ recurrenceOverrides: overrides }))
  if (!exceptions.every(([date, patch]) => isLocalTime(date) && isObject(patch))) throw unverified()
  return structuredClone(Object.fromEntries(exceptions.filter(([date]) => date < cutoff)))
}
