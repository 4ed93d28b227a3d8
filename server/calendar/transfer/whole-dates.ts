import { isChangedDate, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { hasTooManyExceptions } from '../conversion/check-tree.ts'
import { isSeriesMember, occurrenceAt } from '../recurrence/series-occurrences.ts'
import { LEFT_OUT } from './import-entry.ts'

/**
 * A series as everybody else understands it. Stalwart keeps each changed date as an event of its own: what that lacks,
 * such as a reminder, the date lacks, while others would take it from the series.
 */
export function withWholeDates(entry: JsonObject): JsonObject {
  if (!entry.recurrenceOverrides) return entry
  const { recurrenceOverrides: _, ...series } = entry
  // Which members a date has is asked for each date anew, and the members themselves may be large.
  const names = Object.fromEntries(Object.keys(series).map((name) => [name, true]))
  return withOverrides(entry, (patch, date) => {
    if (!isChangedDate(patch)) return patch
    const whole = occurrenceAt(names, date, patch, true)
    const lacking = Object.keys(series).filter(
      (name) => !isSeriesMember(name) && !LEFT_OUT.includes(name) && !(name in whole),
    )
    return { ...Object.fromEntries(lacking.map((name) => [name, null])), ...patch }
  })
}

/** The same for an entry of a stranger's file. One with too much in its dates stays as it is, and is refused when checked. */
export function withFileDates(entry: JsonObject): JsonObject {
  return hasTooManyExceptions(entry) ? entry : withWholeDates(entry)
}
