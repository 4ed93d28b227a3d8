import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { formatLocalTime, isLocalTime } from '../local-time.ts'

const WEEKDAYS = ['mo', 'tu', 'we', 'th', 'fr', 'sa', 'su']

/**
 * Returns the rule of a series that now starts at another time. If it contains the day of the old start, that is
 * replaced: otherwise the series would begin on a Wednesday and continue on Tuesdays. Several weekdays move together,
 * unless the new start is on one of them. So do the times of a rule that has its own, as for a medicine.
 */
export function moveRule(rule: JsonObject, from: string, to: string): JsonObject {
  const [before, after] = [Temporal.PlainDateTime.from(from), Temporal.PlainDateTime.from(to)]
  const moved = { ...rule, ...moveDays(rule, before, after), ...moveTimes(rule, before, after) }
  return { ...moved, ...moveEnd(rule, lastTime(rule, before), lastTime(moved, after)) }
}

/** Whether two rules are the same except for their end. */
export function differInEndAlone(rule: unknown, other: unknown): boolean {
  const [pattern, otherPattern] = [rule, other].map(
    (each) => isObject(each) && { interval: 1, ...each, count: null, until: null, '@type': null },
  )
  return same(pattern, otherPattern)
}

function moveDays(rule: JsonObject, before: Temporal.PlainDateTime, after: Temporal.PlainDateTime): JsonObject {
  const { frequency, byDay, byMonthDay, byMonth } = rule
  if (before.toPlainDate().equals(after.toPlainDate()) || isFilled(rule.bySetPosition)) return {}
  const isYearly = frequency === 'yearly'
  // A rule with months is only adapted if it is yearly and its only month is that of the old start.
  if (isFilled(byMonth) && !(isYearly && onlyItem(byMonth) === String(before.month))) return {}
  const month = isYearly && isFilled(byMonth) ? { byMonth: [String(after.month)] } : {}
  if (!isFilled(byDay) && !isFilled(byMonthDay)) return month
  if (!isFilled(byDay)) return Number(onlyItem(byMonthDay)) === before.day ? { ...month, byMonthDay: [after.day] } : {}
  if (isFilled(byMonthDay)) return {}

  const weekdays = Array.isArray(byDay) && byDay.every((each) => isObject(each) && !each.nthOfPeriod) ? byDay : []
  if (weekdays.length > 1) return { ...month, ...moveWeekdays(weekdays, before, after) }
  const weekday = Array.isArray(byDay) && byDay.length === 1 ? byDay[0] : undefined
  if (!isObject(weekday) || weekday.day !== WEEKDAYS[before.dayOfWeek - 1]) return {}
  const day = { ...weekday, day: WEEKDAYS[after.dayOfWeek - 1] }
  const { nthOfPeriod } = weekday
  if (!nthOfPeriod) return { ...month, byDay: [day] }
  const isOfMonth = frequency === 'monthly' || isFilled(byMonth)
  if (!isOfMonth || !nthInMonth(before).includes(Number(nthOfPeriod))) return {}
  const [first, last] = nthInMonth(after)
  // Not every month has a fifth Tuesday.
  const nth = Number(nthOfPeriod) > 0 ? (first < 5 ? first : last) : last > -5 ? last : first
  return { ...month, byDay: [{ ...day, nthOfPeriod: nth }] }
}

function moveWeekdays(byDay: JsonObject[], before: Temporal.PlainDateTime, after: Temporal.PlainDateTime): JsonObject {
  const has = (time: Temporal.PlainDateTime) => byDay.some(({ day }) => day === WEEKDAYS[time.dayOfWeek - 1])
  if (!has(before) || has(after)) return {}
  const days = after.dayOfWeek - before.dayOfWeek + 7
  return { byDay: byDay.map((each) => ({ ...each, day: WEEKDAYS[(WEEKDAYS.indexOf(String(each.day)) + days) % 7] })) }
}

function moveTimes({ byHour, byMinute }: JsonObject, before: Temporal.PlainDateTime, after: Temporal.PlainDateTime) {
  const move = (values: unknown, from: number, to: number, range: number) =>
    Array.isArray(values) && values.includes(from) && !values.includes(to)
      ? values.map((value) => (Number(value) + to - from + range) % range)
      : values
  return {
    ...(isFilled(byHour) && { byHour: move(byHour, before.hour, after.hour, 24) }),
    ...(isFilled(byMinute) && { byMinute: move(byMinute, before.minute, after.minute, 60) }),
  }
}

/** Returns the last occurrence on the day of a start. */
function lastTime({ byHour, byMinute }: JsonObject, start: Temporal.PlainDateTime): Temporal.PlainDateTime {
  const last = (values: unknown, own: number) => (Array.isArray(values) ? Math.max(own, ...values.map(Number)) : own)
  return start.with({ hour: last(byHour, start.hour), minute: last(byMinute, start.minute) })
}

/** Moves the end of the rule with the series, so that the last occurrence isn't after it. */
function moveEnd({ until }: JsonObject, before: Temporal.PlainDateTime, after: Temporal.PlainDateTime): JsonObject {
  if (!isLocalTime(until)) return {}
  const end = Temporal.PlainDateTime.from(until).add(before.toPlainDate().until(after.toPlainDate()))
  const [oldLast, newLast] = [before, after].map((time) => end.withPlainTime(time.toPlainTime())) as [
    typeof end,
    typeof end,
  ]
  const wouldExcludeLast =
    Temporal.PlainDateTime.compare(oldLast, end) <= 0 && Temporal.PlainDateTime.compare(end, newLast) < 0
  return { until: formatLocalTime(wouldExcludeLast ? newLast : end) }
}

/** The position of a day among the same weekdays of its month, counted from the beginning and from the end. */
function nthInMonth({ day, daysInMonth }: Temporal.PlainDateTime): [first: number, last: number] {
  return [Math.ceil(day / 7), -Math.ceil((daysInMonth - day + 1) / 7)]
}

const isFilled = (list: unknown) => Array.isArray(list) && list.length > 0
const onlyItem = (list: unknown) => (Array.isArray(list) && list.length === 1 ? String(list[0]) : undefined)
