import { line, object } from '../../../shared/json.ts'
import { CALENDAR_PARSE, CALENDARS } from '../../jmap/capabilities.ts'
import { Failure } from '../../jmap/failure.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { fillTemplate } from '../../jmap/url-template.ts'
import type { CalendarsJmap } from '../calendars/calendars.ts'
import { withFileStarts } from '../conversion/file-starts.ts'
import { readCalendar } from '../conversion/read-calendar.ts'
import type { CalendarText } from '../conversion/read-worker.ts'
import { invalidImport } from './import-entry.ts'
import { withFileDates } from './whole-dates.ts'

const MOST_ENTRIES = 5000
const LONGEST_UID = 2048
const LARGEST_ANSWER = 33_554_432

/** What a JSCalendar file holds: a group, a list or one entry. */
export function jsonEntries(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) ? value : object(value) && value['@type'] === 'Group' ? value.entries : [value]
  } catch {
    throw invalidImport('The JSON file is invalid.')
  }
}

/** What an iCalendar file holds, as the mail server reads it: nobody else knows how it keeps what has no usual place. */
export async function icalendarEntries(calendars: CalendarsJmap, text: string): Promise<unknown[]> {
  const { connection, accountId, legacy } = calendars
  const { capabilities, accountCapabilities, uploadUrl } = connection.session
  const isOne = text.match(/^\uFEFF?BEGIN:VCALENDAR\s*$/gim)?.length === 1
  const isParsed = capabilities.includes(CALENDAR_PARSE) && object(accountCapabilities[accountId]?.[CALENDAR_PARSE])
  if (!isOne || !isParsed || !uploadUrl)
    throw invalidImport(
      'This connection cannot preview this calendar file. Use one VCALENDAR file and a server with calendar parsing support.',
    )
  const file = await readable(text)
  const identities = identitiesOf(file)
  const url = fillTemplate(uploadUrl, { accountId }, 'The upload endpoint is not supported.')
  const upload = { accountId, type: 'text/calendar;charset=utf-8', bytes: Buffer.from(text) }
  const blob = await uploadBlob(connection, url, upload)
  if (!blob) throw invalidImport('The calendar upload could not be confirmed.')
  const entries = await parsed(calendars, blob.blobId)
  const found = new Set(entries.map((entry) => (object(entry) ? entry.uid : undefined)))
  if (found.symmetricDifference(identities).size > 0) throw incomplete()
  if (!entries.every(object)) return entries
  const placed = withFileStarts(entries, file.entries)
  return legacy ? placed.map(withFileDates) : placed
}

/** Refuses a file of which the mail server might leave out dates or rules without a word. */
async function readable(text: string): Promise<CalendarText> {
  const file = await readCalendar(text)
  if (!file) throw invalidImport('The calendar file has invalid structure.')
  if (file.method && !/^(publish|request)$/i.test(file.method))
    throw invalidImport('Replies and cancellations must be reviewed through their existing calendar entry.')
  if (!file.kinds.every((kind) => kind === 'VEVENT' || kind === 'VTODO'))
    throw invalidImport('This file contains unsupported calendar components. No entries were imported.')
  if (!file.entries)
    throw invalidImport(
      'This file contains unreadable calendar properties. Repair those properties before importing so dates and repeat rules are not lost.',
    )
  return file
}

function identitiesOf({ uids }: CalendarText): Set<unknown> {
  if (uids.length === 0 || uids.length > MOST_ENTRIES || !uids.every((uid) => line(uid, LONGEST_UID)))
    throw invalidImport('Import supports up to 5,000 entries with stable identities.')
  return new Set(uids)
}

async function parsed({ connection, accountId }: CalendarsJmap, blobId: string): Promise<unknown[]> {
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
  const files = outcome.kind === 'answer' && object(outcome.args.parsed) ? outcome.args.parsed : {}
  const entries = Object.hasOwn(files, blobId) ? files[blobId] : undefined
  if (!Array.isArray(entries)) throw incomplete()
  return entries
}

const incomplete = () => invalidImport('The server could not preserve every entry in this file. Nothing was imported.')
