import { isChangedDate, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { hasTooManyExceptions } from '../conversion/check-tree.ts'
import { isSeriesMember, occurrenceAt } from '../recurrence/series-occurrences.ts'
import { EXCLUDED_MEMBERS } from './import-entry.ts'

/**
 * Converts the exceptions of Stalwart to those of RFC 8984. If an exception lacks a member, such as the reminders, the
 * occurrence has none on Stalwart, while others take it from the series. So these members are set to null.
 */
export function withStandardExceptions(entry: JsonObject): JsonObject {
  if (!entry.recurrenceOverrides) return entry
  const { recurrenceOverrides: _, ...series } = entry
  // Only the names of the members are needed. The values can be large, and there may be thousands of exceptions.
  const names = Object.fromEntries(Object.keys(series).map((name) => [name, true]))
  return withOverrides(entry, (patch, date) => {
    if (!isChangedDate(patch)) return patch
    const occurrence = occurrenceAt(names, date, patch, true)
    const missing = Object.keys(series).filter(
      (name) => !isSeriesMember(name) && !EXCLUDED_MEMBERS.includes(name) && !(name in occurrence),
    )
    return { ...Object.fromEntries(missing.map((name) => [name, null])), ...patch }
  })
}

/**
 * Converts the exceptions of an entry from a file. If there are too many, it is returned as it is, and rejected during
 * validation.
 */
export function withStandardFileExceptions(entry: JsonObject): JsonObject {
  return hasTooManyExceptions(entry) ? entry : withStandardExceptions(entry)
}
