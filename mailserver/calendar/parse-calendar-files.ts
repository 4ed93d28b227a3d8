/*
 * Turns stored blobs of calendar text into JSCalendar entries, grouped by blob id. The bytes of
 * each blob pass a UTF-8 check, go through `readIcalendar`, and the resulting entries lose their
 * exception zones. An id ends up in `parsed` or in `notParsable`, or in neither if `readBlob`
 * yields nothing for it.
 */
import { isUtf8 } from 'node:buffer'
import { Dropped, MethodError } from '../../server/jmap-host/errors.ts'
import { withOverrides } from '../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type Context, requireAccount } from '../protocol/context.ts'
import { readBlob } from '../store/read-blob.ts'
import { readIcalendar } from './read-icalendar.ts'

const MAX_FILES = 10

/**
 * Removes the two zone members that `mergeExceptions` adds to an exception whose zone differs from
 * that of its series.
 */
const withoutExceptionZones = (entry: JsonObject) =>
  withOverrides(entry, ({ timeZone: _, recurrenceIdTimeZone: __, ...patch }) => patch)

/** Handles CalendarEvent/parse, which reads calendar files. */
export function parseCalendarFiles(args: JsonObject, context: Context): JsonObject {
  const account = requireAccount(args, context)
  const blobIds = (args.blobIds as string[] | undefined) ?? []
  if (blobIds.length > MAX_FILES) throw new MethodError('requestTooLarge', 'Too many files.')
  const parsed: JsonObject = {}
  const notParsable: string[] = []
  for (const id of blobIds) {
    const bytes = readBlob(context.store, context.user, id)
    // Stalwart takes a file that isn't in UTF-8 for an empty one.
    const entries = bytes && (isUtf8(bytes) ? readIcalendar(bytes.toString()) : [])
    // Stalwart closes the connection if a file has no entries.
    if (entries?.length === 0) throw new Dropped()
    if (entries) parsed[id] = entries.map(withoutExceptionZones)
    else if (bytes) notParsable.push(id)
  }
  // A group without ids is left out, not returned empty.
  return {
    accountId: account.id,
    ...(Object.keys(parsed).length > 0 && { parsed }),
    ...(notParsable.length > 0 && { notParsable }),
  }
}
