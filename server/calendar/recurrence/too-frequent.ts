import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { formatLocalTime, isLocalTime, localTime } from '../local-time.ts'

const SHORT_FREQUENCIES = ['hourly', 'minutely', 'secondly']
const TIME_SELECTORS = ['byHour', 'byMinute', 'bySecond']
/** This many occurrences are harmless, however close together they are. */
const DENSE_COUNT = 100
const HOUR_MS = 3_600_000
const MINUTES_PER_DAY = 1440
/** Stalwart lists no more occurrences of a series. */
const MAX_OCCURRENCES = 3000
/** Enough for rules that only apply to leap days. */
const YEARS_AHEAD = 5

export const TOO_FREQUENT = 'This event repeats more than once an hour. It would hide your other events.'

/** Whether a series may have several occurrences a day. Only then do they have to be calculated. */
export function mayBeFrequent(event: JsonObject): boolean {
  const hasShortInterval = (rule: JsonObject) =>
    SHORT_FREQUENCIES.includes(String(rule.frequency)) || TIME_SELECTORS.some((name) => rule[name])
  return rulesOf(event).some(hasShortInterval) || Object.keys(overridesOf(event)).length > DENSE_COUNT
}

/**
 * Whether a series has more than one occurrence an hour for a long time, so that the calendar would show nothing else.
 */
export function isTooFrequent(event: JsonObject): boolean {
  if (!mayBeFrequent(event)) return false
  if (rulesOf(event).some((rule) => timesPerDay(rule) > MINUTES_PER_DAY)) return true
  try {
    // The first ones are usually enough. A file can have thousands of such series.
    return [DENSE_COUNT + 1, MAX_OCCURRENCES].some((limit) => isDense(startsOf(event, limit)))
  } catch {
    return true
  }
}

function isDense(starts: number[]): boolean {
  starts.sort((a, b) => a - b)
  return starts.some(
    (time, index) => time - (starts[index - DENSE_COUNT] ?? Number.NEGATIVE_INFINITY) < DENSE_COUNT * HOUR_MS,
  )
}

/** The number of times of day in a rule. */
function timesPerDay(rule: JsonObject): number {
  return TIME_SELECTORS.reduce((count, name) => count * (Array.isArray(rule[name]) ? rule[name].length : 1), 1)
}

function startsOf(event: JsonObject, limit: number): number[] {
  const start = formatLocalTime(localTime(event.start ?? event.due))
  const to = formatLocalTime(localTime(start).add({ years: YEARS_AHEAD }))
  const regular = rulesOf(event).flatMap((rule) => ruleStarts(rule, start, { to, limit }))
  const exceptions = Object.entries(overridesOf(event)).flatMap(([date, patch]) =>
    patch.excluded === true ? [] : [patch.start ?? date],
  )
  return [...new Set([...regular, ...exceptions.filter(isLocalTime)])].map((time) => Date.parse(`${time}Z`))
}

/** Some servers return one rule, others a list. */
export function rulesOf({ recurrenceRule, recurrenceRules }: JsonObject): JsonObject[] {
  return [recurrenceRule, recurrenceRules].flat().filter(isObject)
}
