/** The calendar's views by days; each other name shows the agenda. */
type DayView = 'month' | 'week' | 'three-day' | 'day' | 'agenda'

/** Times on the clock of the zone that is shown, from `after` until before `before`. */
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

/** A day as "2031-03-03" in all that follows. */
export function todayInZone(timeZone: string): string {
  return Temporal.Now.plainDateISO(timeZone).toString()
}

/** The day of a local date-time, which is written "2031-03-03T10:00:00". */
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

/** When a new event starts and ends that nobody gave a time: on a half hour, for up to a week. */
export function defaultSlot(date: string, startMinute = 540, duration = 60): CalendarSlot {
  const start = clamp(Math.floor(startMinute / HALF_HOUR_MINUTES) * HALF_HOUR_MINUTES, 0, LAST_START_MINUTE)
  const from = Temporal.PlainDate.from(date).toPlainDateTime().add({ minutes: start })
  const until = from.add({ minutes: clamp(duration, 15, MINUTES_PER_WEEK) })
  return { start: from.toString(), end: until.toString() }
}

/** 0 for Sunday to 6 for Saturday. Where nobody knows, weeks begin on Sunday. */
export function localeFirstWeekday(locale = new Intl.DateTimeFormat().resolvedOptions().locale): number {
  const { getWeekInfo } = Intl.Locale.prototype as { getWeekInfo?: () => { firstDay: number } }
  return (getWeekInfo?.call(new Intl.Locale(locale)).firstDay ?? 7) % 7
}

export function startOfWeek(date: string, firstWeekday = localeFirstWeekday()): string {
  const weekday = Temporal.PlainDate.from(date).dayOfWeek % 7
  return addDays(date, -((weekday - firstWeekday + 7) % 7))
}

/** The columns of the grid. */
export function visibleDays(date: string, view: DayView): string[] {
  return view === 'week' ? daysFrom(startOfWeek(date), 7) : daysFrom(date, 3)
}

/** Six whole weeks around a month. */
export function monthGridDays(date: string): string[] {
  return daysFrom(startOfWeek(Temporal.PlainDate.from(date).with({ day: 1 }).toString()), MONTH_GRID_DAYS)
}

/** What a view loads. */
export function viewRange(date: string, view: DayView): DateRange {
  if (view === 'month') return range(monthGridDays(date)[0]!, MONTH_GRID_DAYS)
  if (view === 'week') return range(startOfWeek(date), 7)
  return range(date, view === 'three-day' ? 3 : view === 'day' ? 1 : AGENDA_DAYS)
}

/** From yesterday, so that what lasts over midnight is there too. */
export function agendaRange(date: string): DateRange {
  return range(addDays(date, -1), 33)
}

/** The day to show after so many steps of a view. */
export function shiftDateByView(date: string, view: DayView, steps: number): string {
  if (view === 'month') return Temporal.PlainDate.from(date).add({ months: steps }).toString()
  const width = { week: 7, 'three-day': 3, agenda: AGENDA_DAYS, day: 1 }[view]
  return addDays(date, width * steps)
}

/** The chosen day of the month, so many months after the one that is shown. */
export function stepMonthKeepingDay(selected: string, displayed: string, steps: number): string {
  const month = Temporal.PlainDate.from(displayed).with({ day: 1 }).add({ months: steps })
  return month.with({ day: Temporal.PlainDate.from(selected).day }).toString()
}

/** By what they show: to make one takes longer than all that it formats for a page. */
const formats = new Map<string, Intl.DateTimeFormat>()

export function formatLongDate(
  date: string,
  options: Intl.DateTimeFormatOptions = { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' },
): string {
  const key = JSON.stringify(options)
  const format = formats.get(key) ?? new Intl.DateTimeFormat(undefined, { ...options, timeZone: 'UTC' })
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

/** Many zones have several names, such as Asia/Calcutta and Asia/Kolkata, and each program has its favourite. */
export function isSameTimeZone(one: string, other: string): boolean {
  if (one === other) return true
  try {
    return new Temporal.ZonedDateTime(0n, one).equals(new Temporal.ZonedDateTime(0n, other))
  } catch {
    // Some come with a name that only their file explains.
    return false
  }
}
