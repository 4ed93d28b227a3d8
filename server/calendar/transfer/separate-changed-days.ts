import { applyOverride, isChangedDate, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { hasTooManyExceptions } from '../conversion/check-tree.ts'
import { startingAt } from '../conversion/to-icalendar.ts'
import { isProperty, keptProperties } from '../entries/file-form.ts'
import { isLocalTime } from '../local-time.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'

/**
 * Turns each changed day of a series into a separate entry, and excludes it from the series. Otherwise Stalwart would
 * show that day in place of the whole series. The UID of the entry is the same each time the file is imported.
 */
export function separateChangedDays(entries: unknown[]): unknown[] {
  const days = entries.filter(isObject).filter((entry) => unconvertedDay(entry) !== undefined)
  const others = entries.filter((entry) => !isObject(entry) || unconvertedDay(entry) === undefined)
  const series = new Set(others.filter(isObject).map(({ uid }) => uid))
  const withoutSeries = days
    .filter(({ uid }) => !series.has(uid))
    .map((day) => asSeparateEntry(withoutUnconvertedDay(day), unconvertedDay(day)!))
  const separated = others.flatMap((entry) => {
    try {
      return !isObject(entry) || hasTooManyExceptions(entry) ? [entry] : separateDaysOf(entry, days)
    } catch {
      // An invalid entry must not affect the others. It is rejected during validation.
      return [entry]
    }
  })
  return [...separated, ...withoutSeries]
}

/**
 * Turns occurrences of the same series into separate entries, because a calendar can't have several entries with one
 * UID. Programs export them without their series if the user was only invited to these dates.
 */
export function separateOccurrences(entries: unknown[]): unknown[] {
  const occurrences = entries.filter((entry) => isObject(entry) && isLocalTime(entry.recurrenceId)) as JsonObject[]
  const byUid = Map.groupBy(occurrences, ({ uid }) => uid)
  return entries.map((entry) =>
    isObject(entry) && isLocalTime(entry.recurrenceId) && byUid.get(entry.uid)!.length > 1
      ? asSeparateEntry(asSingleEvent(entry), entry.recurrenceId)
      : entry,
  )
}

function separateDaysOf(entry: JsonObject, days: JsonObject[]): JsonObject[] {
  const { recurrenceRule: _, recurrenceRules: __, excludedRecurrenceRules: ___, ...rest } = entry
  const { recurrenceOverrides: ____, ...single } = rest
  const changed = Object.entries(overridesOf(entry)).filter(
    ([, patch]) => isChangedDate(patch) && (entry.showWithoutTime === true || patch.showWithoutTime === true),
  )
  // The server returns an exception whose RECURRENCE-ID has no time as a separate entry.
  const unconverted = days.filter(({ uid }) => uid === entry.uid)
  if (changed.length + unconverted.length === 0) return [entry]
  const dayOf = (day: JsonObject) => `${unconvertedDay(day)}${String(entry.start ?? entry.due).slice(10)}`
  const exclusions = [...changed.map(([recurrenceId]) => recurrenceId), ...unconverted.map(dayOf)].map(
    (recurrenceId) => [recurrenceId, { excluded: true }],
  )
  return [
    { ...entry, recurrenceOverrides: { ...overridesOf(entry), ...Object.fromEntries(exclusions) } },
    ...changed.map(([recurrenceId, patch]) =>
      asSeparateEntry(applyOverride(startingAt(single, recurrenceId), patch), recurrenceId),
    ),
    ...unconverted.map((day) => asSeparateEntry(withoutUnconvertedDay(day), dayOf(day))),
  ]
}

export const asSeparateEntry = (day: JsonObject, recurrenceId: string): JsonObject => ({
  ...day,
  uid: `${day.uid}-${recurrenceId.slice(0, 10)}`,
})

/** The day in a RECURRENCE-ID that the server has not converted, "2031-03-03". */
function unconvertedDay(entry: JsonObject): string | undefined {
  const value = keptProperties(entry).find((row) => isProperty(row, 'recurrence-id'))?.[3]
  const [, year, month, day] = /^(\d{4})-?(\d\d)-?(\d\d)/.exec(String(value)) ?? []
  return year && `${year}-${month}-${day}`
}

function withoutUnconvertedDay(entry: JsonObject): JsonObject {
  const properties = keptProperties(entry).filter((row) => !isProperty(row, 'recurrence-id'))
  return { ...entry, iCalendar: { ...(entry.iCalendar as JsonObject), properties } }
}
