import { asObject, isNonEmptyLine, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { validAddress } from '../../../shared/mail/mail-address.ts'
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
import type { CalendarsJmap } from '../reading/calendars.ts'
import { invalidImport } from './import-entry.ts'
import { readJsonCalendar } from './read-json.ts'
import { withFileDates } from './whole-dates.ts'

const MOST_ENTRIES = 5000
const LONGEST_UID = 2048
const LARGEST_ANSWER = 33_554_432

interface FileEntries {
  entries: unknown[]
  /** How many entries were left out because they are neither events nor tasks. */
  skipped: number
  /** The titles of those whose dates or rules cannot be understood: the mail server might leave them out without a word. */
  unreadable: string[]
}

/** What a JSCalendar file holds. It is taken apart elsewhere, so that others are served between its entries. */
export async function jsonEntries(text: string, gone?: AbortSignal): Promise<FileEntries> {
  const found = await readJsonCalendar(text, MOST_ENTRIES, gone)
  if (!found) throw invalidImport('The JSON file is invalid.')
  const file: FileEntries = { entries: [], skipped: 0, unreadable: [] }
  for (const entry of found) {
    await yieldToEventLoop()
    try {
      file.entries.push(parseUntrustedJson(entry))
    } catch {
      file.unreadable.push('')
    }
  }
  return file
}

/** What an iCalendar file holds, as the mail server reads it: nobody else knows how it keeps what has no usual place. */
export async function icalendarEntries(
  calendars: CalendarsJmap,
  text: string,
  gone?: AbortSignal,
): Promise<FileEntries> {
  const { connection, isStalwart } = calendars
  const { capabilities, accountCapabilities, uploadUrl, primaryCalendarAccountId } = connection.session
  // Some mail servers let nobody read what was uploaded into another's account.
  const accountId = primaryCalendarAccountId ?? calendars.accountId
  const isParsed = capabilities.includes(CALENDAR_PARSE) && isObject(accountCapabilities[accountId]?.[CALENDAR_PARSE])
  if (!isParsed || !uploadUrl)
    throw invalidImport(
      'This connection cannot preview this calendar file. Use a server with calendar parsing support.',
    )
  const file = await readable(text, gone)
  const { skipped, unreadable } = file
  if (file.uids.length === 0 && unreadable.length > 0) return { entries: [], skipped, unreadable }
  const identities = identitiesOf(file)
  const upload = { accountId, type: 'text/calendar;charset=utf-8', bytes: Buffer.from(file.completed ?? text) }
  const blob = await uploadBlob(connection, upload)
  if (!blob) throw invalidImport('The calendar upload could not be confirmed.')
  const entries = await parsed(connection, accountId, blob.blobId)
  const found = new Set(entries.map((entry) => (isObject(entry) ? entry.uid : undefined)))
  if (found.symmetricDifference(identities).size > 0) throw incomplete()
  if (!entries.every(isObject)) return { entries, skipped, unreadable }
  const timed = withFileTimes(entries.map(withMailAddresses), file.entries)
  return { entries: isStalwart ? timed.map(withFileDates) : timed, skipped, unreadable }
}

/** Some programs leave out what makes the mail address of a guest or of the organizer an address. */
function withMailAddresses(entry: JsonObject): JsonObject {
  const whole = (address: unknown) =>
    validAddress(address) && !address.includes(':') ? `mailto:${address}` : (address as string)
  const { organizerCalendarAddress: organizer, participants } = entry
  const guests = Object.entries(asObject(participants)).map(([id, guest]) => [
    id,
    isObject(guest) && guest.calendarAddress ? { ...guest, calendarAddress: whole(guest.calendarAddress) } : guest,
  ])
  return {
    ...entry,
    ...(organizer ? { organizerCalendarAddress: whole(organizer) } : {}),
    ...(guests.length > 0 && { participants: Object.fromEntries(guests) }),
  }
}

async function readable(text: string, gone?: AbortSignal): Promise<ParsedCalendarFile> {
  const file = await readCalendar(text, gone)
  if (!file) throw invalidImport('The calendar file has invalid structure.')
  if (isAboutExisting(file.method))
    throw invalidImport('Replies and cancellations must be reviewed through their existing calendar entry.')
  return file
}

function identitiesOf({ uids }: ParsedCalendarFile): Set<unknown> {
  if (uids.length === 0) throw invalidImport('This file holds no events or tasks.')
  if (uids.length > MOST_ENTRIES || !uids.every((uid) => isNonEmptyLine(uid, LONGEST_UID)))
    throw invalidImport('Import supports up to 5,000 entries with stable identities.')
  return new Set(uids)
}

async function parsed(connection: JmapConnection, accountId: string, blobId: string): Promise<unknown[]> {
  const outcome = await callMethod(connection, {
    method: 'CalendarEvent/parse',
    accountId,
    args: { blobIds: [blobId] },
    using: [CALENDARS, CALENDAR_PARSE],
    callId: 'import',
    limit: LARGEST_ANSWER,
  }).catch((error: unknown) => {
    const isUnreadable = error instanceof Failure && error.code === 'INVALID_RESPONSE'
    throw isUnreadable ? invalidImport('The server returned an unreadable calendar preview.') : error
  })
  const files = outcome.kind === 'response' ? asObject(outcome.args.parsed) : {}
  const entries = Object.hasOwn(files, blobId) ? files[blobId] : undefined
  if (!Array.isArray(entries)) throw incomplete()
  return entries
}

const incomplete = () => invalidImport('The server could not preserve every entry in this file. Nothing was imported.')
