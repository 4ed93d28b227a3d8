import type { OverridePatch } from '../../../shared/calendar/calendar-overrides.ts'
import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { fileFormOf, isProperty, keptProperties } from '../entries/file-form.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { readFileForms } from '../reading/read-file-forms.ts'

const LAST_MODIFIED = 'last-modified'

/** Returns when a mailed entry was written; NaN if that is unknown. */
export function updateTimeOf({ updated }: JsonObject): number {
  return typeof updated === 'string' ? Date.parse(updated) : Number.NaN
}

/** Returns when the message was written that last changed an occurrence; NaN if that is not stored. */
export function messageTimeOf(exception: OverridePatch | undefined): number {
  return typeof exception?.created === 'string' ? Date.parse(exception.created) : Number.NaN
}

/** Returns how often the organizer has changed a meeting. */
export function sequenceOf({ sequence }: JsonObject): number {
  if (sequence === undefined || sequence === null) return 0
  if (!isWholeNumber(sequence))
    throw new Failure(422, 'MEETING_UPDATE_VERSION', 'This meeting has an unreadable revision number.')
  return sequence
}

/** Adds the time of the message to a mailed event without LAST-MODIFIED, which Outlook doesn't write. */
export function withModificationTime(entry: JsonObject): JsonObject {
  const properties = keptProperties(entry)
  if (Number.isNaN(updateTimeOf(entry)) || properties.some((row) => isProperty(row, LAST_MODIFIED))) return entry
  const row = [LAST_MODIFIED, {}, 'unknown', String(entry.updated).replace(/[-:]/g, '')]
  return { ...entry, iCalendar: { name: 'vevent', ...fileFormOf(entry), properties: [...properties, row] } }
}

/** Whether the organizer has changed or canceled a stored meeting since a message about it was written. */
export function isOutdated(entry: JsonObject, stored: JsonObject, isStalwart: boolean): boolean {
  // Stalwart removes the sequence of a meeting that its organizer cancels, so any earlier invitation would look newer.
  // If the organizer restores the meeting, it updates the calendar itself.
  const isCancelled = isStalwart && stored.status === 'cancelled' && stored.sequence === undefined
  return isCancelled || Number(entry.sequence ?? 0) < Number(stored.sequence ?? 0)
}

/**
 * Whether a request of the organizer is newer than a stored meeting. `messageTime` is when the message was written that
 * last changed the stored occurrence; NaN if that is unknown.
 */
export async function isNewRequest(
  calendars: CalendarsJmap,
  entry: JsonObject,
  stored: JsonObject,
  messageTime: number,
): Promise<boolean> {
  if (isOutdated(entry, stored, calendars.isStalwart)) return false
  return (
    isNewer(entry, stored, messageTime) || (Number.isNaN(messageTime) && (await isUpToDate(calendars, entry, stored)))
  )
}

/** Whether a meeting was canceled after its organizer has last changed it. */
export async function isNewCancellation(
  calendars: CalendarsJmap,
  entry: JsonObject,
  stored: JsonObject,
): Promise<boolean> {
  const [sequence, storedSequence] = [entry.sequence ?? 0, stored.sequence ?? 0]
  const isOlder =
    !isWholeNumber(sequence) ||
    !isWholeNumber(storedSequence, Number.MIN_SAFE_INTEGER) ||
    sequence < storedSequence ||
    (sequence === storedSequence && updateTimeOf(entry) < updateTimeOf(stored))
  return !isOlder || isUpToDate(calendars, entry, stored)
}

function isNewer(entry: JsonObject, stored: JsonObject, messageTime: number): boolean {
  const [sequence, storedSequence] = [sequenceOf(entry), sequenceOf(stored)]
  const isLater = Number.isNaN(messageTime)
    ? sequence > storedSequence || updateTimeOf(entry) > updateTimeOf(stored)
    : updateTimeOf(entry) > messageTime
  // Stalwart stores an invitation without its time zone if only the file defines it, and without a start that it can't
  // read.
  const isSameStart = !stored.start || entry.start === stored.start
  const isMissingZone = sequence === storedSequence && isSameStart && !stored.timeZone && Boolean(entry.timeZone)
  // It also keeps the old time zone of a series whose first occurrence still starts at the same moment.
  const isSameVersion = sequence === storedSequence && updateTimeOf(entry) === updateTimeOf(stored)
  const hasOldZone = isSameVersion && Boolean(entry.timeZone) && entry.timeZone !== stored.timeZone
  return sequence >= storedSequence && (isLater || isMissingZone || hasOldZone)
}

/**
 * Whether the organizer has not changed a stored event since a message was written. `updated` doesn't tell that on
 * Stalwart, which also sets it when the user responds.
 */
async function isUpToDate(calendars: CalendarsJmap, entry: JsonObject, stored: JsonObject): Promise<boolean> {
  if (!calendars.isStalwart || Number(entry.sequence ?? 0) < Number(stored.sequence ?? 0)) return false
  const { formOf } = await readFileForms(calendars, [stored])
  const [, , , time] = keptProperties(formOf(stored)).find((row) => isProperty(row, LAST_MODIFIED)) ?? []
  try {
    return updateTimeOf(entry) >= Temporal.Instant.from(String(time)).epochMilliseconds
  } catch {
    return false
  }
}
