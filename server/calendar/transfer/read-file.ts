/*
 * Reads an uploaded calendar text into raw entries, with a count of skipped ones and the titles of
 * unreadable ones. JSON is split in a thread and parsed here piece by piece. An iCalendar text is
 * first examined locally, then uploaded and parsed by the mail server, and the server's answer is
 * checked against the UIDs found locally before it is corrected. Nothing is stored as a calendar
 * entry at this stage, so a failure leaves the calendar as it was.
 */
import { isNonEmptyLine, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { isEmailAddress } from '../../../shared/mail/mail-address.ts'
import { CALENDAR_PARSE, CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { parseUntrustedJson } from '../../lib/untrusted-json.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { withFileTimes } from '../conversion/file-times.ts'
import { isAboutExisting } from '../conversion/icalendar-text.ts'
import type { ParsedCalendarFile } from '../conversion/parse-calendar-file.ts'
import { readCalendar } from '../conversion/read-calendar.ts'
import { withSingleOrganizer } from '../entries/series-guests.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { invalidImport } from './import-entry.ts'
import { readJsonCalendar } from './read-json.ts'
import { withStandardFileExceptions } from './standard-exceptions.ts'

const MAX_ENTRIES = 5000
const MAX_UID_LENGTH = 2048
const MAX_RESPONSE_BYTES = 33_554_432

interface FileEntries {
  entries: unknown[]
  /** The number of entries that were left out because they are neither events nor tasks. */
  skipped: number
  /** The titles of entries with invalid dates or rules, which the mail server might omit without an error. */
  unreadable: string[]
}

/** Reads the entries of a JSCalendar file. They are parsed one by one, so that they do not block other requests. */
export async function readJsonFile(text: string, signal?: AbortSignal): Promise<FileEntries> {
  const texts = await readJsonCalendar(text, MAX_ENTRIES, signal)
  // An undefined result means invalid JSON or a failed thread. An empty list is not an error here.
  if (!texts) throw invalidImport('The JSON file is invalid.')
  const file: FileEntries = { entries: [], skipped: 0, unreadable: [] }
  for (const entry of texts) {
    await yieldToEventLoop()
    try {
      file.entries.push(parseUntrustedJson(entry))
    } catch {
      // One unparsable entry is noted without a title, and the rest of the file is still read.
      file.unreadable.push('')
    }
  }
  return file
}

/**
 * Reads the entries of an iCalendar file. The mail server parses it, since only the server knows how it stores unusual
 * properties.
 */
export async function readIcalendarFile(
  calendars: CalendarsJmap,
  text: string,
  signal?: AbortSignal,
): Promise<FileEntries> {
  const { connection, isStalwart } = calendars
  const { capabilities, accountCapabilities, uploadUrl, primaryCalendarAccountId } = connection.session
  // Some mail servers do not allow reading an upload in the account of somebody else.
  const accountId = primaryCalendarAccountId ?? calendars.accountId
  // The server has to offer parsing in general and also for this account; either one alone is not
  // enough.
  const canParse = capabilities.includes(CALENDAR_PARSE) && isObject(accountCapabilities[accountId]?.[CALENDAR_PARSE])
  if (!canParse || !uploadUrl)
    throw invalidImport('This mail server cannot read calendar files. Use another program to import this file.')
  const file = await readComponents(text, signal)
  const { skipped, unreadable } = file
  // If the file has nothing but unreadable entries, they are returned for display. `checkedUids`
  // would otherwise report that the file contains no events or tasks.
  if (file.uids.length === 0 && unreadable.length > 0) return { entries: [], skipped, unreadable }
  const uids = checkedUids(file)
  // Uploads the completed text if reading produced one, else the original. `Buffer.from` encodes
  // it as UTF-8, which matches the declared type.
  const upload = { accountId, type: 'text/calendar;charset=utf-8', bytes: Buffer.from(file.completed ?? text) }
  const blob = await uploadBlob(connection, upload)
  if (!blob) throw invalidImport('The calendar upload could not be confirmed.')
  const entries = await parseOnServer(connection, accountId, blob.blobId)
  const returnedUids = new Set(entries.map((entry) => (isObject(entry) ? entry.uid : undefined)))
  // The difference covers both directions, so a missing and an unexpected UID both stop the
  // import. With `a` and `b` in the file and just `a` from the server, `b` remains and the size is
  // 1. A result that is not an object contributes undefined, which no checked UID equals.
  if (returnedUids.symmetricDifference(uids).size > 0) throw incomplete()
  if (!entries.every(isObject)) return { entries, skipped, unreadable }
  // Addresses get their scheme first, so that `withSingleOrganizer` works on complete ones. The
  // times are then corrected with the entries read locally.
  const corrected = withFileTimes(entries.map(withMailAddresses).map(withSingleOrganizer), file.entries)
  return { entries: isStalwart ? corrected.map(withStandardFileExceptions) : corrected, skipped, unreadable }
}

/** Adds the "mailto:" that some programs omit from the addresses of guests and organizers. */
function withMailAddresses(entry: JsonObject): JsonObject {
  // An address that contains a colon, such as one with a scheme, is returned unchanged, so no
  // prefix is added twice. Values that are not mail addresses pass through as well.
  const withScheme = (address: unknown) =>
    isEmailAddress(address) && !address.includes(':') ? `mailto:${address}` : (address as string)
  const { organizerCalendarAddress: organizer, participants } = entry
  const guests = Object.entries(objectOf(participants)).map(([id, guest]) => [
    id,
    isObject(guest) && guest.calendarAddress ? { ...guest, calendarAddress: withScheme(guest.calendarAddress) } : guest,
  ])
  // Both properties are written only if the entry has them, so an entry without guests does not
  // gain an empty list.
  return {
    ...entry,
    ...(organizer ? { organizerCalendarAddress: withScheme(organizer) } : {}),
    ...(guests.length > 0 && { participants: Object.fromEntries(guests) }),
  }
}

async function readComponents(text: string, signal?: AbortSignal): Promise<ParsedCalendarFile> {
  const file = await readCalendar(text, signal)
  if (!file) throw invalidImport('The calendar file has invalid structure.')
  // A reply or cancellation refers to an entry that exists already, so it is refused before the
  // upload.
  if (isAboutExisting(file.method))
    throw invalidImport('Replies and cancellations must be reviewed through their existing calendar entry.')
  return file
}

function checkedUids({ uids }: ParsedCalendarFile): Set<unknown> {
  if (uids.length === 0) throw invalidImport('This file contains no events or tasks.')
  // The limit applies to the UIDs as listed, before the set removes duplicates. Each UID must be a
  // single non-empty line of at most 2,048 characters.
  if (uids.length > MAX_ENTRIES || !uids.every((uid) => isNonEmptyLine(uid, MAX_UID_LENGTH)))
    throw invalidImport('Import supports up to 5,000 entries with stable identities.')
  return new Set(uids)
}

async function parseOnServer(connection: JmapConnection, accountId: string, blobId: string): Promise<unknown[]> {
  const outcome = await callMethod(connection, {
    method: 'CalendarEvent/parse',
    accountId,
    args: { blobIds: [blobId] },
    using: [CALENDARS, CALENDAR_PARSE],
    callId: 'import',
    limit: MAX_RESPONSE_BYTES,
  }).catch((error: unknown) => {
    // Only an unreadable response is reworded as a problem of the import. Other failures keep
    // their code, so callers can still tell them apart.
    const isUnreadable = error instanceof Failure && error.code === 'INVALID_RESPONSE'
    throw isUnreadable ? invalidImport('The server returned an unreadable calendar preview.') : error
  })
  const files = outcome.kind === 'response' ? objectOf(outcome.args.parsed) : {}
  // Checks for an own property, since the id comes from the server and could match an inherited
  // name. An outcome that is not a response leaves the object empty and ends as incomplete too.
  const entries = Object.hasOwn(files, blobId) ? files[blobId] : undefined
  if (!Array.isArray(entries)) throw incomplete()
  return entries
}

const incomplete = () => invalidImport('The server could not preserve every entry in this file. Nothing was imported.')
