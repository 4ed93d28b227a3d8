import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { isLocalTime, stamp } from '../local-time.ts'

const WEEKDAYS = ['mo', 'tu', 'we', 'th', 'fr', 'sa', 'su']

/**
 * The rule of a series that now starts at another time. One that names the day of the old start takes the new one: else
 * the series would begin on a Wednesday and go on every Tuesday. Several weekdays move together, unless the new start is
 * one of them.
 */
export function movedRule(rule: JsonObject, from: string, to: string): JsonObject {
  const [before, after] = [Temporal.PlainDateTime.from(from), Temporal.PlainDateTime.from(to)]
  return { ...rule, ...movedDays(rule, before, after), ...movedEnd(rule, before, after) }
}

/** Whether two rules give the same dates, but for where they end. */
export function differInEndAlone(rule: unknown, other: unknown): boolean {
  const [pattern, otherPattern] = [rule, other].map(
    (each) => object(each) && { interval: 1, ...each, count: null, until: null, '@type': null },
  )
  return same(pattern, otherPattern)
}

function movedDays(rule: JsonObject, before: Temporal.PlainDateTime, after: Temporal.PlainDateTime): JsonObject {
  const { frequency, byDay, byMonthDay, byMonth } = rule
  if (before.toPlainDate().equals(after.toPlainDate()) || filled(rule.bySetPosition)) return {}
  const isYearly = frequency === 'yearly'
  // Months narrow a rule of weeks or days down, and say when a yearly one is.
  if (filled(byMonth) && !(isYearly && only(byMonth) === String(before.month))) return {}
  const month = isYearly && filled(byMonth) ? { byMonth: [String(after.month)] } : {}
  if (!filled(byDay) && !filled(byMonthDay)) return month
  if (!filled(byDay)) return Number(only(byMonthDay)) === before.day ? { ...month, byMonthDay: [after.day] } : {}
  if (filled(byMonthDay)) return {}

  const weekdays = Array.isArray(byDay) && byDay.every((each) => object(each) && !each.nthOfPeriod) ? byDay : []
  if (weekdays.length > 1) return { ...month, ...movedWeekdays(weekdays, before, after) }
  const named = Array.isArray(byDay) && byDay.length === 1 ? byDay[0] : undefined
  if (!object(named) || named.day !== WEEKDAYS[before.dayOfWeek - 1]) return {}
  const day = { ...named, day: WEEKDAYS[after.dayOfWeek - 1] }
  const { nthOfPeriod } = named
  if (!nthOfPeriod) return { ...month, byDay: [day] }
  const isOfMonth = frequency === 'monthly' || filled(byMonth)
  if (!isOfMonth || !weeksOfMonth(before).includes(Number(nthOfPeriod))) return {}
  const [first, last] = weeksOfMonth(after)
  // Not every month has a fifth one.
  const counted = Number(nthOfPeriod) > 0 ? (first < 5 ? first : last) : last > -5 ? last : first
  return { ...month, byDay: [{ ...day, nthOfPeriod: counted }] }
}

function movedWeekdays(byDay: JsonObject[], before: Temporal.PlainDateTime, after: Temporal.PlainDateTime): JsonObject {
  const has = (time: Temporal.PlainDateTime) => byDay.some(({ day }) => day === WEEKDAYS[time.dayOfWeek - 1])
  if (!has(before) || has(after)) return {}
  const days = after.dayOfWeek - before.dayOfWeek + 7
  return { byDay: byDay.map((each) => ({ ...each, day: WEEKDAYS[(WEEKDAYS.indexOf(String(each.day)) + days) % 7] })) }
}

/** The end moves along: on later days, or later in the day, the last date of the series would lie beyond it. */
function movedEnd({ until }: JsonObject, before: Temporal.PlainDateTime, after: Temporal.PlainDateTime): JsonObject {
  if (!isLocalTime(until)) return {}
  const end = Temporal.PlainDateTime.from(until).add(before.toPlainDate().until(after.toPlainDate()))
  const [old, now] = [before, after].map((time) => end.withPlainTime(time.toPlainTime())) as [typeof end, typeof end]
  const isCut = Temporal.PlainDateTime.compare(old, end) <= 0 && Temporal.PlainDateTime.compare(end, now) < 0
  return { until: stamp(isCut ? now : end) }
}

/** Which of its weekday's dates in the month this one is, counted from the first and from the last. */
function weeksOfMonth({ day, daysInMonth }: Temporal.PlainDateTime): [first: number, last: number] {
  return [Math.ceil(day / 7), -Math.ceil((daysInMonth - day + 1) / 7)]
}

const filled = (list: unknown) => Array.isArray(list) && list.length > 0
const only = (list: unknown) => (Array.isArray(list) && list.length === 1 ? String(list[0]) : undefined)
