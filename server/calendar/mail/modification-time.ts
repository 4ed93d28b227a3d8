import type { JsonObject } from '../../../shared/lib/json.ts'
import { fileFormOf, isProperty, keptProperties } from '../entries/file-form.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { readFileForms } from '../reading/read-file-forms.ts'

const LAST_MODIFIED = 'last-modified'

/** Returns when a mailed entry was written; NaN if that is unknown. */
export function updateTimeOf({ updated }: JsonObject): number {
  return typeof updated === 'string' ? Date.parse(updated) : Number.NaN
}

/** Adds the time of the message to a mailed event without LAST-MODIFIED, which Outlook doesn't write. */
export function withModificationTime(entry: JsonObject): JsonObject {
  const properties = keptProperties(entry)
  if (Number.isNaN(updateTimeOf(entry)) || properties.some((row) => isProperty(row, LAST_MODIFIED))) return entry
  const row = [LAST_MODIFIED, {}, 'unknown', String(entry.updated).replace(/[-:]/g, '')]
  return { ...entry, iCalendar: { name: 'vevent', ...fileFormOf(entry), properties: [...properties, row] } }
}

/**
 * Whether the organizer has not changed a stored event since a message was written. `updated` doesn't tell that on
 * Stalwart, which also sets it when the user responds.
 */
export async function isUpToDate(calendars: CalendarsJmap, entry: JsonObject, stored: JsonObject): Promise<boolean> {
  if (!calendars.isStalwart || Number(entry.sequence ?? 0) < Number(stored.sequence ?? 0)) return false
  const { formOf } = await readFileForms(calendars, [stored])
  const [, , , time] = keptProperties(formOf(stored)).find((row) => isProperty(row, LAST_MODIFIED)) ?? []
  try {
    return updateTimeOf(entry) >= Temporal.Instant.from(String(time)).epochMilliseconds
  } catch {
    return false
  }
}
