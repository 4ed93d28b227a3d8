import { decodeTransfer, lineBreak } from './charset.ts'
import { type HeaderField, last, MOST_HEADERS, parseHeaders } from './headers.ts'
import { parseParameters } from './parameters.ts'
import { unfold } from './structured.ts'

/** The message itself has depth 0. */
export const MAX_DEPTH = 20
/** Multiparts count too. */
export const MAX_PARTS = 1_000
/** The standard allows 70 characters. */
const LONGEST_BOUNDARY = 1_000

/** A part of a message, or the message itself. */
export interface MimeNode {
  type: string
  /** Of the type, by name in lower case. */
  params: Map<string, string>
  /** Null but for text. */
  charset: string | null
  disposition: string | null
  name: string | null
  cid: string | null
  location: string | null
  language: string[] | null
  encoding: string
  /** Null where only the structure is known. */
  headers: HeaderField[] | null
  /** Null for a multipart. IMAP names the part's section so. */
  partId: string | null
  /** Null unless multipart. */
  subParts: MimeNode[] | null
  /** Decoded; an estimate where only the structure is known. */
  size: number
}

/** A part of which the message is at hand. */
export interface ParsedNode extends MimeNode {
  headers: HeaderField[]
  subParts: ParsedNode[] | null
  /** Where its body lies in the message. */
  bodyStart: number
  bodyEnd: number
}

export interface Place {
  path: string
  depth: number
  /** The type of the multipart that it is in. */
  within: string
}

export const ROOT: Place = { path: '', depth: 0, within: '' }

export function childPlace({ path, depth }: Place, index: number, within: string): Place {
  return { path: path === '' ? `${index + 1}` : `${path}.${index + 1}`, depth: depth + 1, within }
}

export const partIdAt = ({ path }: Place) => path || '1'

/** Counts the parts of one message, and refuses one that has too many or nests them too deep. */
export function partCounter(): (place: Place) => void {
  let count = 0
  return ({ depth }) => {
    if (++count > MAX_PARTS || depth > MAX_DEPTH) throw new Error('Message structure exceeds the supported limits')
  }
}

export function parseMessage(source: Uint8Array): ParsedNode {
  return parseRange({ source, admit: partCounter(), headersLeft: MOST_HEADERS }, 0, source.length, ROOT)
}

/** A part's content, with its transfer encoding undone. */
export function partBytes(source: Uint8Array, { bodyStart, bodyEnd, encoding }: ParsedNode): Buffer {
  return decodeTransfer(source.subarray(bodyStart, bodyEnd), encoding)
}

export function findPart<Node extends MimeNode>(node: Node, partId: string): Node | null {
  return partsOf(node).find((part) => part.partId === partId) ?? null
}

/** The node and all below it, each before its own parts. */
export function partsOf<Node extends MimeNode>(node: Node): Node[] {
  return [node, ...((node.subParts ?? []) as Node[]).flatMap(partsOf<Node>)]
}

/** The header fields of a whole message. */
export function messageHeaders(source: Uint8Array): HeaderField[] {
  return parseHeaders(source.subarray(0, endOfHeaders(source, 0, source.length).headerEnd))
}

/** Where the header block of a range ends, and where the body begins. */
export function endOfHeaders(source: Uint8Array, start: number, end: number): { headerEnd: number; bodyStart: number } {
  const within = (at: number) => ({
    headerEnd: Math.min(at, end),
    bodyStart: Math.min(at + lineBreak(source, at), end),
  })
  return within(lineBreak(source, start) > 0 ? start : emptyLine(source, start, end))
}

const PIECE = 65_536
const EMPTY_LINES = ['\n\n', '\n\r\n']

/** The next one, or the end. Piece by piece, as a letter mostly has one of them alone: the other is not in all of it. */
function emptyLine(source: Uint8Array, start: number, end: number): number {
  const text = Buffer.from(source.buffer, source.byteOffset, end)
  for (let from = start; from < end; from += PIECE) {
    const piece = text.subarray(from, from + PIECE + 2)
    const found = EMPTY_LINES.map((line) => piece.indexOf(line)).filter((at) => at >= 0)
    if (found.length > 0) return from + Math.min(...found) + 1
  }
  return end
}

function lineEnd(source: Uint8Array, from: number, end: number): number {
  const at = source.indexOf(0x0a, from)
  return at < 0 || at >= end ? end : at + 1
}

interface Reading {
  source: Uint8Array
  admit: (place: Place) => void
  /** Bytes of headers that are still read, of all parts together. */
  headersLeft: number
}

function parseRange(reading: Reading, start: number, end: number, place: Place): ParsedNode {
  const { source, admit } = reading
  admit(place)
  const { headerEnd, bodyStart } = endOfHeaders(source, start, end)
  const headers = parseHeaders(source.subarray(start, Math.min(headerEnd, start + reading.headersLeft)))
  reading.headersLeft = Math.max(0, reading.headersLeft - (headerEnd - start))
  const part = { ...describe(headers, place.within), headers, bodyStart, bodyEnd: end }
  if (part.type.startsWith('multipart/')) {
    const boundary = part.params.get('boundary')
    const subParts = boundary ? parseSubParts(reading, part, boundary, place) : []
    if (subParts.length > 0) return { ...part, partId: null, size: 0, subParts }
    // Without a line that begins a part, all of it is text: nothing stays hidden.
    Object.assign(part, { type: 'text/plain', charset: 'us-ascii' })
  }
  const leaf = { ...part, partId: partIdAt(place), size: 0, subParts: null }
  return { ...leaf, size: partBytes(source, leaf).length }
}

type Description = Omit<MimeNode, 'headers' | 'partId' | 'subParts' | 'size'>

/** What the header fields say of a part. */
function describe(headers: HeaderField[], within: string): Description {
  const declared = parseParameters(last(headers, 'Content-Type') ?? '')
  const type = typeWithin(within, declared.value)
  const params = type === declared.value ? declared.params : new Map<string, string>()
  const disposition = parseParameters(last(headers, 'Content-Disposition') ?? '')
  const text = (name: string) => unfold(last(headers, name) ?? '').trim()
  const cid = text('Content-ID')
  const language = last(headers, 'Content-Language')
  return {
    type,
    params,
    charset: type.startsWith('text/') ? params.get('charset') || 'us-ascii' : null,
    disposition: disposition.value || null,
    name: disposition.params.get('filename') ?? params.get('name') ?? null,
    cid: (/<([^<>]*)>/.exec(cid)?.[1] ?? cid) || null,
    location: text('Content-Location') || null,
    language: language === undefined ? null : tags(language),
    encoding: text('Content-Transfer-Encoding').toLowerCase() || '7bit',
  }
}

/** The type of a part that names this one, or none that there can be. */
export function typeWithin(multipart: string, named: string): string {
  if (/^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/.test(named)) return named
  return multipart === 'multipart/digest' ? 'message/rfc822' : 'text/plain'
}

const tags = (raw: string) =>
  unfold(raw)
    .split(',')
    .map((tag) => tag.trim())
    .filter(Boolean)

interface Body {
  type: string
  bodyStart: number
  bodyEnd: number
}

/** The parts between the lines that name the boundary. A last one without its closing line goes on to the end. */
function parseSubParts(
  reading: Reading,
  { type, bodyStart, bodyEnd }: Body,
  boundary: string,
  place: Place,
): ParsedNode[] {
  const { source } = reading
  const subParts: ParsedNode[] = []
  let start = -1
  const close = (end: number) => {
    if (start >= 0)
      subParts.push(parseRange(reading, start, Math.max(start, end), childPlace(place, subParts.length, type)))
  }
  for (const delimiter of delimiters(source, bodyStart, bodyEnd, boundary)) {
    close(beforeLineBreak(source, delimiter.start))
    if (delimiter.isLast) return subParts
    start = delimiter.end
  }
  close(bodyEnd)
  return subParts
}

interface Delimiter {
  start: number
  end: number
  isLast: boolean
}

/** The line before is part of what is looked for: in a long row of dashes, a boundary of dashes begins at each of them. */
function* delimiters(source: Uint8Array, start: number, end: number, boundary: string): Generator<Delimiter> {
  if (boundary.length > LONGEST_BOUNDARY) return
  const mark = Buffer.from(`\n--${boundary}`, 'latin1')
  const body = Buffer.from(source.buffer, source.byteOffset, end)
  // A body follows the line break that ends its headers.
  for (let before = body.indexOf(mark, start - 1); before >= 0; before = body.indexOf(mark, before + 1)) {
    const line = lineEnd(body, before + 1, end)
    const rest = body.toString('latin1', before + mark.length, line)
    if (/^(--)?[ \t]*\r?\n?$/.test(rest)) yield { start: before + 1, end: line, isLast: rest.startsWith('--') }
  }
}

function beforeLineBreak(source: Uint8Array, at: number): number {
  if (source[at - 1] !== 0x0a) return at
  return source[at - 2] === 0x0d ? at - 2 : at - 1
}
