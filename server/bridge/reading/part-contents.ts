import { batches } from '../../jmap/ids.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { decodeTransfer } from '../../mime/charset.ts'
import { type MimeNode, type ParsedNode, partBytes, partsOf } from '../../mime/parse.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { emailId, type Place } from '../ids.ts'

/** Encoded bytes for each byte of text, at most: quoted-printable writes three. */
const MAX_ENCODED_RATIO = 3
/** Bytes of a file's end that tell how long its lines are. */
const END_SIZE = 1000
/** Quoted-printable files up to this size are read whole to know how much they hold. */
const SMALL_SIZE = 65_536
/** Sections that are read at once: servers take no command of any length. */
const BATCH_SIZE = 50
const MAX_SIZES = 20_000

export interface PartContent {
  /** Decoded. */
  bytes: Buffer
  /** Whether there is more of it. */
  isTruncated: boolean
}

interface ContentRequest {
  /** Parts whose text is shown. */
  texts: readonly MimeNode[]
  /** Most bytes of each text. */
  limit: number
  /** Whether the sizes of files have to be true, however long that takes; else only as far as that is quick. */
  isExact: boolean
}

/** The true sizes of files, by message and part. */
const knownSizes = perSignIn<ExpiringCache<Map<string, number>>, Account>(
  () => new ExpiringCache({ maxSize: MAX_SIZES, sizeOf: ({ size }) => size + 1 }),
)

/**
 * Reads what is shown of a message, and no more: its files stay where they are. Only the end of each is read, which tells
 * its true size; that takes the place of the estimate in `structure`. Nothing where the server gives a part only with the
 * whole message.
 */
export async function readContents(
  call: Call,
  place: Place,
  structure: MimeNode,
  { texts, limit, isExact }: ContentRequest,
): Promise<Map<string, PartContent> | undefined> {
  const cache = knownSizes(call.account)
  const sizes = new Map(cache.get(emailId(place)))
  const isReadWhole = ({ encoding, type, size }: MimeNode) =>
    encoding === 'quoted-printable' && (size <= SMALL_SIZE || (isExact && !type.startsWith('text/')))
  const others = partsOf(structure).filter((node) => node.partId && !sizes.has(node.partId) && !texts.includes(node))
  const shownPieces = texts.map((node) => startOf(node, limit))
  const smallPieces = others.filter(isReadWhole).map((node) => startOf(node))
  const endPieces = others.filter(({ encoding }) => encoding === 'base64').map(endOf)
  const pieces = [...shownPieces, ...smallPieces, ...endPieces]
  const contents = await readPieces(call, place, pieces)
  if (contents.size < pieces.length) return undefined

  const recordSize = (piece: Piece, size: number | undefined) =>
    size !== undefined && sizes.set(piece.node.partId!, size)
  for (const piece of [...shownPieces, ...smallPieces]) recordSize(piece, wholeSize(piece, contents))
  const unmeasured = endPieces.filter((piece) => !recordSize(piece, sizeFromEnd(contents.get(piece)!, piece)))
  const wholePieces = unmeasured.map(({ node }): Piece => ({ node, start: 0 }))
  for (const [piece, bytes] of await readPieces(call, place, wholePieces))
    recordSize(piece, decodeTransfer(bytes, piece.node.encoding).length)

  cache.set(emailId(place), sizes)
  for (const node of partsOf(structure)) node.size = sizes.get(node.partId ?? '') ?? node.size
  return new Map(
    shownPieces.map((piece) => {
      const sent = contents.get(piece)!
      return [
        piece.node.partId!,
        { bytes: decodeTransfer(sent, piece.node.encoding), isTruncated: isLimitReached(piece, sent) },
      ]
    }),
  )
}

/** The same of a message that is at hand. */
export function contentsOf(source: Buffer, texts: readonly ParsedNode[]): Map<string, PartContent> {
  return new Map(texts.map((part) => [part.partId!, { bytes: partBytes(source, part), isTruncated: false }]))
}

/** Some bytes of a part, as sent. */
interface Piece {
  node: MimeNode
  start: number
  /** Without it, all the rest. */
  maxLength?: number
}

async function readPieces({ mailbox }: Call, { path, uid }: Place, pieces: Piece[]): Promise<Map<Piece, Buffer>> {
  const contents = new Map<Piece, Buffer>()
  for (const batch of batches(pieces, BATCH_SIZE)) {
    const parts = batch.map(({ node, start, maxLength }) => ({ key: node.partId!, start, maxLength }))
    const [message] = await mailbox.fetch(path, [uid], { parts })
    if (!message) throw new BridgeError('missing')
    for (const piece of batch) {
      const bytes = message.parts?.get(piece.node.partId!)
      if (bytes || piece.node.size === 0) contents.set(piece, bytes ?? Buffer.alloc(0))
    }
  }
  return contents
}

function startOf(node: MimeNode, limit = Number.POSITIVE_INFINITY): Piece {
  // A server's own count can be a little short.
  return { node, start: 0, maxLength: Math.min(encodedSize(node) + END_SIZE, MAX_ENCODED_RATIO * limit) }
}

function endOf(node: MimeNode): Piece {
  return { node, start: Math.max(encodedSize(node) - END_SIZE, 0), maxLength: 2 * END_SIZE }
}

function encodedSize({ encoding, size }: MimeNode): number {
  return encoding === 'base64' ? Math.ceil((size * 4.11) / 3) : size
}

function isLimitReached({ maxLength = Number.POSITIVE_INFINITY }: Piece, { length }: Buffer): boolean {
  return length >= maxLength
}

function wholeSize(piece: Piece, contents: ReadonlyMap<Piece, Buffer>): number | undefined {
  const sent = contents.get(piece)!
  return isLimitReached(piece, sent) ? undefined : decodeTransfer(sent, piece.node.encoding).length
}

/**
 * How many bytes a base64 file has, by its end. All lines but the last are equally long, or the line breaks would not
 * stand where they do. Nothing where that does not hold.
 */
export function sizeFromEnd(end: Buffer, { start, maxLength }: Omit<Piece, 'node'>): number | undefined {
  if (end.length === maxLength) return undefined
  if (start === 0) return decodeTransfer(end, 'base64').length
  const text = end.toString('latin1').trimEnd()
  const lineEnds = Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)
  const [first, second] = lineEnds
  if (first === undefined || second === undefined) return undefined
  const line = text.slice(first, second)
  if (lineEnds.some((at) => (start + at) % line.length !== 0)) return undefined
  const linesBefore = (start + first) / line.length
  const rest = text.slice(first).replace(/[^A-Za-z0-9+/]/g, '')
  return Math.floor((linesBefore * line.trimEnd().length + rest.length) * 0.75)
}
