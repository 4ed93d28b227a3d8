/** Formats a local date as "2026-11-02". */
export function conceptDateKey(date: Date): string {
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-')
}

/** Formats a date as "Monday, November 2". */
export function conceptLongDate(date: string): string {
  return toNoon(date).toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric' })
}

/** Formats a time as "9:30 AM". */
export function conceptTime(time: string): string {
  return `${Number(time.slice(0, 2)) % 12 || 12}:${time.slice(3)} ${meridiem(Number(time.slice(0, 2)))}`
}

export function meridiem(hour: number): string {
  return hour < 12 ? 'AM' : 'PM'
}

/** Noon, so that daylight saving time can't shift it to another day. */
export function toNoon(date: string): Date {
  return new Date(`${date}T12:00:00`)
}

export function addDays(date: string, days: number): string {
  const day = toNoon(date)
  day.setDate(day.getDate() + days)
  return conceptDateKey(day)
}

/** Returns the Sunday on or before a date. */
export function startOfWeek(date: string): string {
  return addDays(date, -toNoon(date).getDay())
}

export function daysFrom(date: string, count: number): string[] {
  return Array.from({ length: count }, (_, index) => addDays(date, index))
}

export function newSampleId(): string {
  return `sample-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
}

export function withoutExtension(name: string): string {
  return name.replace(/\.[^.]*$/, '')
}
