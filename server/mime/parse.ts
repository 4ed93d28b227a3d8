import { decodeText, decodeTransfer } from './charset.ts'
import { type ParameterValue, parseParameters } from './parameters.ts'

export interface Header {
  name: string
  /** All between the colon and the line's end, folds included. */
  value: string
}

export interface Part {
  /** Its place in the message, counted over all parts; the message itself is 0. */
  number: number
  headers: Header[]
  type: string
  charset: string | null
  disposition: string | null
  name: string | null
  cid: string | null
  language: string[] | null
  location: string | null
  /** Its bytes as sent; `content` decodes them. */
  encoded: Buffer
  encoding: string
  /** Null unless multipart. */
  subParts: Part[] | null
  /** The multipart ended within it, without its closing line. */
  isCutOff?: boolean
}

export interface ParsedMessage {
  root: Part
  parts: Part[]
  textBody: Part[]
  htmlBody: Part[]
  attachments: Part[]
}

export function parseMessage(source: Buffer): ParsedMessage {
  const parts: Part[] = []
  const root = parsePart(source, 'text/plain', parts)
  return { root, parts, ...bodies(root) }
}

export function content(part: Part): Buffer {
  return decodeTransfer(part.encoded, part.encoding)
}

/** The real server tells the size of a text after it was decoded, which is not the size of the file. */
export function statedSize(part: Part): number {
  const bytes = content(part)
  return part.type.startsWith('text/') ? Buffer.byteLength(decodeText(bytes, part.charset).text) : bytes.length
}

export function contentText(part: Part): { text: string; problem: boolean } {
  const { text, problem } = decodeText(content(part), part.charset)
  return { text: text.replaceAll('\r\n', '\n'), problem }
}

export function lastHeader(headers: readonly Header[], name: string): string | undefined {
  return headers.findLast((header) => header.name.toLowerCase() === name.toLowerCase())?.value
}

function parsePart(source: Buffer, defaultType: string, parts: Part[]): Part {
  const { headers, bodyStart } = parseHeaders(source)
  const contentType = parseParameters(lastHeader(headers, 'Content-Type') ?? defaultType)
  const disposition = parseParameters(lastHeader(headers, 'Content-Disposition') ?? '')
  const type = /^[^/\s]+\/[^/\s]+$/.test(contentType.value) ? contentType.value : 'text/plain'
  const header = (name: string) => lastHeader(headers, name)?.trim() || null
  const part: Part = {
    number: parts.length,
    headers,
    type,
    charset: contentType.parameters.get('charset') ?? (type.startsWith('text/') ? 'us-ascii' : null),
    disposition: disposition.value || null,
    name: disposition.parameters.get('filename') ?? contentType.parameters.get('name') ?? null,
    cid: header('Content-ID')?.replace(/^<|>$/g, '') ?? null,
    language:
      header('Content-Language')
        ?.split(',')
        .map((tag) => tag.trim()) ?? null,
    location: header('Content-Location'),
    encoded: source.subarray(bodyStart),
    encoding: header('Content-Transfer-Encoding')?.toLowerCase() ?? '7bit',
    subParts: null,
  }
  parts.push(part)
  if (type.startsWith('multipart/')) part.subParts = parseSubParts(part, contentType, parts)
  return part
}

export function parseHeaders(source: Buffer): { headers: Header[]; bodyStart: number } {
  const headers: Header[] = []
  let start = 0
  while (start < source.length) {
    let end = lineEnd(source, start)
    if (/^\r?\n?$/.test(source.toString('latin1', start, end))) return { headers, bodyStart: end }
    while (source[end] === 0x20 || source[end] === 0x09) end = lineEnd(source, end)
    const line = source.toString('utf8', start, end).replace(/\r?\n$/, '')
    const colon = line.indexOf(':')
    if (colon > 0) headers.push({ name: line.slice(0, colon).trimEnd(), value: line.slice(colon + 1) })
    start = end
  }
  return { headers, bodyStart: source.length }
}

function lineEnd(source: Buffer, from: number): number {
  const end = source.indexOf(0x0a, from)
  return end < 0 ? source.length : end + 1
}

function parseSubParts(part: Part, { value, parameters }: ParameterValue, parts: Part[]): Part[] {
  const boundary = Buffer.from(`--${parameters.get('boundary') ?? ''}`)
  const body = part.encoded
  const defaultType = value === 'multipart/digest' ? 'message/rfc822' : 'text/plain'
  const subParts: Part[] = []
  let start = -1
  for (let at = body.indexOf(boundary); at >= 0; at = body.indexOf(boundary, at + 1)) {
    const rest = body.toString('latin1', at + boundary.length, lineEnd(body, at))
    if ((at > 0 && body[at - 1] !== 0x0a) || !/^(--)?\s*$/.test(rest)) continue
    const end = at - (body[at - 2] === 0x0d ? 2 : 1)
    if (start >= 0) subParts.push(parsePart(body.subarray(start, Math.max(start, end)), defaultType, parts))
    start = lineEnd(body, at)
    if (rest.startsWith('--')) return subParts
  }
  if (start < 0) return subParts
  const last = parsePart(body.subarray(start), defaultType, parts)
  last.isCutOff = true
  return [...subParts, last]
}

type Bodies = Pick<ParsedMessage, 'textBody' | 'htmlBody' | 'attachments'>

const isMedia = (type: string) => /^(image|audio|video)\//.test(type)

/** What a reader shows and what it lists as attachments, by the method that RFC 8621 suggests (section 4.1.4). */
function bodies(root: Part): Bodies {
  const textBody: Part[] = []
  const htmlBody: Part[] = []
  const attachments: Part[] = []
  sort([root], 'mixed', false, htmlBody, textBody, attachments)
  return { textBody, htmlBody, attachments }
}

function sort(
  parts: Part[],
  within: string,
  inAlternative: boolean,
  html: Part[] | null,
  text: Part[] | null,
  attachments: Part[],
): void {
  const textBefore = text?.length ?? -1
  const htmlBefore = html?.length ?? -1
  for (const [index, part] of parts.entries()) {
    if (part.subParts) {
      const kind = part.type.slice('multipart/'.length)
      sort(part.subParts, kind, inAlternative || kind === 'alternative', html, text, attachments)
    } else if (!isInline(part, index, within)) {
      attachments.push(part)
    } else if (within === 'alternative') {
      const list = part.type === 'text/plain' ? text : part.type === 'text/html' ? html : attachments
      list?.push(part)
    } else {
      if (inAlternative && part.type === 'text/plain') html = null
      if (inAlternative && part.type === 'text/html') text = null
      text?.push(part)
      html?.push(part)
      if (isMedia(part.type)) attachments.push(part)
    }
  }
  if (within !== 'alternative' || !text || !html) return
  if (textBefore === text.length && htmlBefore !== html.length) text.push(...html.slice(htmlBefore))
  if (htmlBefore === html.length && textBefore !== text.length) html.push(...text.slice(textBefore))
}

function isInline(part: Part, index: number, within: string): boolean {
  const shown = part.type === 'text/plain' || part.type === 'text/html' || isMedia(part.type)
  if (part.disposition === 'attachment' || !shown || part.isCutOff) return false
  return index === 0 || (within !== 'related' && (isMedia(part.type) || !part.name))
}
