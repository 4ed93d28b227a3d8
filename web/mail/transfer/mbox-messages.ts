import { isWholeNumber } from '../../../shared/lib/json.ts'
import { type MboxLine, MboxLineReader, quotesOf } from './mbox-lines.ts'
import {
  ARCHIVE_MESSAGE_LIMIT,
  type ImportMessageFile,
  ImportReadError,
  type ImportScan,
  messageFile,
  startsWithMark,
} from './message-files.ts'

/** They differ in where a message ends, and in how lines that look like the start of one were protected. */
export const MBOX_FORMATS = {
  mboxrd: 'MBOXRD, reversible quoting',
  mboxo: 'MBOXO, legacy quoting',
  mboxcl: 'MBOXCL, lengths and quoted lines',
  mboxcl2: 'MBOXCL2, lengths and unquoted lines',
}
export type MboxFormat = keyof typeof MBOX_FORMATS

const MOST_MESSAGES = 10_000
const LONGEST_HEADER = 65_536
const LONGEST_HEADERS = 262_144
const LONGEST_GAP = 65_536
const YIELD_AFTER = 1_048_576
const LINE_FEED = 10
const SEPARATOR =
  /^From \S+ (?:Mon|Tue|Wed|Thu|Fri|Sat|Sun)\s+(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)\s+\d{1,2}\s+\d\d:\d\d(?::\d\d)?\s+(?:[A-Za-z+-]\S*\s+)?\d{4}(?:[ \t].*)?$/s
const HEADER = /^([!-9;-~]+):[ \t]*(.*)$/s
const decoder = new TextDecoder()

interface Range {
  start: number
  end: number
}

interface MboxOptions {
  format: MboxFormat
  signal: AbortSignal
  /** Bytes read so far. */
  progress: (read: number, total: number) => void
}

/** Finds the messages of a mailbox file of any size, reading it once. Only their places are kept. */
export async function readMboxMessages(file: File, uploadLimit: number, options: MboxOptions): Promise<ImportScan> {
  const { format, signal, progress } = options
  if (!Object.hasOwn(MBOX_FORMATS, format))
    throw new ImportReadError('Choose the MBOX format used by the exporting app.')
  if (file.size < 1 || uploadLimit < 1) throw new ImportReadError('Choose a nonempty MBOX within the import limits.')
  const start = (await startsWithMark(file)) ? 3 : 0
  const reader = new MboxLineReader(file, start, signal, (read) => progress(read, file.size))
  const scan = format.startsWith('mboxcl') ? scanByLength : scanBySeparator

  const messages: ImportMessageFile[] = []
  let separator = await reader.next()
  while (separator) {
    if (!isMboxSeparator(separator))
      throw new ImportReadError('This file has an invalid MBOX separator. Check the export format before importing.')
    if (messages.length === MOST_MESSAGES)
      throw new ImportReadError(
        'This MBOX contains more than 10,000 messages. Split the backup into smaller mailboxes.',
      )
    const headers = await readHeaders(reader, separator.end, format)
    const { end, quoted, next } = await scan(reader, headers, { format, fileSize: file.size })
    const stored = { start: separator.end, end }
    const length = format.startsWith('mboxcl') ? headers.length : undefined
    const size = end - separator.end - (length ? length.end - length.start : 0) - quoted
    messages.push(mboxMessage(file, messages.length + 1, { stored, length, size, format, uploadLimit }))
    separator = next
  }
  if (messages.length === 0) throw new ImportReadError('This MBOX contains no messages.')
  progress(file.size, file.size)
  return { messages, ignored: 0 }
}

function isMboxSeparator({ start, contentEnd, prefix }: MboxLine): boolean {
  // Most lines begin with another letter, and none of them is worth more than a glance.
  if (prefix[0] !== 0x46 || !SEPARATOR.test(decoder.decode(prefix))) return false
  if (contentEnd - start > prefix.length) throw new ImportReadError('An MBOX separator is too long to identify safely.')
  return true
}

/** Whether a line has lost nothing but one ">" on its way into the file. */
function isQuoted(quotes: number, format: MboxFormat): boolean {
  return quotes > 0 && (format === 'mboxrd' || (format !== 'mboxcl2' && quotes === 1))
}

interface Headers {
  bodyStart: number
  /** Where the Content-Length header lies, and what it says. */
  length?: Range & { value: string }
}

async function readHeaders(reader: MboxLineReader, start: number, format: MboxFormat): Promise<Headers> {
  const needsLength = format.startsWith('mboxcl')
  let length: Headers['length']
  let name = ''
  while (true) {
    const line = await reader.next(undefined, LONGEST_HEADER)
    if (!line || line.end > start + LONGEST_HEADERS || line.contentEnd - line.start > LONGEST_HEADER)
      throw new ImportReadError(
        'An MBOX message has incomplete or oversized headers. Nothing from this selection was imported.',
      )
    if (line.contentEnd === line.start) {
      if (name) return { bodyStart: line.end, length }
      throw new ImportReadError('An MBOX message has no recognizable headers. Check the export format.')
    }
    const text = decoder.decode(line.prefix)
    if (name && /^[ \t]/.test(text)) {
      if (name === 'content-length' && length)
        length = { ...length, end: line.end, value: `${length.value} ${text.trim()}` }
      continue
    }
    const [, found, value = ''] = HEADER.exec(text) ?? []
    if (!found) throw new ImportReadError('An MBOX message header is malformed. Check the export format.')
    name = found.toLowerCase()
    if (name !== 'content-length') continue
    if (length && needsLength) throw new ImportReadError('An MBOX message has conflicting Content-Length headers.')
    length = { start: line.start, end: line.end, value: value.trim() }
  }
}

interface Scanned {
  end: number
  /** Lines that lose a ">" when the message is opened. */
  quoted: number
  next?: MboxLine
}

interface ScanOptions {
  format: MboxFormat
  fileSize: number
}

/** The message goes on until a line that begins the next. */
async function scanBySeparator(
  reader: MboxLineReader,
  { bodyStart }: Headers,
  { format, fileSize }: ScanOptions,
): Promise<Scanned> {
  let quoted = 0
  let blank: MboxLine | undefined
  for (;;) {
    if (reader.skipText()) blank = undefined
    const line = reader.known() ?? (await reader.next())
    if (!line || isMboxSeparator(line)) {
      const end = blank?.start ?? line?.start ?? Math.max(fileSize, bodyStart)
      return { end, quoted, next: line }
    }
    blank = line.contentEnd === line.start ? line : undefined
    if (isQuoted(line.quotes, format)) quoted++
  }
}

/** The message says how long it is, and after it the next has to begin. */
async function scanByLength(
  reader: MboxLineReader,
  { bodyStart, length }: Headers,
  { format, fileSize }: ScanOptions,
): Promise<Scanned> {
  if (!length || !/^\d+$/.test(length.value))
    throw new ImportReadError(
      'This MBOX format requires one valid Content-Length header per message. Try the format used by the exporting app.',
    )
  const bytes = Number(length.value)
  if (!isWholeNumber(bytes, 0, fileSize - bodyStart))
    throw new ImportReadError('An MBOX Content-Length extends beyond the backup. The message may be incomplete.')
  const end = bodyStart + bytes
  let quoted = 0
  if (format === 'mboxcl')
    for (let line = await reader.next(end); line; line = reader.known(end) ?? (await reader.next(end))) {
      if (isQuoted(line.quotes, format)) quoted++
      reader.skipText(end)
    }
  reader.skipTo(end)

  let next = await reader.next()
  for (; next && next.contentEnd === next.start; next = await reader.next())
    if (next.end > end + LONGEST_GAP)
      throw new ImportReadError('Too much unrecognized data separates these MBOX messages.')
  if (next && !isMboxSeparator(next))
    throw new ImportReadError('An MBOX Content-Length does not lead to the next message. Check the export format.')
  return { end, quoted, next }
}

interface StoredMessage {
  stored: Range
  /** The header lines that are no part of the message. */
  length?: Range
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

/** Puts a message back as it was, within the bytes that it lies in. */
async function unquoteMboxMessage(
  bytes: Uint8Array<ArrayBuffer>,
  { stored, length, format }: Pick<StoredMessage, 'stored' | 'length' | 'format'>,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const removed = length && { start: length.start - stored.start, end: length.end - stored.start }
  let written = 0
  let pause = 0
  for (let at = 0; at < bytes.length; ) {
    if (at >= pause) {
      await new Promise((resume) => setTimeout(resume))
      signal.throwIfAborted()
      pause = at + YIELD_AFTER
    }
    if (at === removed?.start) {
      at = removed.end
      continue
    }
    if (isQuoted(quotesOf(bytes, at), format)) at++
    const feed = bytes.indexOf(LINE_FEED, at)
    const end = feed < 0 ? bytes.length : feed + 1
    bytes.copyWithin(written, at, end)
    written += end - at
    at = end
  }
  return bytes.subarray(0, written)
}
