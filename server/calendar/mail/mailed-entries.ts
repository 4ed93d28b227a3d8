import type { MailCalendarSelection } from '../../../shared/calendar/calendar-mail.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { exactRecord } from '../../../shared/lib/record.ts'
import { CALENDAR_PARSE, CALENDARS } from '../../jmap/capabilities.ts'
import { objectIn, shortText } from '../../jmap/responses.ts'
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
import { withSingleOrganizer } from '../entries/series-guests.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import {
  downloadText,
  invalidFile,
  MAX_FILE_BYTES,
  parseFiles,
  readFile,
  readShortFiles,
  unreadable,
  uploadText,
} from './calendar-files.ts'
import { hasAllDayExceptions, hasUnreadRecurrenceId, rangeOf } from './mailed-occurrences.ts'

const MAX_FILES = 5
const MAX_ENTRIES = 20
/** Of all entries in one file. A series that somebody made by hand has a few hundred at most. */
const MAX_EXCEPTIONS = 5000

interface MailedEntries {
  parts: CalendarPart[]
  /** Without duplicates. */
  entries: JsonObject[]
}

/** Reads the entries in the calendar files of a message, or in one of them. Stops when `signal` is aborted. */
export async function mailedEntries(
  mail: ReadOnlyJmap,
  messageId: unknown,
  partId: unknown,
  signal?: AbortSignal,
): Promise<MailedEntries> {
  if (!isCalendarId(messageId) || (partId && !isCalendarId(partId)))
    throw new Failure(400, 'INVALID_ID', 'Choose a calendar attachment.')
  const message = mail.emailResponse(messageId, { properties: PART_FILE_PROPERTIES })
  const shortTexts = readShortFiles(mail, message)
  const parts = calendarParts(objectIn(await message, messageId) ?? {}).filter(
    (part) => !partId || part.partId === partId,
  )
  checkFiles(parts)
  const hasCalendars = mail.connection.session.capabilities.includes(CALENDARS)
  if (hasCalendars && !mail.supports(CALENDAR_PARSE))
    throw new Failure(
      422,
      'CALENDAR_PARSE_UNAVAILABLE',
      'This server does not advertise calendar-file previews for this mail account. You can still download the file.',
    )
  const uniqueParts = [...new Map(parts.map((part) => [part.blobId, part])).values()]
  const entryLists = hasCalendars
    ? await parseOnServer(mail, uniqueParts, await shortTexts, signal)
    : await Promise.all(uniqueParts.map((part) => parseHere(mail, part, signal)))
  const entries = await withoutDuplicates(entryLists.flat())
  if (entries.length > MAX_ENTRIES)
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_MANY',
      'This file contains more than 20 entries. Download it to review the complete calendar.',
    )
  const hasUid = (entry: unknown): entry is JsonObject => isObject(entry) && isCalendarId(entry.uid)
  if (!entries.every(hasUid)) throw invalidFile('A calendar entry is missing its identity.')
  return { parts, entries: entries.map(asRequest).map(withSingleOrganizer) }
}

/**
 * Treats ADD (RFC 5546) as a request. Some mail servers, Stalwart included, send it to new guests of one occurrence,
 * who don't have the series.
 */
function asRequest(entry: JsonObject): JsonObject {
  return methodOf(entry) === 'add' ? { ...entry, method: 'request' } : entry
}

/** Lets other requests continue after each entry, because those of outsiders can be large. */
async function withoutDuplicates(all: unknown[]): Promise<unknown[]> {
  const entries = new Map<string, unknown>()
  for (const entry of all) {
    await yieldToEventLoop()
    const content = canonicalJson(entry)
    if (!entries.has(content)) entries.set(content, entry)
  }
  return [...entries.values()]
}

function checkFiles(parts: CalendarPart[]): void {
  if (parts.length === 0)
    throw new Failure(404, 'CALENDAR_FILE_GONE', 'This calendar attachment is no longer available.')
  if (parts.length > MAX_FILES)
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_MANY',
      'This message has more than five calendar files. Download them to review the complete calendar.',
    )
  if (!parts.every(({ size }) => isWholeNumber(size, 0, MAX_FILE_BYTES)))
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_LARGE',
      'Calendar previews support files up to 512 KiB. You can still download these files.',
    )
}

async function parseOnServer(
  mail: ReadOnlyJmap,
  parts: CalendarPart[],
  texts: Map<unknown, string>,
  signal?: AbortSignal,
): Promise<unknown[][]> {
  const files = await Promise.all(parts.map((part) => readFile(mail, part, texts)))
  if (files.some(({ text }) => isTooNested(text))) throw unreadable()
  const parsed = await parseFiles(mail, files)
  return Promise.all(files.map(({ text }, index) => readEntries(mail, parsed[index], text, signal)))
}

/** Some mail servers have no calendars, such as IMAP servers and Cyrus, but people want to know when a meeting is. */
async function parseHere(mail: ReadOnlyJmap, part: CalendarPart, signal?: AbortSignal): Promise<JsonObject[]> {
  const { text } = await downloadText(mail, part)
  const { method = '', entries = [] } = (await readCalendar(text, signal)) ?? {}
  if (entries.length === 0) throw unreadable()
  checkExceptions(entries)
  return entries.map((entry) => ({ ...withCalendarAddresses(entry), method: method.toLowerCase() }))
}

/** Adds the addresses as mail servers return them. In the entries of a file, they have the names of RFC 8984. */
function withCalendarAddresses(entry: JsonObject): JsonObject {
  const guests = Object.entries(objectOf(entry.participants)).map(([id, value]) => {
    const guest = objectOf(value)
    return [id, { ...guest, calendarAddress: objectOf(guest.sendTo).imip }]
  })
  return {
    ...entry,
    organizerCalendarAddress: objectOf(entry.replyTo).imip,
    participants: Object.fromEntries(guests),
  }
}

async function readEntries(
  mail: ReadOnlyJmap,
  entries: unknown,
  text: string,
  signal?: AbortSignal,
): Promise<unknown[]> {
  if (!Array.isArray(entries) || entries.length === 0) throw unreadable()
  if (!entries.every(isObject)) return entries
  await yieldToEventLoop()
  checkExceptions(entries)
  // Mail servers read only the first calendar of a file, and don't generate missing UIDs.
  const isWhole = calendarsIn(text) <= 1 && entries.every(({ uid }) => isCalendarId(uid)) && !hasUnquotedUri(text)
  if (isWhole && !entries.some(mayHaveWrongTimes) && !SEVERAL_RULES.test(text)) return entries
  const file = await readCalendar(text, signal)
  const { completed, method, entries: fileEntries = [] } = file ?? {}
  // Mail servers close the connection if a file contains no entries.
  const useOriginal = isWhole || !completed || fileEntries.length === 0
  return withFileTimes(useOriginal ? entries : await parseCompletedText(mail, completed, method), fileEntries)
}

function checkExceptions(entries: JsonObject[]): void {
  const exceptions = entries.reduce((sum, entry) => sum + Object.keys(overridesOf(entry)).length, 0)
  if (exceptions > MAX_EXCEPTIONS || entries.some(hasTooManyExceptions))
    throw new Failure(
      413,
      'CALENDAR_FILE_TOO_MANY',
      'This file contains too many individual occurrences to display. Download it to review the complete calendar.',
    )
}

/** Matches several rules in one component. The components of a time zone have one each. */
const SEVERAL_RULES = /^(?:R|EX)RULE[;:].*\r?\n(?:(?!BEGIN:|END:).*\r?\n)*(?:R|EX)RULE[;:]/im

const calendarsIn = (text: string) => (text.match(/^\uFEFF?BEGIN:VCALENDAR\s*$/gim) ?? []).length

async function parseCompletedText(mail: ReadOnlyJmap, text: string, method?: string): Promise<JsonObject[]> {
  const [entries] = await parseFiles(mail, [await uploadText(mail, text)])
  if (!Array.isArray(entries) || !entries.every(isObject)) throw unreadable()
  return entries.map((entry) => ({ ...entry, ...(method && { method: method.toLowerCase() }) }))
}

export const isSelection = exactRecord<MailCalendarSelection>({
  messageId: isCalendarId,
  partId: (value): value is string => value === '' || isCalendarId(value),
  sourceRevision: isRevision,
})

/**
 * Reads the entry that the user selected in the preview of a message, together with all other entries of the message.
 */
export async function selectedEntry(
  mail: ReadOnlyJmap,
  { messageId, partId, sourceRevision }: MailCalendarSelection,
  missing: () => Failure,
  signal?: AbortSignal,
): Promise<{ entry: JsonObject; entries: JsonObject[] }> {
  const { entries } = await mailedEntries(mail, messageId, partId, signal)
  await yieldToEventLoop()
  const entry = entries.find((each) => eventFingerprint(each) === sourceRevision)
  await yieldToEventLoop()
  if (!entry) throw missing()
  return { entry, entries }
}

/** Returns the iTIP method of an entry (RFC 5546). */
export function methodOf({ method }: JsonObject): string {
  return shortText(method, 40).toLowerCase() || 'publish'
}

/**
 * Whether a mailed entry can be added as a new event. That includes one occurrence of a series, because its guests may
 * not be invited to the others. `entries` are all entries of the message.
 */
export function isAddable(entry: JsonObject, entries: JsonObject[], isStalwart: boolean): boolean {
  const isNew = ['publish', 'request'].includes(methodOf(entry)) && entry.status !== 'cancelled'
  const hasUnclearScope = rangeOf(entry) || hasUnreadRecurrenceId(entry)
  if (entry['@type'] !== 'Event' || !isNew || hasUnclearScope || hasSeveralRules(entry)) return false
  return !isStalwart || !hasAllDayExceptions(entry, entries)
}
