import { RRuleTemporal } from 'rrule-temporal'
import { type JsonObject, object, whole } from './json.ts'

/** Which of a rule's dates are wanted; all but `limit` are times on the clock, "2031-03-05T08:00:00". */
interface RuleWindow {
  /** From this time on; the first date unless given. */
  from?: string
  /** Up to this time, and that too. */
  to?: string
  limit: number
  /** For a rule that excludes dates: the first start counts only where it fits. */
  excluding?: boolean
}

const FREQUENCIES = ['YEARLY', 'MONTHLY', 'WEEKLY', 'DAILY', 'HOURLY', 'MINUTELY', 'SECONDLY'] as const
/** A rule that never fits, such as 30 February, is given up after so many periods. */
const MOST_PERIODS = 100_000
/** Most times that are looked at, where a rule names many of each day: the periods alone do not tell how many. */
const MOST_TIMES = 500_000
const LONGEST_PERIOD = 366

/**
 * The starts of a series under a JSCalendar rule, oldest first, as times on the clock. The first start always counts,
 * even when it does not fit the rule. Clocks that change play no part: whoever places a time in a zone decides what
 * becomes of one that is skipped there. Throws for a rule that cannot be read or that never ends to search.
 */
export function ruleStarts(rule: JsonObject, start: string, { from, to, limit, excluding }: RuleWindow): string[] {
  if (from !== undefined && to !== undefined && (daysBetween(from, to) + LONGEST_PERIOD) * timesADay(rule) > MOST_TIMES)
    throw new RangeError('A rule with too many times a day.')
  const series = new RRuleTemporal({
    temporal: Temporal,
    freq: frequencyOf(rule),
    interval: whole(rule.interval, 1) ? rule.interval : 1,
    ...(whole(rule.count, 1) && { count: rule.count }),
    ...(typeof rule.until === 'string' && { until: onTheClock(rule.until) }),
    ...(typeof rule.firstDayOfWeek === 'string' && { wkst: rule.firstDayOfWeek.toUpperCase() }),
    ...(Array.isArray(rule.byDay) && { byDay: rule.byDay.filter(object).map(weekday) }),
    byMonth: numbers(rule.byMonth),
    byMonthDay: numbers(rule.byMonthDay),
    byYearDay: numbers(rule.byYearDay),
    byWeekNo: numbers(rule.byWeekNo),
    byHour: numbers(rule.byHour),
    byMinute: numbers(rule.byMinute),
    bySecond: numbers(rule.bySecond),
    bySetPos: numbers(rule.bySetPosition),
    dtstart: onTheClock(start),
    includeDtstart: !excluding,
    maxIterations: MOST_PERIODS,
  })
  const found =
    from === undefined
      ? series.all((date, index) => index < limit && (to === undefined || timeText(date) <= to))
      : series.between(onTheClock(from), onTheClock(to ?? '9999-12-31T23:59:59'), true)
  const starts = found.slice(0, limit).map(timeText)
  return to === undefined ? starts : starts.filter((time) => time <= to)
}

function timesADay({ byHour, byMinute, bySecond }: JsonObject): number {
  return [byHour, byMinute, bySecond].reduce<number>((times, all) => times * (numbers(all)?.length ?? 1), 1)
}

const daysBetween = (from: string, to: string) => Temporal.PlainDate.from(from).until(Temporal.PlainDate.from(to)).days

function frequencyOf({ frequency }: JsonObject) {
  const found = FREQUENCIES.find((name) => name.toLowerCase() === frequency)
  if (!found) throw new RangeError(`Unknown frequency ${String(frequency)}`)
  return found
}

function weekday({ day, nthOfPeriod }: JsonObject): string {
  return `${whole(nthOfPeriod, -366, 366) ? nthOfPeriod : ''}${String(day).toUpperCase()}`
}

/** Months are texts in JSCalendar. */
function numbers(value: unknown): number[] | undefined {
  return Array.isArray(value) && value.length > 0 ? value.map(Number) : undefined
}

const onTheClock = (time: string) => Temporal.PlainDateTime.from(time).toZonedDateTime('UTC')
const timeText = (date: Temporal.ZonedDateTime) => date.toPlainDateTime().toString({ smallestUnit: 'second' })
