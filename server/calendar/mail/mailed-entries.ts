import type { MailCalendarSelection } from '../../../shared/calendar/calendar-mail.ts'
import { isChangedDate, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { asObject, isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { exactRecord } from '../../../shared/lib/record.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { BLOB, CALENDAR_PARSE, CALENDARS } from '../../jmap/capabilities.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { objectIn, shortText } from '../../jmap/responses.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalJson, isRevision } from '../../lib/revision.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { type CalendarPart, calendarParts } from '../../mail/reading/calendar-parts.ts'
import type { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { PART_FILE_PROPERTIES } from '../../mail/reading/stored-files.ts'
import { hasTooManyExceptions } from '../conversion/check-tree.ts'
import { hasSeveralRules, mayHaveWrongTimes, withFileTimes } from '../conversion/file-times.ts'
import { hasUnquotedUri } from '../conversion/icalendar-text.ts'
import { readCalendar } from '../conversion/read-calendar.ts'
import { isTooNested } from '../conversion/too-nested.ts'
import { isProperty, keptProperties } from '../entries/file-form.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { rangeOf } from './mailed-dates.ts'

const MOST_FILES = 5
const LARGEST_FILE = 524_288
/** Of each file that comes with the letter. Invitations are shorter, and photos beside them had better not come whole. */
const SHORT_FILE = 32_768
const MOST_ENTRIES = 20
/** Named dates of the entries in one file. A series that a person has made has some hundred at most. */
const MOST_DATES = 5000

interface MailedEntries {
  parts: CalendarPart[]
  /** As the mail server reads them, each once. */
  entries: JsonObject[]
}

/** What the calendar files of a message hold, or one of them. They are not read on when `gone` fires. */
export async function mailedEntries(
  mail: ReadOnlyJmap,
  messageId: unknown,
  partId: unknown,
  gone?: AbortSignal,
): Promise<MailedEntries> {
  if (!isCalendarId(messageId) || (partId && !isCalendarId(partId)))
    throw new Failure(400, 'INVALID_ID', 'Choose a calendar attachment.')
  const letter = mail.emailAnswer(messageId, { properties: PART_FILE_PROPERTIES })
  const short = shortFiles(mail, letter)
  const parts = calendarParts(objectIn(await letter, messageId) ?? {}).filter(
    (part) => !partId || part.partId === partId,
  )
  checkFiles(parts)
  if (!mail.offers(CALENDAR_PARSE))
    throw new Failure(
      422,
      'CALENDAR_PARSE_UNAVAILABLE',
      'This server does not advertise calendar-file previews for this mail account. You can still download the file.',
    )
  const blobIds = [...new Set(parts.map(({ blobId }) => blobId))]
  const known = await short
  const texts = await Promise.all(blobIds.map((id) => known.get(id) ?? textOf(mail, id)))
  if (texts.some(isTooNested)) throw unreadable()
  const parsed = await parsedFiles(mail, blobIds)
  const read = await Promise.all(blobIds.map((id, index) => entriesOf(mail, parsed[id], texts[index]!, gone)))
  const entries = await withoutCopies(read.flat())
  if (entries.length > MOST_ENTRIES)
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_MANY',
      'This file contains more than 20 entries. Download it to review the complete calendar.',
    )
  const isNamed = (entry: unknown): entry is JsonObject => isObject(entry) && isCalendarId(entry.uid)
  if (!entries.every(isNamed)) throw invalidFile('A calendar entry is missing its identity.')
  return { parts, entries: entries.map(asRequest) }
}

/** Some mail servers, Stalwart too, ask new guests of one date to a series that these do not have (RFC 5546). */
function asRequest(entry: JsonObject): JsonObject {
  return methodOf(entry) === 'add' ? { ...entry, method: 'request' } : entry
}

/** A stranger's entries can be large: nobody waits longer than for one of them. */
async function withoutCopies(all: unknown[]): Promise<unknown[]> {
  const entries = new Map<string, unknown>()
  for (const entry of all) {
    await yieldToEventLoop()
    const content = canonicalJson(entry)
    if (!entries.has(content)) entries.set(content, entry)
  }
  return [...entries.values()]
}

const invalidFile = (message: string) => new Failure(422, 'CALENDAR_FILE_INVALID', message)

function checkFiles(parts: CalendarPart[]): void {
  if (parts.length === 0)
    throw new Failure(404, 'CALENDAR_FILE_GONE', 'This calendar attachment is no longer available.')
  if (parts.length > MOST_FILES)
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_MANY',
      'This message has more than five calendar files. Download them to review the complete calendar.',
    )
  if (!parts.every(({ size }) => isWholeNumber(size, 0, LARGEST_FILE)))
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_LARGE',
      'Calendar previews support files up to 512 KiB. You can still download these files.',
    )
}

async function parsedFiles({ connection, account }: ReadOnlyJmap, blobIds: string[]): Promise<JsonObject> {
  const failed = () => new Failure(502, 'CALENDAR_PARSE_FAILED', 'The server could not preview this calendar file.')
  const outcome = await callMethod(connection, {
    method: 'CalendarEvent/parse',
    accountId: account.id,
    args: { blobIds },
    using: [CALENDARS, CALENDAR_PARSE],
    callId: 'calendar-file',
  }).catch((error: unknown) => {
    // Stalwart hangs up over a file without an event or a task.
    throw error instanceof Failure && error.code === 'CONNECTION_FAILED' ? failed() : error
  })
  if (outcome.kind !== 'response') throw failed()
  return asObject(outcome.args.parsed)
}

/** The texts of the short files of a letter, by blob id, where the mail server gives them together with it. */
async function shortFiles(mail: ReadOnlyJmap, letter: Promise<JsonObject>): Promise<Map<unknown, string>> {
  if (!mail.offers(BLOB) || !mail.offers(CALENDAR_PARSE)) return new Map()
  const ids = resultReference(letter, '/list/*/attachments/*/blobId')
  const files = mail.call('Blob/get', { ids, properties: ['data:asText', 'size'], length: SHORT_FILE })
  const { list } = await files.catch((): JsonObject => ({}))
  const found = Array.isArray(list) ? list.filter(isObject) : []
  const isWhole = (file: JsonObject) => isWholeNumber(file.size, 0, SHORT_FILE) && isNonEmptyString(file['data:asText'])
  return new Map(found.filter(isWhole).map((file) => [file.id, String(file['data:asText'])]))
}

async function textOf({ connection, account }: ReadOnlyJmap, blobId: string): Promise<string> {
  const blob = { accountId: account.id, blobId, name: 'event.ics', type: 'text/calendar' }
  const file = await downloadBlob(connection, blob, { limit: LARGEST_FILE }).catch((error: unknown) => {
    // Stalwart keeps no file whose encoding is not clean.
    throw error instanceof Failure && error.upstreamStatus === 404 ? unreadable() : error
  })
  return file.toString()
}

async function entriesOf(mail: ReadOnlyJmap, entries: unknown, text: string, gone?: AbortSignal): Promise<unknown[]> {
  if (!Array.isArray(entries) || entries.length === 0) throw unreadable()
  if (!entries.every(isObject)) return entries
  await yieldToEventLoop()
  const dates = entries.reduce((sum, entry) => sum + Object.keys(overridesOf(entry)).length, 0)
  if (dates > MOST_DATES || entries.some(hasTooManyExceptions))
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_MANY',
      'This file contains too many single dates to be shown. Download it to review the complete calendar.',
    )
  // Mail servers read the first calendar of a file, and give an entry no identity that has none.
  const isWhole = calendarsIn(text) <= 1 && entries.every(({ uid }) => isCalendarId(uid)) && !hasUnquotedUri(text)
  if (isWhole && !entries.some(mayHaveWrongTimes) && !SEVERAL_RULES.test(text)) return entries
  const written = await readCalendar(text, gone)
  const { completed, method, entries: found = [] } = written ?? {}
  // Mail servers hang up over a file from which nothing is left.
  const isKept = isWhole || !completed || found.length === 0
  return withFileTimes(isKept ? entries : await completedEntries(mail, completed, method), found)
}

/** Two of one entry. Zones have several as well, each in a part of its own. */
const SEVERAL_RULES = /^(?:R|EX)RULE[;:].*\r?\n(?:(?!BEGIN:|END:).*\r?\n)*(?:R|EX)RULE[;:]/im

const calendarsIn = (text: string) => (text.match(/^\uFEFF?BEGIN:VCALENDAR\s*$/gim) ?? []).length

async function completedEntries(mail: ReadOnlyJmap, text: string, method?: string): Promise<JsonObject[]> {
  const { connection, account } = mail
  if (!connection.session.uploadUrl) throw unreadable()
  const upload = { accountId: account.id, type: 'text/calendar;charset=utf-8', bytes: Buffer.from(text) }
  const blob = await uploadBlob(connection, upload)
  const entries = blob && (await parsedFiles(mail, [blob.blobId]))[blob.blobId]
  if (!Array.isArray(entries) || !entries.every(isObject)) throw unreadable()
  return entries.map((entry) => ({ ...entry, ...(method && { method: method.toLowerCase() }) }))
}

const unreadable = () =>
  invalidFile('A calendar attachment could not be read. The original files remain available below.')

export const isSelection = exactRecord<MailCalendarSelection>({
  messageId: isCalendarId,
  partId: (value): value is string => value === '' || isCalendarId(value),
  sourceRevision: isRevision,
})

/** The one entry that somebody has chosen in the preview of a message, with all that came with it. */
export async function selectedEntry(
  mail: ReadOnlyJmap,
  { messageId, partId, sourceRevision }: MailCalendarSelection,
  missing: () => Failure,
  gone?: AbortSignal,
): Promise<{ entry: JsonObject; entries: JsonObject[] }> {
  const { entries } = await mailedEntries(mail, messageId, partId, gone)
  await yieldToEventLoop()
  const entry = entries.find((each) => eventFingerprint(each) === sourceRevision)
  await yieldToEventLoop()
  if (!entry) throw missing()
  return { entry, entries }
}

/** What the sender wants done with an entry (RFC 5546). */
export function methodOf({ method }: JsonObject): string {
  return shortText(method, 40).toLowerCase() || 'publish'
}

/** Whether an entry is one date of a series that the mail server did not recognise as such. */
export function hasUnreadDate(entry: JsonObject): boolean {
  return keptProperties(entry).some((row) => isProperty(row, 'recurrence-id'))
}

/**
 * Whether a mailed entry can become an event of its own; `entries` are all that came with it. One date of a series can:
 * its guests need not be asked to the others.
 */
export function isWholeEvent(entry: JsonObject, entries: JsonObject[], isStalwart: boolean): boolean {
  const isNew = ['publish', 'request'].includes(methodOf(entry)) && entry.status !== 'cancelled'
  const isDate = rangeOf(entry) || hasUnreadDate(entry)
  if (entry['@type'] !== 'Event' || !isNew || isDate || hasSeveralRules(entry)) return false
  return !isStalwart || !losesDays(entry, entries)
}

/**
 * Whether an entry comes with a changed day, of an all-day series or as one. Stalwart would show that day in place of
 * the whole series.
 */
export function losesDays({ uid }: JsonObject, entries: JsonObject[]): boolean {
  return entries.some((other) => other.uid === uid && (hasUnreadDate(other) || hasChangedDays(other)))
}

function hasChangedDays(series: JsonObject): boolean {
  return Object.values(overridesOf(series)).some(
    (patch) => isChangedDate(patch) && (series.showWithoutTime === true || patch.showWithoutTime === true),
  )
}
