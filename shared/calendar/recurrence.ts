import { isObject, isWholeNumber, type JsonObject } from '../lib/json.ts'

/** Selects some of the starts of a series. `from` and `to` are local times, "2031-03-05T08:00:00". */
interface RuleWindow {
  /** Defaults to the first start. */
  from?: string
  /** Inclusive. */
  to?: string
  limit: number
  /** For an exclusion rule: the first start counts only if it matches the rule. */
  excluding?: boolean
}

/** The frequencies that are higher than daily, with the length of their periods in seconds. */
const SHORT_PERIODS = new Map([
  ['hourly', 3600],
  ['minutely', 60],
  ['secondly', 1],
])
const DAY = 86_400
const WEEKDAYS = ['su', 'mo', 'tu', 'we', 'th', 'fr', 'sa']
const LAST_TIME = '9999-12-31T23:59:59'
/**
 * The number of days and times that are checked for one rule, which takes a few hundredths of a second. Outsiders write
 * the rules of invitations, and a rule can match every second, or a day that never comes.
 */
const MAX_STEPS = 50_000

/**
 * Returns the starts of a series with a JSCalendar rule, oldest first, as local times. The first start counts even if
 * it doesn't match the rule, except with `excluding`. Time zones are ignored, so a time may be one that is skipped when
 * clocks go forward. Throws if the rule is invalid or takes too long to evaluate.
 */
export function ruleStarts(rule: JsonObject, start: string, { from, to, limit, excluding }: RuleWindow): string[] {
  const first = toSeconds(start)
  const earliest = from === undefined ? first : Math.max(first, toSeconds(from))
  const until = typeof rule.until === 'string' ? toSeconds(rule.until) : Number.POSITIVE_INFINITY
  const latest = Math.min(until, toSeconds(to ?? LAST_TIME))
  let remaining = isWholeNumber(rule.count, 1) ? rule.count : Number.POSITIVE_INFINITY
  const starts: number[] = []
  const add = (time: number) => {
    if (time >= earliest) starts.push(time)
    return --remaining > 0 && starts.length < limit
  }
  if (limit < 1 || first > latest) return []
  if (!excluding && !add(first)) return starts.map(toLocalTime)
  // If the rule has a `count`, counting has to begin at the first start.
  const since = remaining === Number.POSITIVE_INFINITY ? earliest : first
  for (const time of matchingTimes(rule, first, [since, latest])) {
    if (time > latest) break
    if ((time > first || (excluding && time === first)) && !add(time)) break
  }
  return starts.map(toLocalTime)
}

type Span = [since: number, latest: number]

/** The times that match a rule, in order. Some may be before the span. */
function matchingTimes(rule: JsonObject, first: number, span: Span): Iterable<number> {
  const interval = isWholeNumber(rule.interval, 1) ? rule.interval : 1
  let steps = 0
  const countStep = () => {
    if (++steps > MAX_STEPS) throw new RangeError('This rule takes too long to evaluate.')
  }
  const series = { rule, first, interval, countStep, daysToMatch: cachingLast(dayMatcher(rule, first)) }
  const unit = SHORT_PERIODS.get(String(rule.frequency))
  return unit === undefined ? timesOfDays(series, span) : timesOfUnits(series, unit, span)
}

interface Series {
  rule: JsonObject
  first: number
  interval: number
  countStep: () => void
  /** How many days to skip from this day to the next that may match; 0 if this one matches. */
  daysToMatch: (day: number) => number
}

/** Yields the times of a rule that repeats daily or less often. */
function* timesOfDays({ rule, first, interval, countStep, daysToMatch }: Series, [since, latest]: Span) {
  const { indexOf, firstDay } = periods(rule)
  const times = timesWithin(rule, first, DAY)
  const positionsOf = positionSelector(rule)
  const start = indexOf(dayOf(first))
  const skipped = Math.floor((indexOf(dayOf(since)) - start) / interval) * interval
  for (let period = start + skipped; firstDay(period) * DAY <= latest; period += interval) {
    const days: number[] = []
    const end = firstDay(period + 1)
    for (let day = firstDay(period); day < end; day += daysToMatch(day) || 1) {
      countStep()
      if (daysToMatch(day) === 0) days.push(day)
    }
    const count = days.length * times.length
    for (const index of positionsOf(count)) {
      countStep()
      yield days[Math.floor(index / times.length)]! * DAY + times[index % times.length]!
    }
  }
}

/** Yields the times of a rule that repeats hourly or more often. */
function* timesOfUnits({ rule, first, interval, countStep, daysToMatch }: Series, unit: number, [since, latest]: Span) {
  const [hours, minutes, seconds] = [rule.byHour, rule.byMinute, rule.bySecond].map(numbers)
  const start = Math.floor(first / unit)
  const next = (time: number) => start + Math.ceil((time / unit - start) / interval) * interval
  const times = timesWithin(rule, first, unit)
  const positions = [...positionSelector(rule)(times.length)]
  /** The next time that may match; undefined if this one matches. */
  const skippedTo = (time: number) => {
    const days = daysToMatch(dayOf(time))
    if (days > 0) return (dayOf(time) + days) * DAY
    const [hour, minute, second] = timeOfDay(time)
    if (hours && !hours.includes(hour)) return (Math.floor(time / 3600) + 1) * 3600
    if (unit < 3600 && minutes && !minutes.includes(minute)) return (Math.floor(time / 60) + 1) * 60
    return unit === 1 && seconds && !seconds.includes(second) ? time + 1 : undefined
  }
  for (let period = next(Math.floor(since / unit) * unit); period * unit <= latest; ) {
    countStep()
    const later = skippedTo(period * unit)
    if (later !== undefined) {
      period = next(later)
      continue
    }
    for (const index of positions) {
      countStep()
      yield period * unit + times[index]!
    }
    period += interval
  }
}

/**
 * The times within a day, an hour or a minute that match a rule, in seconds. What the rule leaves open is taken from
 * the first start.
 */
function timesWithin({ byHour, byMinute, bySecond }: JsonObject, first: number, unit: number): number[] {
  const firstTime = timeOfDay(first)
  const [hours, minutes, seconds] = [byHour, byMinute, bySecond].map((allowed, index) => {
    const values = new Set(numbers(allowed) ?? [firstTime[index]!])
    return [...values].filter((number) => number < 60).sort((a, b) => a - b)
  }) as [number[], number[], number[]]
  const inMinutes = unit < 3600 ? [0] : minutes.map((minute) => minute * 60)
  const inHours = unit < DAY ? [0] : hours.map((hour) => hour * 3600)
  const inSeconds = unit < 60 ? [0] : seconds
  return inHours.flatMap((hour) => inMinutes.flatMap((minute) => inSeconds.map((second) => hour + minute + second)))
}

/** Returns a function that selects some of the times in a period (`bySetPosition`), as indexes. */
function positionSelector({ bySetPosition }: JsonObject): (count: number) => Iterable<number> {
  const positions = numbers(bySetPosition)
  if (!positions) return (count) => Array(count).keys()
  return cachingLast((count) => {
    const indexes = new Set(positions.map((position) => (position > 0 ? position - 1 : count + position)))
    return [...indexes].filter((index) => index >= 0 && index < count).sort((a, b) => a - b)
  })
}

/** Caches the last result of a function that is often called several times with the same argument. */
function cachingLast<Result>(compute: (argument: number) => Result): (argument: number) => Result {
  let last: { argument: number; result: Result } | undefined
  return (argument) => {
    if (last?.argument !== argument) last = { argument, result: compute(argument) }
    return last.result
  }
}

/** Numbers the years, months, weeks or days by which a rule repeats. */
function periods(rule: JsonObject): { indexOf: (day: number) => number; firstDay: (index: number) => number } {
  const monthOf = (day: number) => dateOf(day).year * 12 + dateOf(day).month - 1
  switch (rule.frequency) {
    case 'yearly':
      return { indexOf: (day) => dateOf(day).year, firstDay: (year) => firstOfMonth(year, 0) }
    case 'monthly':
      return { indexOf: monthOf, firstDay: (month) => firstOfMonth(0, month) }
    case 'weekly': {
      // Day 0 was a Thursday.
      const offset = weekStart(rule) - 4
      return { indexOf: (day) => Math.floor((day - offset) / 7), firstDay: (week) => week * 7 + offset }
    }
    case 'daily':
      return { indexOf: (day) => day, firstDay: (day) => day }
    default:
      throw new RangeError(`Unknown frequency ${String(rule.frequency)}`)
  }
}

/** Returns `daysToMatch` for a rule. What the rule leaves open is taken from the first start. */
function dayMatcher(rule: JsonObject, first: number): (day: number) => number {
  const firstDate = dateOf(dayOf(first))
  const isYearly = rule.frequency === 'yearly'
  const isYearlyOrMonthly = isYearly || rule.frequency === 'monthly'
  const [monthDays, yearDays, weeks] = [rule.byMonthDay, rule.byYearDay, rule.byWeekNo].map(numberSet)
  const needsWeekday = isYearly ? weeks && !monthDays && !yearDays : rule.frequency === 'weekly'
  const weekdays = weekdayPositions(rule.byDay) ?? (needsWeekday ? new Map([[firstDate.weekday, EVERY]]) : undefined)
  const needsDay = isYearlyOrMonthly && !monthDays && !yearDays && !weeks && !weekdays
  const months = numberSet(rule.byMonth) ?? (isYearly && needsDay ? new Set([firstDate.month]) : undefined)
  const fits = (day: number, date: CalendarDate) => {
    const { monthDay, monthLength, yearDay, yearLength, weekday } = date
    if (monthDays && !monthDays.has(monthDay) && !monthDays.has(monthDay - monthLength - 1)) return false
    if (yearDays && !yearDays.has(yearDay) && !yearDays.has(yearDay - yearLength - 1)) return false
    if (weeks && !weekNumbers(day, weekStart(rule)).some((week) => weeks.has(week))) return false
    const positions = weekdays ? weekdays.get(weekday) : EVERY
    if (!positions || positions.has(ANY) || !isYearlyOrMonthly) return positions !== undefined
    const [position, length] = isYearly && !months ? [yearDay, yearLength] : [monthDay, monthLength]
    return positions.has(Math.ceil(position / 7)) || positions.has(-Math.ceil((length - position + 1) / 7))
  }
  return (day) => {
    const date = dateOf(day)
    const daysToNextMonth = date.monthLength - date.monthDay + 1
    if (months && !months.has(date.month)) return daysToNextMonth
    if (!needsDay) return fits(day, date) ? 0 : 1
    return firstDate.monthDay < date.monthDay ? daysToNextMonth : firstDate.monthDay - date.monthDay
  }
}

const ANY = 0
const EVERY = new Set([ANY])

/** For each weekday in a rule, its positions in the month or year, such as the last Friday. */
function weekdayPositions(byDay: unknown): Map<number, Set<number>> | undefined {
  if (!Array.isArray(byDay) || byDay.length === 0) return undefined
  const positions = new Map<number, Set<number>>()
  for (const { day, nthOfPeriod } of byDay.filter(isObject)) {
    const weekday = WEEKDAYS.indexOf(String(day).toLowerCase())
    const position = isWholeNumber(nthOfPeriod, -366, 366) ? nthOfPeriod : ANY
    positions.set(weekday, (positions.get(weekday) ?? new Set()).add(position))
  }
  return positions
}

/** The number of days before each month, except in leap years. */
const DAYS_BEFORE = [0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365]

type CalendarDate = ReturnType<typeof dateOf>

function dateOf(day: number) {
  const date = new Date(day * DAY * 1000)
  const year = date.getUTCFullYear()
  const month = date.getUTCMonth()
  const monthDay = date.getUTCDate()
  const leapDay = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 1 : 0
  return {
    year,
    month: month + 1,
    monthDay,
    monthLength: DAYS_BEFORE[month + 1]! - DAYS_BEFORE[month]! + (month === 1 ? leapDay : 0),
    yearDay: DAYS_BEFORE[month]! + monthDay + (month > 1 ? leapDay : 0),
    yearLength: 365 + leapDay,
    weekday: date.getUTCDay(),
  }
}

/**
 * The number of the week of a day, counted from the start of the year and from its end. Week 1 is the first with at
 * least four days in the year.
 */
function weekNumbers(day: number, begin: number): [number, number] {
  const middle = day - ((dateOf(day).weekday - begin + 7) % 7) + 3
  const { yearDay, yearLength } = dateOf(middle)
  return [Math.ceil(yearDay / 7), -Math.floor((yearLength - yearDay) / 7) - 1]
}

/** Monday, unless the rule says otherwise. */
function weekStart({ firstDayOfWeek }: JsonObject): number {
  const weekday = WEEKDAYS.indexOf(String(firstDayOfWeek).toLowerCase())
  return weekday === -1 ? 1 : weekday
}

function numberSet(value: unknown): Set<number> | undefined {
  const allowed = numbers(value)
  return allowed && new Set(allowed)
}

/** Months are strings in JSCalendar. */
function numbers(value: unknown): number[] | undefined {
  return Array.isArray(value) && value.length > 0 ? value.map(Number) : undefined
}

const dayOf = (time: number) => Math.floor(time / DAY)

/** The hour, minute and second of a time, which is negative before 1970. */
function timeOfDay(time: number): [hour: number, minute: number, second: number] {
  const seconds = time - dayOf(time) * DAY
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
}

const firstOfMonth = (year: number, month: number) => new Date(0).setUTCFullYear(year, month, 1) / 1000 / DAY

function toSeconds(time: string): number {
  const seconds = Date.parse(time.length === 10 ? `${time}T00:00:00Z` : `${time}Z`) / 1000
  if (Number.isNaN(seconds)) throw new RangeError(`Not a local time: ${time}`)
  return seconds
}

const toLocalTime = (time: number) => new Date(time * 1000).toISOString().slice(0, 19)
