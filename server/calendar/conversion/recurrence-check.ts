import { object, whole } from '../../../shared/lib/json.ts'
import { type Check, listOf, oneOf } from '../../../shared/lib/record.ts'
import { isLocalTime, LOCAL_TIME } from '../local-time.ts'
import { unfit } from './calendar-tree.ts'

const MOST_RULES = 16
const isFrequency = oneOf('yearly', 'monthly', 'weekly', 'daily', 'hourly', 'minutely', 'secondly')
const isWeekday = oneOf('mo', 'tu', 'we', 'th', 'fr', 'sa', 'su')

/** Which numbers select dates; the last column tells those that count from both ends and have no zeroth. */
const SELECTORS: [member: string, least: number, most: number, hasZero: boolean][] = [
  ['bySecond', 0, 60, true],
  ['byMinute', 0, 59, true],
  ['byHour', 0, 23, true],
  ['byMonthDay', -31, 31, false],
  ['byYearDay', -366, 366, false],
  ['byWeekNo', -53, 53, false],
  ['bySetPosition', -366, 366, false],
]

const isMonth: Check<string> = (value): value is string => /^([1-9]|1[0-2])L?$/.test(String(value))
const isDay: Check<object> = (value): value is object =>
  object(value) && isWeekday(value.day) && (value.nthOfPeriod === undefined || isPlace(value.nthOfPeriod))
const isPlace = (value: unknown) => whole(value, -53, 53) && value !== 0

/** Refuses repeat rules that say something which calendar files cannot. */
export function checkRecurrenceRules(rules: unknown): void {
  if (!Array.isArray(rules) || rules.length > MOST_RULES)
    throw unfit('Recurrence rules are invalid. Download a full backup instead.')
  rules.forEach(checkRule)
}

function checkRule(rule: unknown): void {
  if (!object(rule) || !isFrequency(rule.frequency)) throw unfit('A recurrence frequency is invalid.')
  const { count, interval, until, firstDayOfWeek, byMonth, byDay } = rule
  if ([count, interval].some((number) => number !== undefined && !whole(number, 1)))
    throw unfit('A recurrence count or interval is invalid.')
  if (until !== undefined) {
    if (!LOCAL_TIME.test(String(until)) || count !== undefined) throw unfit('A recurrence end is invalid.')
    if (!isLocalTime(until)) throw unfit('A recurrence end date is invalid.')
  }
  if (firstDayOfWeek !== undefined && !isWeekday(firstDayOfWeek)) throw unfit('The recurrence week start is invalid.')
  for (const [member, least, most, hasZero] of SELECTORS) {
    const isNumber: Check<number> = (value): value is number => whole(value, least, most) && (hasZero || value !== 0)
    if (rule[member] !== undefined && !isFilled(rule[member], isNumber, most - least + 1))
      throw unfit('A recurrence date selector is invalid.')
  }
  if (byMonth !== undefined && !isFilled(byMonth, isMonth, 24)) throw unfit('A recurrence month is invalid.')
  if (byDay !== undefined && !isFilled(byDay, isDay, 371)) throw unfit('A recurrence weekday is invalid.')
}

function isFilled<T>(value: unknown, check: Check<T>, most: number): boolean {
  return listOf(check, most)(value) && value.length > 0
}
