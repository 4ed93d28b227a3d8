import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { isLocalTime, localTime, stamp } from '../local-time.ts'

const OFTEN = ['hourly', 'minutely', 'secondly']
const TIMES = ['byHour', 'byMinute', 'bySecond']
/** So many dates do no harm, however close together they are. */
const FEW = 100
const HOUR = 3_600_000
const MINUTES_A_DAY = 1440
/** Mail servers know no more dates of a series. */
const MOST_DATES = 3000
/** In years: rules that are about single days come round with the next leap year. */
const AHEAD = 5

export const TOO_FREQUENT = 'This event repeats more than once an hour. Your other events could not be shown beside it.'

/** Whether a series may have several dates a day; only then is it worth looking at them. */
export function mayBeFrequent(event: JsonObject): boolean {
  const isOften = (rule: JsonObject) => OFTEN.includes(String(rule.frequency)) || TIMES.some((name) => rule[name])
  return rulesOf(event).some(isOften) || Object.keys(overridesOf(event)).length > FEW
}

/** Whether a series has more than one date an hour for longer than a while: the calendar would hold nothing else. */
export function isTooFrequent(event: JsonObject): boolean {
  if (!mayBeFrequent(event)) return false
  if (rulesOf(event).some((rule) => timesNamed(rule) > MINUTES_A_DAY)) return true
  try {
    // Most show it soon: a file can have thousands of them.
    return [FEW + 1, MOST_DATES].some((most) => areTooClose(startsOf(event, most)))
  } catch {
    return true
  }
}

function areTooClose(starts: number[]): boolean {
  starts.sort((a, b) => a - b)
  return starts.some((time, index) => time - (starts[index - FEW] ?? Number.NEGATIVE_INFINITY) < FEW * HOUR)
}

/** How many times of a day a rule names. */
function timesNamed(rule: JsonObject): number {
  return TIMES.reduce((count, name) => count * (Array.isArray(rule[name]) ? rule[name].length : 1), 1)
}

function startsOf(event: JsonObject, limit: number): number[] {
  const start = stamp(localTime(event.start ?? event.due))
  const to = stamp(localTime(start).add({ years: AHEAD }))
  const regular = rulesOf(event).flatMap((rule) => ruleStarts(rule, start, { to, limit }))
  const changed = Object.entries(overridesOf(event)).flatMap(([date, patch]) =>
    patch.excluded === true ? [] : [patch.start ?? date],
  )
  return [...new Set([...regular, ...changed.filter(isLocalTime)])].map((time) => Date.parse(`${time}Z`))
}

/** Some servers tell one rule, others a list. */
export function rulesOf({ recurrenceRule, recurrenceRules }: JsonObject): JsonObject[] {
  return [recurrenceRule, recurrenceRules].flat().filter(object)
}
