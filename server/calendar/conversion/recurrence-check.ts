/*
 * Validates the recurrence rules of an entry before they are written to a calendar file, and
 * throws a `notExportable` error at the first member that doesn't fit. Rules pass one by one
 * through `checkRule`, which tests the scalar members first and then the lists. Nothing is
 * returned or changed, so callers rely on the absence of an error.
 */
import { isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { type Check, listOf, oneOf } from '../../../shared/lib/record.ts'
import { isLocalTime, LOCAL_TIME } from '../local-time.ts'
import { notExportable } from './check-tree.ts'

const MAX_RULES = 16
const isFrequency = oneOf('yearly', 'monthly', 'weekly', 'daily', 'hourly', 'minutely', 'secondly')
const isWeekday = oneOf('mo', 'tu', 'we', 'th', 'fr', 'sa', 'su')

/** The allowed numbers of each selector. Those that count from both ends have no zero. */
const SELECTORS: [member: string, min: number, max: number, hasZero: boolean][] = [
  ['bySecond', 0, 60, true],
  ['byMinute', 0, 59, true],
  ['byHour', 0, 23, true],
  ['byMonthDay', -31, 31, false],
  ['byYearDay', -366, 366, false],
  ['byWeekNo', -53, 53, false],
  ['bySetPosition', -366, 366, false],
]

/**
 * Accepts "1" to "12", each also with an "L" behind it, so there are 24 different texts, which is
 * also the longest list that `byMonth` may have.
 */
const isMonth: Check<string> = (value): value is string => /^([1-9]|1[0-2])L?$/.test(String(value))
const isDay: Check<object> = (value): value is object =>
  isObject(value) && isWeekday(value.day) && (value.nthOfPeriod === undefined || isNthOfPeriod(value.nthOfPeriod))
const isNthOfPeriod = (value: unknown) => isWholeNumber(value, -53, 53) && value !== 0

/** Rejects recurrence rules that can't be written in calendar files. */
export function checkRecurrenceRules(rules: unknown): void {
  if (!Array.isArray(rules) || rules.length > MAX_RULES)
    throw notExportable('Recurrence rules are invalid. Download a full backup instead.')
  rules.forEach(checkRule)
}

function checkRule(rule: unknown): void {
  if (!isObject(rule) || !isFrequency(rule.frequency)) throw notExportable('A recurrence frequency is invalid.')
  const { count, interval, until, firstDayOfWeek, byMonth, byDay } = rule
  if ([count, interval].some((number) => number !== undefined && !isWholeNumber(number, 1)))
    throw notExportable('A recurrence count or interval is invalid.')
  if (until !== undefined) {
    // An end date and a count exclude each other in iCalendar, so a rule with both is refused.
    if (!LOCAL_TIME.test(String(until)) || count !== undefined) throw notExportable('A recurrence end is invalid.')
    if (!isLocalTime(until)) throw notExportable('A recurrence end date is invalid.')
  }
  if (firstDayOfWeek !== undefined && !isWeekday(firstDayOfWeek))
    throw notExportable('The recurrence week start is invalid.')
  for (const [member, min, max, hasZero] of SELECTORS) {
    const isNumber: Check<number> = (value): value is number =>
      isWholeNumber(value, min, max) && (hasZero || value !== 0)
    // The list may be as long as its range: `byHour` from 0 to 23 allows 24 numbers.
    if (rule[member] !== undefined && !isFilledList(rule[member], isNumber, max - min + 1))
      throw notExportable('A recurrence date selector is invalid.')
  }
  if (byMonth !== undefined && !isFilledList(byMonth, isMonth, 24))
    throw notExportable('A recurrence month is invalid.')
  if (byDay !== undefined && !isFilledList(byDay, isDay, 371)) throw notExportable('A recurrence weekday is invalid.')
}

/**
 * An empty list is refused as well, since a selector without values can't be written. Leaving the
 * member out is fine.
 */
function isFilledList<T>(value: unknown, check: Check<T>, max: number): boolean {
  return listOf(check, max)(value) && value.length > 0
}
