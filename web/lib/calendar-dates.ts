/** The calendar's views. Any other name shows the agenda. */
type DayView = 'month' | 'week' | 'three-day' | 'day' | 'agenda'

/** Local times in the displayed time zone. `after` is inclusive, `before` is exclusive. */
export interface DateRange {
  after: string
  before: string
}

export interface CalendarSlot {
  start: string
  end: string
}

const MONTH_GRID_DAYS = 42
const AGENDA_DAYS = 31
const HALF_HOUR_MINUTES = 30
const LAST_START_MINUTE = 1410
const MINUTES_PER_WEEK = 10_080

/** Returns today as "2031-03-03". All functions below write days like this. */
export function todayInZone(timeZone: string): string {
  return Temporal.Now.plainDateISO(timeZone).toString()
}

/** Returns the day of a local date-time such as "2031-03-03T10:00:00". */
export function dateOf(dateTime: string): string {
  return dateTime.slice(0, 10)
}

export function midnight(date: string): string {
  return `${date}T00:00:00`
}

export function isoDateTime(time: Temporal.PlainDateTime): string {
  return time.toString({ smallestUnit: 'second' })
}

export function addDays(date: string, days: number): string {
  return Temporal.PlainDate.from(date).add({ days }).toString()
}

/** Returns the default start and end of a new event. It starts on a half hour and lasts no longer than a week. */
export function defaultSlot(date: string, startMinute = 540, duration = 60): CalendarSlot {
  const start = clamp(Math.floor(startMinute / HALF_HOUR_MINUTES) * HALF_HOUR_MINUTES, 0, LAST_START_MINUTE)
  const from = Temporal.PlainDate.from(date).toPlainDateTime().add({ minutes: start })
  const until = from.add({ minutes: clamp(duration, 15, MINUTES_PER_WEEK) })
  return { start: from.toString(), end: until.toString() }
}

/** Returns 0 for Sunday to 6 for Saturday. Browsers without `getWeekInfo` get Sunday. */
export function localeFirstWeekday(locale = new Intl.DateTimeFormat().resolvedOptions().locale): number {
  const { getWeekInfo } = Intl.Locale.prototype as { getWeekInfo?: () => { firstDay: number } }
  return (getWeekInfo?.call(new Intl.Locale(locale)).firstDay ?? 7) % 7
}

export function startOfWeek(date: string, firstWeekday = localeFirstWeekday()): string {
  const weekday = Temporal.PlainDate.from(date).dayOfWeek % 7
  return addDays(date, -((weekday - firstWeekday + 7) % 7))
}

/** Returns the days that the time grid shows as columns. */
export function visibleDays(date: string, view: DayView): string[] {
  return view === 'week' ? daysFrom(startOfWeek(date), 7) : daysFrom(date, 3)
}

/** Returns the six full weeks that the month view shows. */
export function monthGridDays(date: string): string[] {
  return daysFrom(startOfWeek(Temporal.PlainDate.from(date).with({ day: 1 }).toString()), MONTH_GRID_DAYS)
}

/** Returns the range that a view loads. */
export function viewRange(date: string, view: DayView): DateRange {
  if (view === 'month') return range(monthGridDays(date)[0]!, MONTH_GRID_DAYS)
  if (view === 'week') return range(startOfWeek(date), 7)
  return range(date, view === 'three-day' ? 3 : view === 'day' ? 1 : AGENDA_DAYS)
}

/** Starts yesterday, to include events that last past midnight. */
export function agendaRange(date: string): DateRange {
  return range(addDays(date, -1), 33)
}

/** Returns the day to show after moving forward or back by a number of views. */
export function shiftDateByView(date: string, view: DayView, steps: number): string {
  if (view === 'month') return Temporal.PlainDate.from(date).add({ months: steps }).toString()
  const width = { week: 7, 'three-day': 3, agenda: AGENDA_DAYS, day: 1 }[view]
  return addDays(date, width * steps)
}

/** Returns the selected day of the month, `steps` months after the displayed one. */
export function stepMonthKeepingDay(selected: string, displayed: string, steps: number): string {
  const month = Temporal.PlainDate.from(displayed).with({ day: 1 }).add({ months: steps })
  return month.with({ day: Temporal.PlainDate.from(selected).day }).toString()
}

/** Calendars with the months of the Gregorian one. They only count the years differently, as in Thai. */
const GREGORIAN_MONTHS = ['gregory', 'buddhist', 'japanese', 'roc']

/**
 * Returns the calendar in which dates are written, since the calendar views show Gregorian days. In Persian, a month
 * would otherwise have the name of another calendar.
 */
export function calendarForDates(locale?: string): string {
  const { calendar } = new Intl.DateTimeFormat(locale).resolvedOptions()
  return GREGORIAN_MONTHS.includes(calendar) ? calendar : 'gregory'
}

/** Cached by their options, because creating a format takes longer than formatting all dates of a page. */
const formats = new Map<string, Intl.DateTimeFormat>()

export function formatLongDate(
  date: string,
  options: Intl.DateTimeFormatOptions = { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' },
): string {
  const key = JSON.stringify(options)
  const format =
    formats.get(key) ??
    new Intl.DateTimeFormat(undefined, { calendar: calendarForDates(), ...options, timeZone: 'UTC' })
  formats.set(key, format)
  return format.format(new Date(`${date}T00:00Z`))
}

function daysFrom(first: string, count: number): string[] {
  return Array.from({ length: count }, (_, index) => addDays(first, index))
}

function range(first: string, days: number): DateRange {
  return { after: midnight(first), before: midnight(addDays(first, days)) }
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}

/**
 * Many time zones have several names, such as Asia/Calcutta and Asia/Kolkata, and programs differ in which one they
 * use.
 */
export function isSameTimeZone(one: string, other: string): boolean {
  if (one === other) return true
  try {
    return new Temporal.ZonedDateTime(0n, one).equals(new Temporal.ZonedDateTime(0n, other))
  } catch {
    // Some calendar files define time zones of their own, whose names the browser doesn't know.
    return false
  }
}
