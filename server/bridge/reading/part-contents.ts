import { decodeTransfer } from '../../mime/charset.ts'
import { type MimeNode, partsOf } from '../../mime/parse.ts'
import type { Place } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/** Encoded bytes for each byte of text, at most: quoted-printable writes three. */
const WIDEST = 3
/** Bytes of a file's end that tell how long its lines are. */
const END = 1000
/** Quoted-printable files up to this size are read whole to know how much they hold. */
const SMALL = 65_536

export interface PartContent {
  /** Decoded. */
  bytes: Buffer
  /** Whether there is more of it. */
  isCut: boolean
}

interface Wanted {
  /** Parts whose text is shown. */
  texts: readonly MimeNode[]
  /** Most bytes of each text. */
  limit: number
  /** Whether the sizes of files have to be true, however long that takes; else only as far as that is quick. */
  isExact: boolean
}

/**
 * Reads what is shown of a message, and no more: its files stay where they are. Only the end of each is read, which tells
 * its true size; that takes the place of the estimate in `structure`.
 */
export async function readContents(
  mailbox: MailboxConnection,
  { path, uid }: Place,
  structure: MimeNode,
  { texts, limit, isExact }: Wanted,
): Promise<Map<string, PartContent>> {
  const read = async (parts: Piece[]) => {
    const [message] = parts.length > 0 ? await mailbox.fetch(path, [uid], { parts: parts.map(requested) }) : []
    return (part: Piece) => message?.parts?.get(part.node.partId!) ?? Buffer.alloc(0)
  }
  const isWhole = ({ encoding, type, size }: MimeNode) =>
    encoding === 'quoted-printable' && (size <= SMALL || (isExact && !type.startsWith('text/')))
  const files = partsOf(structure).filter((node) => node.partId && !texts.includes(node))
  const shown = texts.map((node) => beginning(node, limit))
  const whole = files.filter(isWhole).map((node) => beginning(node, Number.POSITIVE_INFINITY))
  const ends = files.filter(({ encoding }) => encoding === 'base64').map(ending)
  const bytesOf = await read([...shown, ...whole, ...ends])

  const irregular: Piece[] = []
  for (const part of ends) {
    const size = sizeFromEnd(bytesOf(part), part.start)
    if (size === undefined) irregular.push(beginning(part.node, Number.POSITIVE_INFINITY))
    else part.node.size = size
  }
  for (const part of whole) part.node.size = decodeTransfer(bytesOf(part), part.node.encoding).length
  const rest = await read(irregular)
  for (const part of irregular) part.node.size = decodeTransfer(rest(part), part.node.encoding).length
  return new Map(shown.map((part) => [part.node.partId!, contentOf(part, bytesOf(part))]))
}

/** Some bytes of a part, as sent. */
interface Piece {
  node: MimeNode
  start: number
  length: number
}

function requested({ node, start, length }: Piece) {
  return { key: node.partId!, start, maxLength: length }
}

function beginning(node: MimeNode, limit: number): Piece {
  // A server's own count can be a little short.
  return { node, start: 0, length: Math.min(encodedSize(node) + END, WIDEST * limit) }
}

function ending(node: MimeNode): Piece {
  return { node, start: Math.max(encodedSize(node) - END, 0), length: 2 * END }
}

function encodedSize({ encoding, size }: MimeNode): number {
  return encoding === 'base64' ? Math.ceil((size * 4.11) / 3) : size
}

function contentOf({ node, length }: Piece, sent: Buffer): PartContent {
  const bytes = decodeTransfer(sent, node.encoding)
  const isCut = sent.length >= length
  if (!isCut) node.size = bytes.length
  return { bytes, isCut }
}

/**
 * How many bytes a base64 file has, by its end, which begins at `start`. All lines but the last are equally long, or the
 * line breaks would not stand where they do. Nothing where that does not hold.
 */
export function sizeFromEnd(end: Buffer, start: number): number | undefined {
  if (start === 0) return decodeTransfer(end, 'base64').length
  const text = end.toString('latin1').trimEnd()
  const first = text.indexOf('\n')
  const breaks = Array.from(text.matchAll(/\n/g), ({ index }) => start + index + 1)
  const [one, two] = breaks
  if (one === undefined || two === undefined || breaks.some((at) => at % (two - one) !== 0)) return undefined
  const width = two - one - (text[first - 1] === '\r' ? 2 : 1)
  const rest = text.slice(first).replace(/[^A-Za-z0-9+/]/g, '')
  return Math.floor(((one / (two - one)) * width + rest.length) * 0.75)
}
