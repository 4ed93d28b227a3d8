import { applyOverride, isChangedDate, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { hasTooManyExceptions } from '../conversion/check-tree.ts'
import { startingAt } from '../conversion/to-icalendar.ts'
import { isProperty, keptProperties } from '../entries/file-form.ts'

/**
 * For Stalwart, which would show one changed day of a series in place of the whole series: each such day becomes an
 * entry of its own, under the same name each time, and the series leaves it out.
 */
export function withSingleDays(entries: unknown[]): unknown[] {
  const days = entries.filter(isObject).filter((entry) => unreadDay(entry) !== undefined)
  const others = entries.filter((entry) => !isObject(entry) || unreadDay(entry) === undefined)
  const series = new Set(others.filter(isObject).map(({ uid }) => uid))
  // Without its series a day is refused when it is checked, as any other date is.
  const lone = days.filter(({ uid }) => !series.has(uid)).map((day) => ({ ...day, recurrenceId: unreadDay(day) }))
  const read = others.flatMap((entry) => {
    try {
      return !isObject(entry) || hasTooManyExceptions(entry) ? [entry] : withoutChangedDays(entry, days)
    } catch {
      // One that cannot be read keeps no other back: it is refused when it is checked.
      return [entry]
    }
  })
  return [...read, ...lone]
}

function withoutChangedDays(entry: JsonObject, days: JsonObject[]): JsonObject[] {
  const { recurrenceRule: _, recurrenceRules: __, excludedRecurrenceRules: ___, ...rest } = entry
  const { recurrenceOverrides: ____, ...single } = rest
  const changed = Object.entries(overridesOf(entry)).filter(
    ([, patch]) => isChangedDate(patch) && (entry.showWithoutTime === true || patch.showWithoutTime === true),
  )
  // The server's reading of a file gives a day that is named without a time as a second entry.
  const own = days.filter(({ uid }) => uid === entry.uid)
  if (changed.length + own.length === 0) return [entry]
  const dayOf = (day: JsonObject) => `${unreadDay(day)}${String(entry.start ?? entry.due).slice(10)}`
  const left = [...changed.map(([date]) => date), ...own.map(dayOf)].map((date) => [date, { excluded: true }])
  return [
    { ...entry, recurrenceOverrides: { ...overridesOf(entry), ...Object.fromEntries(left) } },
    ...changed.map(([date, patch]) => alone(applyOverride(startingAt(single, date), patch), date)),
    ...own.map((day) => alone(withoutDay(day), dayOf(day))),
  ]
}

const alone = (day: JsonObject, date: string) => ({ ...day, uid: `${day.uid}-${date.slice(0, 10)}` })

/** The day of its series that an entry stands for, "2031-03-03". */
function unreadDay(entry: JsonObject): string | undefined {
  const value = keptProperties(entry).find((row) => isProperty(row, 'recurrence-id'))?.[3]
  const [, year, month, day] = /^(\d{4})-?(\d\d)-?(\d\d)/.exec(String(value)) ?? []
  return year && `${year}-${month}-${day}`
}

function withoutDay(entry: JsonObject): JsonObject {
  const properties = keptProperties(entry).filter((row) => !isProperty(row, 'recurrence-id'))
  return { ...entry, iCalendar: { ...(entry.iCalendar as JsonObject), properties } }
}
