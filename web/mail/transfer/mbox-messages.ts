import { isWholeNumber } from '../../../shared/lib/json.ts'
import { BACKUP_MESSAGE_LIMIT, toUtcTime } from '../../../shared/mail/mail-backup.ts'
import { countQuotes, type MboxLine, MboxLineReader } from './mbox-lines.ts'
import {
  ARCHIVE_MESSAGE_LIMIT,
  type ImportMessageFile,
  ImportReadError,
  type ImportScan,
  messageFile,
  startsWithByteOrderMark,
} from './message-files.ts'

/** The formats differ in how the end of a message is found and how "From " at the start of a line is quoted. */
export const MBOX_FORMATS = {
  mboxrd: 'MBOXRD, reversible quoting',
  mboxo: 'MBOXO, legacy quoting',
  mboxcl: 'MBOXCL, lengths and quoted lines',
  mboxcl2: 'MBOXCL2, lengths and unquoted lines',
}
export type MboxFormat = keyof typeof MBOX_FORMATS

const MAX_HEADER_SIZE = 65_536
const MAX_HEADERS_SIZE = 262_144
const MAX_GAP_SIZE = 65_536
const YIELD_INTERVAL_BYTES = 1_048_576
const LINE_FEED = 10
/** The sender before the date may be missing, or a name with spaces. */
const SEPARATOR =
  /^From (?:.*\s)?(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun)\s+(?<month>Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)\s+(?<day>\d{1,2})\s+(?<time>\d\d:\d\d(?::\d\d)?)\s+(?:(?<zone>[A-Za-z+-]\S*)\s+)?(?<year>\d{4})(?:[ \t].*)?$/s
/** Since version 122, Thunderbird writes only this between messages. */
const BARE_SEPARATOR = 'From '
const THUNDERBIRD_SEPARATOR = /^From (?:- |$)/
/** The bit of X-Mozilla-Status for messages that are deleted or moved, but still in the file. */
const EXPUNGED = 0x0008
const HEADER = /^([!-9;-~]+):[ \t]*(.*)$/s
const decoder = new TextDecoder()

interface Range {
  start: number
  end: number
}

interface MboxOptions {
  format: MboxFormat
  signal: AbortSignal
  onProgress: (bytesRead: number, total: number) => void
}

/**
 * Finds the messages in an MBOX file by reading it once. Only their positions are kept in memory, so the file can have
 * any size.
 */
export async function readMboxMessages(file: File, uploadLimit: number, options: MboxOptions): Promise<ImportScan> {
  const { format, signal, onProgress } = options
  if (!Object.hasOwn(MBOX_FORMATS, format))
    throw new ImportReadError('Choose the MBOX format used by the exporting app.')
  if (file.size < 1 || uploadLimit < 1) throw new ImportReadError('Choose a nonempty MBOX within the import limits.')
  const start = (await startsWithByteOrderMark(file)) ? 3 : 0
  const reader = new MboxLineReader(file, start, signal, (bytesRead) => onProgress(bytesRead, file.size))
  const scan = format.startsWith('mboxcl') ? scanByLength : scanBySeparator

  const messages: ImportMessageFile[] = []
  let separator = await reader.next()
  while (separator) {
    if (!isMboxSeparator(separator, true))
      throw new ImportReadError('This file has an invalid MBOX separator. Check the export format before importing.')
    if (messages.length === BACKUP_MESSAGE_LIMIT)
      throw new ImportReadError(
        'This MBOX contains more than 100,000 messages. Split the backup into smaller mailboxes.',
      )
    const headers = await readHeaders(reader, separator.end, format)
    const { end, quoted, next } = await scan(reader, headers, { format, fileSize: file.size })
    const stored = { start: headers.start, end }
    const contentLength = format.startsWith('mboxcl') ? headers.contentLength : undefined
    const size = end - headers.start - (contentLength ? contentLength.end - contentLength.start : 0) - quoted
    const separatorText = decoder.decode(separator.prefix)
    if (!(headers.isExpunged && THUNDERBIRD_SEPARATOR.test(separatorText)))
      messages.push({
        ...mboxMessage(file, messages.length + 1, { stored, contentLength, size, format, uploadLimit }),
        receivedAt: separatorTime(separatorText),
      })
    separator = next
  }
  if (messages.length === 0) throw new ImportReadError('This MBOX contains no messages.')
  onProgress(file.size, file.size)
  return { messages, ignored: 0 }
}

function isMboxSeparator({ start, contentEnd, prefix }: MboxLine, isAfterBlankLine: boolean): boolean {
  // Checking the first letter ("F") first is much faster, because few lines start with it.
  if (prefix[0] !== 0x46) return false
  const text = decoder.decode(prefix)
  // "From" can also be a line of a text.
  if (text === BARE_SEPARATOR) return isAfterBlankLine
  if (!SEPARATOR.test(text)) return false
  if (contentEnd - start > prefix.length) throw new ImportReadError('An MBOX separator is too long to identify safely.')
  return true
}

/** Returns the time in a separator. It is in UTC unless there is an offset (RFC 4155, appendix A). */
function separatorTime(separator: string): string | undefined {
  const { year, month, day, time, zone = '' } = SEPARATOR.exec(separator)?.groups ?? {}
  const offset = /^[+-]\d{4}$/.test(zone) ? zone : '+0000'
  return toUtcTime(Date.parse(`${day} ${month} ${year} ${time} ${offset}`))
}

/** Whether the program that wrote the file added a ">" to this line, which has to be removed. */
function isQuoted(quotes: number, format: MboxFormat): boolean {
  return quotes > 0 && (format === 'mboxrd' || (format !== 'mboxcl2' && quotes === 1))
}

interface Headers {
  /** The offset of the first header. */
  start: number
  bodyStart: number
  /** Whether Thunderbird has marked the message as deleted. */
  isExpunged: boolean
  /** The Content-Length header: its position and value. */
  contentLength?: Range & { value: string }
}

async function readHeaders(reader: MboxLineReader, separatorEnd: number, format: MboxFormat): Promise<Headers> {
  const needsLength = format.startsWith('mboxcl')
  let contentLength: Headers['contentLength']
  let start = separatorEnd
  let isExpunged: boolean | undefined
  let name = ''
  while (true) {
    const line = await reader.next(undefined, MAX_HEADER_SIZE)
    if (!line || line.end > start + MAX_HEADERS_SIZE || line.contentEnd - line.start > MAX_HEADER_SIZE)
      throw new ImportReadError(
        'An MBOX message has incomplete or oversized headers. Nothing from this selection was imported.',
      )
    if (line.contentEnd === line.start) {
      if (name) return { start, bodyStart: line.end, isExpunged: isExpunged === true, contentLength }
      throw new ImportReadError('An MBOX message has no recognizable headers. Check the export format.')
    }
    // ImportExportTools adds a second separator, which is quoted.
    if (!name && line.quotes > 0) {
      start = line.end
      continue
    }
    const text = decoder.decode(line.prefix)
    if (name && /^[ \t]/.test(text)) {
      if (name === 'content-length' && contentLength)
        contentLength = { ...contentLength, end: line.end, value: `${contentLength.value} ${text.trim()}` }
      continue
    }
    const [, headerName, value = ''] = HEADER.exec(text) ?? []
    // Old messages can have broken headers, but not at the start.
    if (!headerName && (!name || isMboxSeparator(line, true)))
      throw new ImportReadError('An MBOX message header is malformed. Check the export format.')
    name = headerName?.toLowerCase() ?? 'broken'
    // Others are from earlier copies of the message.
    if (name === 'x-mozilla-status') isExpunged ??= (Number.parseInt(value, 16) & EXPUNGED) !== 0
    if (name !== 'content-length') continue
    if (contentLength && needsLength)
      throw new ImportReadError('An MBOX message has conflicting Content-Length headers.')
    contentLength = { start: line.start, end: line.end, value: value.trim() }
  }
}

interface MessageEnd {
  end: number
  /** The number of quoted lines, each of which is one byte longer than in the original message. */
  quoted: number
  /** The separator before the next message. */
  next?: MboxLine
}

interface ScanOptions {
  format: MboxFormat
  fileSize: number
}

/** The message ends at the next separator. */
async function scanBySeparator(
  reader: MboxLineReader,
  { bodyStart }: Headers,
  { format, fileSize }: ScanOptions,
): Promise<MessageEnd> {
  let quoted = 0
  let blankLine: MboxLine | undefined
  // The line before the text is the blank one after the headers.
  let isAfterBlankLine = true
  for (;;) {
    if (reader.skipText()) {
      blankLine = undefined
      isAfterBlankLine = false
    }
    const line = reader.nextBuffered() ?? (await reader.next())
    if (!line || isMboxSeparator(line, isAfterBlankLine)) {
      const end = blankLine?.start ?? line?.start ?? Math.max(fileSize, bodyStart)
      return { end, quoted, next: line }
    }
    blankLine = line.contentEnd === line.start ? line : undefined
    isAfterBlankLine = blankLine !== undefined
    if (isQuoted(line.quotes, format)) quoted++
  }
}

/** The Content-Length header says where the message ends. The next separator must follow. */
async function scanByLength(
  reader: MboxLineReader,
  { bodyStart, contentLength }: Headers,
  { format, fileSize }: ScanOptions,
): Promise<MessageEnd> {
  if (!contentLength || !/^\d+$/.test(contentLength.value))
    throw new ImportReadError(
      'This MBOX format requires one valid Content-Length header per message. Try the format used by the exporting app.',
    )
  const bytes = Number(contentLength.value)
  if (!isWholeNumber(bytes, 0, fileSize - bodyStart))
    throw new ImportReadError('An MBOX Content-Length extends beyond the backup. The message may be incomplete.')
  const end = bodyStart + bytes
  let quoted = 0
  if (format === 'mboxcl')
    for (let line = await reader.next(end); line; line = reader.nextBuffered(end) ?? (await reader.next(end))) {
      if (isQuoted(line.quotes, format)) quoted++
      reader.skipText(end)
    }
  reader.skipTo(end)

  let next = await reader.next()
  for (; next && next.contentEnd === next.start; next = await reader.next())
    if (next.end > end + MAX_GAP_SIZE)
      throw new ImportReadError('Too much unrecognized data separates these MBOX messages.')
  if (next && !isMboxSeparator(next, true))
    throw new ImportReadError('An MBOX Content-Length does not lead to the next message. Check the export format.')
  return { end, quoted, next }
}

interface StoredMessage {
  stored: Range
  /** The Content-Length header, which was added by the program that wrote the file. */
  contentLength?: Range
  size: number
  format: MboxFormat
  uploadLimit: number
}

function mboxMessage(file: File, number: number, message: StoredMessage): ImportMessageFile {
  const { stored, size, uploadLimit } = message
  const name = `${file.name.replace(/\.(mbox|mbx)$/i, '') || 'mailbox'}-${String(number).padStart(5, '0')}.eml`
  const isTooLarge = size > uploadLimit || stored.end - stored.start > ARCHIVE_MESSAGE_LIMIT
  const issue = isTooLarge
    ? 'This MBOX message exceeds the server upload limit or the 128 MB archive message limit.'
    : undefined
  return {
    name,
    size,
    location: `${file.name} / message ${number}`,
    issue,
    async open(signal) {
      signal.throwIfAborted()
      if (issue) throw new ImportReadError(issue)
      const bytes = new Uint8Array(await file.slice(stored.start, stored.end).arrayBuffer())
      signal.throwIfAborted()
      const original = await unquoteMboxMessage(bytes, message, signal)
      if (original.length !== size)
        throw new ImportReadError('The MBOX message changed after review. Select the backup again.')
      return messageFile([original], name)
    },
  }
}

/** Restores the original message, reusing the memory of the stored one. */
async function unquoteMboxMessage(
  bytes: Uint8Array<ArrayBuffer>,
  { stored, contentLength, format }: Pick<StoredMessage, 'stored' | 'contentLength' | 'format'>,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const removed = contentLength && { start: contentLength.start - stored.start, end: contentLength.end - stored.start }
  let written = 0
  let nextYield = 0
  for (let position = 0; position < bytes.length; ) {
    if (position >= nextYield) {
      await new Promise((resume) => setTimeout(resume))
      signal.throwIfAborted()
      nextYield = position + YIELD_INTERVAL_BYTES
    }
    if (position === removed?.start) {
      position = removed.end
      continue
    }
    if (isQuoted(countQuotes(bytes, position), format)) position++
    const lineFeed = bytes.indexOf(LINE_FEED, position)
    const end = lineFeed < 0 ? bytes.length : lineFeed + 1
    bytes.copyWithin(written, position, end)
    written += end - position
    position = end
  }
  return bytes.subarray(0, written)
}
