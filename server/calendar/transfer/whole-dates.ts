import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { hasTooMuchInDates } from '../conversion/calendar-tree.ts'
import { dateOfSeries, isOfSeries } from '../recurrence/series-dates.ts'
import { LEFT_OUT } from './import-entry.ts'

/**
 * A series as everybody else understands it. The main peer keeps each changed date as an event of its own: what that lacks,
 * such as a reminder, the date lacks, while others would take it from the series.
 */
export function withWholeDates(entry: JsonObject): JsonObject {
  if (!entry.recurrenceOverrides) return entry
  const { recurrenceOverrides: _, ...series } = entry
  // Which members a date has is asked for each date anew, and the members themselves may be large.
  const names = Object.fromEntries(Object.keys(series).map((name) => [name, true]))
  const dates = Object.entries(overridesOf(entry)).map(([date, patch]) => {
    if (patch.excluded === true || Object.keys(patch).length === 0) return [date, patch]
    const whole = dateOfSeries(names, date, patch, true)
    const lacking = Object.keys(series).filter(
      (name) => !isOfSeries(name) && !LEFT_OUT.includes(name) && !(name in whole),
    )
    return [date, { ...Object.fromEntries(lacking.map((name) => [name, null])), ...patch }]
  })
  return { ...entry, recurrenceOverrides: Object.fromEntries(dates) }
}

/** The same for an entry of a stranger's file. One with too much in its dates stays as it is, and is refused when checked. */
export function withFileDates(entry: JsonObject): JsonObject {
  return hasTooMuchInDates(entry) ? entry : withWholeDates(entry)
}
