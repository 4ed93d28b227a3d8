import { batches } from '../../jmap/ids.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { decodeTransfer } from '../../mime/charset.ts'
import { type MimeNode, type ParsedNode, partBytes, partsOf } from '../../mime/parse.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { emailId, type Place } from '../ids.ts'

/** Quoted-printable takes up to three bytes for each byte of text. */
const MAX_ENCODED_RATIO = 3
/** So many bytes at the end of a file show how long its lines are. */
const END_SIZE = 1000
/** Up to this size, quoted-printable files are read completely to determine their real size. */
const SMALL_SIZE = 65_536
/** Servers limit the length of commands. */
const BATCH_SIZE = 50
const MAX_SIZES = 20_000

export interface PartContent {
  /** The decoded bytes. */
  bytes: Buffer
  /** Whether there is more. */
  isTruncated: boolean
}

interface ContentRequest {
  /** The parts whose text is shown. */
  texts: readonly MimeNode[]
  /** The maximum size of each text, in bytes. */
  limit: number
  /** Whether the sizes of files have to be exact, however long that takes. */
  isExact: boolean
}

/** The real sizes of files, by message and part. */
const knownSizes = perSignIn<ExpiringCache<Map<string, number>>, Account>(
  () => new ExpiringCache({ maxSize: MAX_SIZES, sizeOf: ({ size }) => size + 1 }),
)

/**
 * Reads the texts of a message, but not its files. Of each file, only the end is read to calculate the real size, which
 * replaces the estimate in `structure`. Returns undefined if the server can't return single parts.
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
      const encoded = contents.get(piece)!
      return [
        piece.node.partId!,
        { bytes: decodeTransfer(encoded, piece.node.encoding), isTruncated: isLimitReached(piece, encoded) },
      ]
    }),
  )
}

/** Returns the texts of a message that is in memory. */
export function contentsOf(source: Buffer, texts: readonly ParsedNode[]): Map<string, PartContent> {
  return new Map(texts.map((part) => [part.partId!, { bytes: partBytes(source, part), isTruncated: false }]))
}

/** A range of an encoded part. */
interface Piece {
  node: MimeNode
  start: number
  /** The default is the rest. */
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
  // Some servers report a slightly smaller size.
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
  const encoded = contents.get(piece)!
  return isLimitReached(piece, encoded) ? undefined : decodeTransfer(encoded, piece.node.encoding).length
}

/**
 * Calculates the size of a base64 file from its end. That works if all lines but the last have the same length, which
 * the positions of the line breaks show. Otherwise, returns undefined.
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
