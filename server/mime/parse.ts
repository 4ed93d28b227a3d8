import { decodeTransfer, lineBreak } from './charset.ts'
import { type HeaderField, last, MAX_HEADER_BYTES, parseHeaders } from './headers.ts'
import { parseParameters } from './parameters.ts'
import { unfold } from './structured.ts'

/** The message itself has depth 0. */
export const MAX_DEPTH = 20
/** Including multiparts. */
export const MAX_PARTS = 1_000
/** RFC 2046 allows 70 characters. */
const MAX_BOUNDARY_LENGTH = 1_000

/** A part of a message, or the message itself. */
export interface MimeNode {
  type: string
  /** The parameters of the type, by name in lower case. */
  params: Map<string, string>
  /** Null unless the part is text. */
  charset: string | null
  disposition: string | null
  name: string | null
  cid: string | null
  location: string | null
  language: string[] | null
  encoding: string
  /** Null if only the structure is known. */
  headers: HeaderField[] | null
  /** The section number as in IMAP. Null for a multipart. */
  partId: string | null
  /** Null unless the part is a multipart. */
  subParts: MimeNode[] | null
  /** The size after decoding. An estimate if only the structure is known. */
  size: number
}

/** A part of a message whose source is available. */
export interface ParsedNode extends MimeNode {
  headers: HeaderField[]
  subParts: ParsedNode[] | null
  /** The position of its body in the source. */
  bodyStart: number
  bodyEnd: number
}

export interface TreePosition {
  path: string
  depth: number
  /** The type of the parent. */
  parentType: string
}

export const ROOT: TreePosition = { path: '', depth: 0, parentType: '' }

export function childPosition({ path, depth }: TreePosition, index: number, parentType: string): TreePosition {
  return { path: path === '' ? `${index + 1}` : `${path}.${index + 1}`, depth: depth + 1, parentType }
}

export const partIdAt = ({ path }: TreePosition) => path || '1'

/** Counts the parts of a message. Throws if there are too many, or if they are nested too deeply. */
export function createPartCounter(): (position: TreePosition) => void {
  let count = 0
  return ({ depth }) => {
    if (++count > MAX_PARTS || depth > MAX_DEPTH) throw new Error('Message structure exceeds the supported limits')
  }
}

export function parseMessage(source: Uint8Array): ParsedNode {
  return parseRange(
    { source, countPart: createPartCounter(), remainingHeaderBytes: MAX_HEADER_BYTES },
    0,
    source.length,
    ROOT,
  )
}

/** Returns the decoded content of a part. */
export function partBytes(source: Uint8Array, { bodyStart, bodyEnd, encoding }: ParsedNode): Buffer {
  return decodeTransfer(source.subarray(bodyStart, bodyEnd), encoding)
}

export function findPart<Node extends MimeNode>(node: Node, partId: string): Node | null {
  return partsOf(node).find((part) => part.partId === partId) ?? null
}

/** Returns a node and all of its descendants, parents first. */
export function partsOf<Node extends MimeNode>(node: Node): Node[] {
  return [node, ...((node.subParts ?? []) as Node[]).flatMap(partsOf<Node>)]
}

/** Returns the header fields of a message. */
export function messageHeaders(source: Uint8Array): HeaderField[] {
  return parseHeaders(source.subarray(0, endOfHeaders(source, 0, source.length).headerEnd))
}

/** Returns the position where the header block ends, and where the body starts. */
export function endOfHeaders(source: Uint8Array, start: number, end: number): { headerEnd: number; bodyStart: number } {
  const limitToEnd = (at: number) => ({
    headerEnd: Math.min(at, end),
    bodyStart: Math.min(at + lineBreak(source, at), end),
  })
  return limitToEnd(lineBreak(source, start) > 0 ? start : findEmptyLine(source, start, end))
}

const SEARCH_CHUNK_SIZE = 65_536
const EMPTY_LINES = ['\n\n', '\n\r\n']

/**
 * Returns the position of the next empty line, or the end. Searches in chunks, since most messages contain only one of
 * the two forms. Searching for the other one would read the whole message.
 */
function findEmptyLine(source: Uint8Array, start: number, end: number): number {
  const text = Buffer.from(source.buffer, source.byteOffset, end)
  for (let from = start; from < end; from += SEARCH_CHUNK_SIZE) {
    const chunk = text.subarray(from, from + SEARCH_CHUNK_SIZE + 2)
    const positions = EMPTY_LINES.map((line) => chunk.indexOf(line)).filter((at) => at >= 0)
    if (positions.length > 0) return from + Math.min(...positions) + 1
  }
  return end
}

function findLineEnd(source: Uint8Array, from: number, end: number): number {
  const at = source.indexOf(0x0a, from)
  return at < 0 || at >= end ? end : at + 1
}

interface ParseContext {
  source: Uint8Array
  countPart: (position: TreePosition) => void
  /** The number of header bytes that may still be parsed, for all parts together. */
  remainingHeaderBytes: number
}

function parseRange(context: ParseContext, start: number, end: number, position: TreePosition): ParsedNode {
  const { source, countPart } = context
  countPart(position)
  const { headerEnd, bodyStart } = endOfHeaders(source, start, end)
  const headers = parseHeaders(source.subarray(start, Math.min(headerEnd, start + context.remainingHeaderBytes)))
  context.remainingHeaderBytes = Math.max(0, context.remainingHeaderBytes - (headerEnd - start))
  const part = { ...parsePartProperties(headers, position.parentType), headers, bodyStart, bodyEnd: end }
  if (part.type.startsWith('multipart/')) {
    const boundary = part.params.get('boundary')
    const subParts = boundary ? parseSubParts(context, part, boundary, position) : []
    if (subParts.length > 0) return { ...part, partId: null, size: 0, subParts }
    // Without any boundary line, everything is shown as text, so that nothing is hidden.
    Object.assign(part, { type: 'text/plain', charset: 'us-ascii' })
  }
  const leaf = { ...part, partId: partIdAt(position), size: 0, subParts: null }
  return { ...leaf, size: partBytes(source, leaf).length }
}

type PartProperties = Omit<MimeNode, 'headers' | 'partId' | 'subParts' | 'size'>

/** Returns the properties of a part that come from its header fields. */
function parsePartProperties(headers: HeaderField[], parentType: string): PartProperties {
  const declared = parseParameters(last(headers, 'Content-Type') ?? '')
  const type = validTypeOrDefault(parentType, declared.value)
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
    language: language === undefined ? null : splitLanguages(language),
    encoding: text('Content-Transfer-Encoding').toLowerCase() || '7bit',
  }
}

/** Returns the declared type of a part, or the default one if that is missing or invalid (RFC 2046, section 5.1.5). */
export function validTypeOrDefault(parentType: string, declared: string): string {
  if (/^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/.test(declared)) return declared
  return parentType === 'multipart/digest' ? 'message/rfc822' : 'text/plain'
}

const splitLanguages = (raw: string) =>
  unfold(raw)
    .split(',')
    .map((tag) => tag.trim())
    .filter(Boolean)

interface Body {
  type: string
  bodyStart: number
  bodyEnd: number
}

/** Parses the parts between the boundary lines. If the last one isn't closed, it extends to the end. */
function parseSubParts(
  context: ParseContext,
  { type, bodyStart, bodyEnd }: Body,
  boundary: string,
  position: TreePosition,
): ParsedNode[] {
  const { source } = context
  const subParts: ParsedNode[] = []
  let start = -1
  const close = (end: number) => {
    if (start >= 0)
      subParts.push(parseRange(context, start, Math.max(start, end), childPosition(position, subParts.length, type)))
  }
  for (const delimiter of findDelimiters(source, bodyStart, bodyEnd, boundary)) {
    close(skipLineBreakBefore(source, delimiter.start))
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

/**
 * Finds the boundary lines. The search includes the line break before them. Otherwise, a boundary of dashes would match
 * at every position in a long row of dashes.
 */
function* findDelimiters(source: Uint8Array, start: number, end: number, boundary: string): Generator<Delimiter> {
  if (boundary.length > MAX_BOUNDARY_LENGTH) return
  const boundaryLine = Buffer.from(`\n--${boundary}`, 'latin1')
  const body = Buffer.from(source.buffer, source.byteOffset, end)
  // The search starts one byte earlier, since the body follows a line break.
  for (
    let position = body.indexOf(boundaryLine, start - 1);
    position >= 0;
    position = body.indexOf(boundaryLine, position + 1)
  ) {
    const line = findLineEnd(body, position + 1, end)
    const rest = body.toString('latin1', position + boundaryLine.length, line)
    if (/^(--)?[ \t]*\r?\n?$/.test(rest)) yield { start: position + 1, end: line, isLast: rest.startsWith('--') }
  }
}

function skipLineBreakBefore(source: Uint8Array, at: number): number {
  if (source[at - 1] !== 0x0a) return at
  return source[at - 2] === 0x0d ? at - 2 : at - 1
}
