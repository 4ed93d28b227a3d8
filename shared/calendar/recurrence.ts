import { type JsonObject, object, whole } from '../lib/json.ts'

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

/** How long a period of the frequent rules is, in seconds. */
const SHORT_PERIODS = new Map([
  ['hourly', 3600],
  ['minutely', 60],
  ['secondly', 1],
])
const DAY = 86_400
const WEEKDAYS = ['su', 'mo', 'tu', 'we', 'th', 'fr', 'sa']
const LAST_TIME = '9999-12-31T23:59:59'
/**
 * Days and times that are looked at for one answer, some hundredths of a second. Whoever sends an invitation writes its
 * rule, and a rule can name every second, or a day that never comes.
 */
const MOST_LOOKS = 50_000

/**
 * The starts of a series under a JSCalendar rule, oldest first, as times on the clock. The first start always counts,
 * even when it does not fit the rule. Clocks that change play no part: whoever places a time in a zone decides what
 * becomes of one that is skipped there. Throws for a rule that cannot be read or that takes too long to follow.
 */
export function ruleStarts(rule: JsonObject, start: string, { from, to, limit, excluding }: RuleWindow): string[] {
  const first = secondsOf(start)
  const earliest = from === undefined ? first : Math.max(first, secondsOf(from))
  const until = typeof rule.until === 'string' ? secondsOf(rule.until) : Number.POSITIVE_INFINITY
  const latest = Math.min(until, secondsOf(to ?? LAST_TIME))
  let left = whole(rule.count, 1) ? rule.count : Number.POSITIVE_INFINITY
  const found: number[] = []
  const take = (time: number) => {
    if (time >= earliest) found.push(time)
    return --left > 0 && found.length < limit
  }
  if (limit < 1 || first > latest) return []
  if (!excluding && !take(first)) return found.map(textOf)
  // Whoever counts dates has to begin with the first.
  const since = left === Number.POSITIVE_INFINITY ? earliest : first
  for (const time of fittingTimes(rule, first, [since, latest])) {
    if (time > latest) break
    if ((time > first || (excluding && time === first)) && !take(time)) break
  }
  return found.map(textOf)
}

type Span = [since: number, latest: number]

/** Times that fit a rule, in order; some may lie before the span. */
function fittingTimes(rule: JsonObject, first: number, span: Span): Iterable<number> {
  const interval = whole(rule.interval, 1) ? rule.interval : 1
  let looks = 0
  const look = () => {
    if (++looks > MOST_LOOKS) throw new RangeError('This rule takes too long to follow.')
  }
  const series = { rule, first, interval, look, missing: remembered(daysMissing(rule, first)) }
  const unit = SHORT_PERIODS.get(String(rule.frequency))
  return unit === undefined ? timesOfDays(series, span) : timesOfUnits(series, unit, span)
}

interface Series {
  rule: JsonObject
  first: number
  interval: number
  look: () => void
  /** How many days after this one may be the next that fits; none when it fits itself. */
  missing: (day: number) => number
}

/** A year, a month, a week or a day at a time. */
function* timesOfDays({ rule, first, interval, look, missing }: Series, [since, latest]: Span) {
  const { indexOf, firstDay } = periods(rule)
  const times = timesWithin(rule, first, DAY)
  const placesOf = placesAmong(rule)
  const start = indexOf(dayOf(first))
  const skipped = Math.floor((indexOf(dayOf(since)) - start) / interval) * interval
  for (let period = start + skipped; firstDay(period) * DAY <= latest; period += interval) {
    const days: number[] = []
    const end = firstDay(period + 1)
    for (let day = firstDay(period); day < end; day += missing(day) || 1) {
      look()
      if (missing(day) === 0) days.push(day)
    }
    const count = days.length * times.length
    for (const index of placesOf(count)) {
      look()
      yield days[Math.floor(index / times.length)]! * DAY + times[index % times.length]!
    }
  }
}

/** An hour, a minute or a second at a time. */
function* timesOfUnits({ rule, first, interval, look, missing }: Series, unit: number, [since, latest]: Span) {
  const [hours, minutes, seconds] = [rule.byHour, rule.byMinute, rule.bySecond].map(numbers)
  const start = Math.floor(first / unit)
  const next = (time: number) => start + Math.ceil((time / unit - start) / interval) * interval
  const times = timesWithin(rule, first, unit)
  const places = [...placesAmong(rule)(times.length)]
  /** Where to go on when a time does not fit: nothing before then does. */
  const skippedTo = (time: number) => {
    const days = missing(dayOf(time))
    if (days > 0) return (dayOf(time) + days) * DAY
    const [hour, minute, second] = clockOf(time)
    if (hours && !hours.includes(hour)) return (Math.floor(time / 3600) + 1) * 3600
    if (unit < 3600 && minutes && !minutes.includes(minute)) return (Math.floor(time / 60) + 1) * 60
    return unit === 1 && seconds && !seconds.includes(second) ? time + 1 : undefined
  }
  for (let period = next(Math.floor(since / unit) * unit); period * unit <= latest; ) {
    look()
    const later = skippedTo(period * unit)
    if (later !== undefined) {
      period = next(later)
      continue
    }
    for (const index of places) {
      look()
      yield period * unit + times[index]!
    }
    period += interval
  }
}

/** The times of a day, an hour or a minute that a rule names, in seconds; where it names none, that of the first start. */
function timesWithin({ byHour, byMinute, bySecond }: JsonObject, first: number, unit: number): number[] {
  const own = clockOf(first)
  const [hours, minutes, seconds] = [byHour, byMinute, bySecond].map((named, index) => {
    const found = new Set(numbers(named) ?? [own[index]!])
    return [...found].filter((number) => number < 60).sort((a, b) => a - b)
  }) as [number[], number[], number[]]
  const inMinutes = unit < 3600 ? [0] : minutes.map((minute) => minute * 60)
  const inHours = unit < DAY ? [0] : hours.map((hour) => hour * 3600)
  const inSeconds = unit < 60 ? [0] : seconds
  return inHours.flatMap((hour) => inMinutes.flatMap((minute) => inSeconds.map((second) => hour + minute + second)))
}

/** Tells which of so many times within a period count, as indexes. */
function placesAmong({ bySetPosition }: JsonObject): (count: number) => Iterable<number> {
  const named = numbers(bySetPosition)
  if (!named) return (count) => Array(count).keys()
  return remembered((count) => {
    const indexes = new Set(named.map((place) => (place > 0 ? place - 1 : count + place)))
    return [...indexes].filter((index) => index >= 0 && index < count).sort((a, b) => a - b)
  })
}

/** Often the same is asked many times, one after the other. */
function remembered<Answer>(ask: (about: number) => Answer): (about: number) => Answer {
  let last: { about: number; answer: Answer } | undefined
  return (about) => {
    if (last?.about !== about) last = { about, answer: ask(about) }
    return last.answer
  }
}

/** Years, months, weeks or days, numbered, with the day on which each begins. */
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

/** What a rule says of days; what it does not say follows from the first start. */
function daysMissing(rule: JsonObject, first: number): (day: number) => number {
  const [months, monthDays, yearDays, weeks] = [rule.byMonth, rule.byMonthDay, rule.byYearDay, rule.byWeekNo].map(
    (named) => numbers(named) && new Set(numbers(named)),
  )
  const weekdays = placesOfWeekdays(rule.byDay)
  const own = dateOf(dayOf(first))
  const isYearly = rule.frequency === 'yearly'
  const isLong = isYearly || rule.frequency === 'monthly'
  const isOwnDay = isLong && !monthDays && !yearDays && !weeks && !weekdays
  const isOwnMonth = isYearly && isOwnDay && !months
  const isOwnWeekday = (isYearly ? weeks && !monthDays && !yearDays : rule.frequency === 'weekly') && !weekdays
  const fits = (day: number, date: CalendarDate) => {
    const { monthDay, monthLength, yearDay, yearLength, weekday } = date
    if (isOwnWeekday && weekday !== own.weekday) return false
    if (monthDays && !monthDays.has(monthDay) && !monthDays.has(monthDay - monthLength - 1)) return false
    if (yearDays && !yearDays.has(yearDay) && !yearDays.has(yearDay - yearLength - 1)) return false
    if (weeks && !weekNumbers(day, weekStart(rule)).some((week) => weeks.has(week))) return false
    const places = weekdays ? weekdays.get(weekday) : EVERY
    if (!places || places.has(ANY) || !isLong) return places !== undefined
    const [place, length] = isYearly && !months ? [yearDay, yearLength] : [monthDay, monthLength]
    return places.has(Math.ceil(place / 7)) || places.has(-Math.ceil((length - place + 1) / 7))
  }
  return (day) => {
    const date = dateOf(day)
    const untilNextMonth = date.monthLength - date.monthDay + 1
    if (months ? !months.has(date.month) : isOwnMonth && date.month !== own.month) return untilNextMonth
    if (!isOwnDay) return fits(day, date) ? 0 : 1
    return own.monthDay < date.monthDay ? untilNextMonth : own.monthDay - date.monthDay
  }
}

const ANY = 0
const EVERY = new Set([ANY])

/** Which of the Mondays, Tuesdays … of a month or a year a rule names. */
function placesOfWeekdays(byDay: unknown): Map<number, Set<number>> | undefined {
  if (!Array.isArray(byDay) || byDay.length === 0) return undefined
  const places = new Map<number, Set<number>>()
  for (const { day, nthOfPeriod } of byDay.filter(object)) {
    const weekday = WEEKDAYS.indexOf(String(day).toLowerCase())
    const place = whole(nthOfPeriod, -366, 366) ? nthOfPeriod : ANY
    places.set(weekday, (places.get(weekday) ?? new Set()).add(place))
  }
  return places
}

/** Days of a common year before each month. */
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

/** The number of a day's week, counted from the begin of the year and from its end. Week 1 has most of its days in it. */
function weekNumbers(day: number, begin: number): [number, number] {
  const middle = day - ((dateOf(day).weekday - begin + 7) % 7) + 3
  const { yearDay, yearLength } = dateOf(middle)
  return [Math.ceil(yearDay / 7), -Math.floor((yearLength - yearDay) / 7) - 1]
}

/** Monday, unless the rule says otherwise. */
function weekStart({ firstDayOfWeek }: JsonObject): number {
  const named = WEEKDAYS.indexOf(String(firstDayOfWeek).toLowerCase())
  return named === -1 ? 1 : named
}

/** Months are texts in JSCalendar. */
function numbers(value: unknown): number[] | undefined {
  return Array.isArray(value) && value.length > 0 ? value.map(Number) : undefined
}

const dayOf = (time: number) => Math.floor(time / DAY)

/** The hour, the minute and the second of a time, which is below zero before 1970. */
function clockOf(time: number): [hour: number, minute: number, second: number] {
  const seconds = time - dayOf(time) * DAY
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
}

const firstOfMonth = (year: number, month: number) => new Date(0).setUTCFullYear(year, month, 1) / 1000 / DAY

function secondsOf(time: string): number {
  const seconds = Date.parse(time.length === 10 ? `${time}T00:00:00Z` : `${time}Z`) / 1000
  if (Number.isNaN(seconds)) throw new RangeError(`Not a time on the clock: ${time}`)
  return seconds
}

const textOf = (time: number) => new Date(time * 1000).toISOString().slice(0, 19)
