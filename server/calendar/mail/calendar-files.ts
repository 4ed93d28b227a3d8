import { isUtf8 } from 'node:buffer'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { BLOB, CALENDAR_PARSE, CALENDARS } from '../../jmap/capabilities.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { Failure } from '../../lib/failure.ts'
import type { CalendarPart } from '../../mail/reading/calendar-parts.ts'
import type { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { decoder, decodeText } from '../../mime/charset.ts'

export const MAX_FILE_BYTES = 524_288
/** Attachments are read up to this size together with the message. Invitations are smaller; photos would be large. */
const SHORT_FILE_BYTES = 32_768
/** Starts Japanese characters in ISO-2022-JP, which would otherwise look like UTF-8. */
const ESCAPE = '\x1b'

/** A file that the mail server can parse. */
interface CalendarFile {
  blobId: string
  text: string
}

/** Returns the texts of small attachments by blob id, if the mail server can return them together with the message. */
export async function readShortFiles(mail: ReadOnlyJmap, message: Promise<JsonObject>): Promise<Map<unknown, string>> {
  if (!mail.supports(BLOB) || !mail.supports(CALENDAR_PARSE)) return new Map()
  const ids = resultReference(message, '/list/*/attachments/*/blobId')
  const response = mail.call('Blob/get', { ids, properties: ['data:asText', 'size'], length: SHORT_FILE_BYTES })
  const { list } = await response.catch((): JsonObject => ({}))
  const files = Array.isArray(list) ? list.filter(isObject) : []
  const isWhole = (file: JsonObject) =>
    isWholeNumber(file.size, 0, SHORT_FILE_BYTES) && isNonEmptyString(file['data:asText'])
  return new Map(files.filter(isWhole).map((file) => [file.id, String(file['data:asText'])]))
}

/** Reads a calendar file. `texts` are those of small attachments. */
export async function readFile(
  mail: ReadOnlyJmap,
  part: CalendarPart,
  texts: Map<unknown, string>,
): Promise<CalendarFile> {
  const { blobId } = part
  const isParsable = parsingAccountId(mail) === mail.account.id
  const shortText = texts.get(blobId)
  if (shortText && !shortText.includes(ESCAPE))
    return isParsable ? { blobId, text: shortText } : uploadText(mail, shortText)
  const { text, isUnicode } = await downloadText(mail, part)
  // Stalwart can only parse UTF-8.
  return isUnicode && isParsable ? { blobId, text } : uploadText(mail, text)
}

export async function downloadText(
  { connection, account }: ReadOnlyJmap,
  { blobId, charset }: CalendarPart,
): Promise<{ text: string; isUnicode: boolean }> {
  const blob = { accountId: account.id, blobId, name: 'event.ics', type: 'text/calendar' }
  const bytes = await downloadBlob(connection, blob, { limit: MAX_FILE_BYTES }).catch((error: unknown) => {
    // Stalwart doesn't store attachments whose transfer encoding is invalid.
    throw error instanceof Failure && error.upstreamStatus === 404 ? unreadable() : error
  })
  if (isUtf8(bytes) && !bytes.includes(ESCAPE)) return { text: bytes.toString(), isUnicode: true }
  const declared = typeof charset === 'string' ? decoder(charset)?.encoding : undefined
  return { text: decodeText(bytes, declared === 'utf-8' ? undefined : declared).text, isUnicode: false }
}

/** Uploads the text of a file that can't be parsed where and as it is. */
export async function uploadText(mail: ReadOnlyJmap, text: string): Promise<CalendarFile> {
  const { connection } = mail
  if (!connection.session.uploadUrl) throw unreadable()
  const upload = { accountId: parsingAccountId(mail), type: 'text/calendar;charset=utf-8', bytes: Buffer.from(text) }
  const blob = await uploadBlob(connection, upload)
  if (!blob) throw unreadable()
  return { blobId: blob.blobId, text }
}

/** Lets the mail server parse files. Returns the entries of each file without checking them. */
export async function parseFiles(mail: ReadOnlyJmap, files: CalendarFile[]): Promise<unknown[]> {
  const failed = () => new Failure(502, 'CALENDAR_PARSE_FAILED', 'The server could not preview this calendar file.')
  const result = await callMethod(mail.connection, {
    method: 'CalendarEvent/parse',
    accountId: parsingAccountId(mail),
    args: { blobIds: files.map(({ blobId }) => blobId) },
    using: [CALENDARS, CALENDAR_PARSE],
    callId: 'calendar-file',
  }).catch((error: unknown) => {
    // Stalwart closes the connection if a file contains no event or task.
    throw error instanceof Failure && error.code === 'CONNECTION_FAILED' ? failed() : error
  })
  if (result.kind !== 'response') throw failed()
  const parsed = objectOf(result.args.parsed)
  return files.map(({ blobId }) => parsed[blobId])
}

/**
 * The account in which calendar files are parsed. Somebody who shares only mail gives no access to calendar methods.
 */
function parsingAccountId({ connection: { session }, account }: ReadOnlyJmap): string {
  const hasCalendars = session.calendarAccounts.some(({ id }) => id === account.id)
  return hasCalendars ? account.id : (session.primaryCalendarAccountId ?? account.id)
}

export const invalidFile = (message: string) => new Failure(422, 'CALENDAR_FILE_INVALID', message)

export const unreadable = () =>
  invalidFile('A calendar attachment could not be read. The original files remain available below.')
