import { isUtf8 } from 'node:buffer'
import { type EmailAddress, parseGroups } from '../../server/mime/addresses.ts'
import { bodyLists, isMedia } from '../../server/mime/body-lists.ts'
import { decodeText, decodeTransfer, isUndeclaredCharset } from '../../server/mime/charset.ts'
import { last } from '../../server/mime/headers.ts'
import { messageHeaders, type ParsedNode, parseMessage as parseTree } from '../../server/mime/parse.ts'

export interface Part extends ParsedNode {
  /** Its index among all parts of the message. The message itself is 0. */
  number: number
  /** Its bytes in their transfer encoding. `readContent` decodes them. */
  encoded: Buffer
  subParts: Part[] | null
}

export interface ParsedMessage {
  root: Part
  parts: Part[]
  textBody: Part[]
  htmlBody: Part[]
  attachments: Part[]
}

/**
 * Parses a message like Stalwart: images are attachments even if they are within the text, and so are truncated parts.
 */
export function parseMessage(source: Buffer): ParsedMessage {
  const parts: Part[] = []
  const tree = parseTreeOrHeaders(source)
  const root = numberParts({ ...tree, headers: headersOf(tree, source) }, source, parts)
  const truncatedParts = new Set(
    parts.flatMap((part) => part.subParts?.filter(({ bodyEnd }) => bodyEnd === part.bodyEnd) ?? []),
  )
  const lists = bodyLists(root, (part) => part.disposition === 'attachment' || truncatedParts.has(part))
  const attachmentSet = new Set(lists.attachments)
  return { root, parts, ...lists, attachments: parts.filter((part) => attachmentSet.has(part) || isMedia(part)) }
}

/** Parses the structure of a message. If it has too many parts, only the headers are read. */
function parseTreeOrHeaders(source: Buffer): ParsedNode {
  try {
    return parseTree(source)
  } catch {
    const type = 'text/plain'
    const emptyTree = parseTree(Buffer.from(`Content-Type: ${type}\r\n\r\n`))
    return { ...emptyTree, headers: messageHeaders(source), bodyStart: source.length, bodyEnd: source.length }
  }
}

/** Returns the headers as Stalwart reads them: always as UTF-8. */
function headersOf({ headers, bodyStart }: ParsedNode, source: Buffer): ParsedNode['headers'] {
  if (isUtf8(source.subarray(0, bodyStart))) return headers
  return headers.map(({ name, raw }) => ({ name, raw: Buffer.from(raw, 'latin1').toString() }))
}

function numberParts(node: ParsedNode, source: Buffer, parts: Part[]): Part {
  const encoded = source.subarray(node.bodyStart, node.bodyEnd)
  // Stalwart treats a multipart without parts as a file.
  const [, type = node.type] =
    (!node.subParts && /^\s*(multipart\/[^\s;]+)/i.exec(last(node.headers, 'Content-Type') ?? '')) || []
  const name = hasLostName(node) ? null : node.name
  const part: Part = { ...node, type: type.toLowerCase(), name, number: parts.length, encoded, subParts: null }
  parts.push(part)
  part.subParts = node.subParts?.map((child) => numberParts(child, source, parts)) ?? null
  return part
}

/** Whether Stalwart doesn't return the name of a file, because a line ends before it. */
function hasLostName({ headers }: ParsedNode): boolean {
  return ['Content-Disposition', 'Content-Type'].some((header) => /name=\s*\r?\n/i.test(last(headers, header) ?? ''))
}

/** Whether Stalwart can't decode a part. A quoted-printable part with an invalid "=" has an empty text and no file. */
export function isUndecodable({ encoding, encoded }: Part): boolean {
  const isQuoted = encoding?.trim().toLowerCase() === 'quoted-printable'
  return isQuoted && /=(?![0-9a-f]{2}|[ \t]*(?:\r?\n|$))/i.test(encoded.toString('latin1'))
}

export function readContent(part: Part): Buffer {
  return decodeTransfer(part.encoded, part.encoding)
}

export function readText(part: Part): { text: string; problem: boolean } {
  const { text, problem } = decodeBody(readContent(part), part.charset)
  return { text: text.replaceAll('\r\n', '\n'), problem: problem || text.includes('\ufffd') }
}

/** Without a charset, Stalwart takes all texts for UTF-8, and with some names of ASCII for windows-1252. */
function decodeBody(bytes: Buffer, charset: string | null): { text: string; problem: boolean } {
  if (charset === 'us-ascii') return { text: new TextDecoder().decode(bytes), problem: false }
  if (isUndeclaredCharset(charset)) return { text: new TextDecoder('windows-1252').decode(bytes), problem: false }
  return decodeText(bytes, charset)
}

/**
 * Returns the size that Stalwart reports. For a text it is the size after decoding, which differs from that of the
 * file.
 */
export function reportedSize(part: Part): number {
  const { text } = part.type.startsWith('text/') ? decodeBody(readContent(part), part.charset) : {}
  return text === undefined ? part.size : Buffer.byteLength(text)
}

interface AddressGroup {
  name: string | null
  addresses: EmailAddress[]
}

/** Parses addresses. If one has no name, the comment next to it is used. */
export function asGroupedAddresses(raw: string): AddressGroup[] {
  return parseGroups(raw).map(({ name, addresses }) => ({
    name,
    addresses: addresses.map(({ name, email, comment }) => ({ name: name ?? comment, email })),
  }))
}

export function asAddresses(raw: string): EmailAddress[] {
  return asGroupedAddresses(raw).flatMap((group) => group.addresses)
}
