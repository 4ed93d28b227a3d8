import { randomUUID } from 'node:crypto'
import { type JsonObject, object, text } from '../../../shared/lib/json.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { MAX_DEPTH, MAX_PARTS } from '../../mime/parse.ts'
import { fold, namedField, transferEncode } from '../../mime/write.ts'
import { octets } from '../../mime/write-headers.ts'
import { clean, givenHeaders, invalid, messageHeaders, unstructured } from './message-headers.ts'

/** Bytes that are encoded before others have their turn: whole lines of base64. */
const PORTION = 57 * 16_384
const CRLF = Buffer.from('\r\n')
const LONGEST_NAME = 1024
const OF_PARTS = ['content-type', 'content-transfer-encoding', 'content-disposition', 'content-id', 'mime-version']

/** The body of a letter that has none. */
const EMPTY = { type: 'text/plain', partId: 'empty' }

/** Gives the bytes of a blob; nothing when it is gone. */
export type ReadBlob = (blobId: string) => Promise<Buffer | undefined>

/** Writes the message that an Email object describes. What cannot be written as it is meant is refused. */
export async function buildMessage(email: JsonObject, readBlob: ReadBlob, now: number): Promise<Buffer> {
  const { bodyValues } = email
  const chunks: Uint8Array[] = []
  const write = (lines: string[]) => chunks.push(Buffer.from(`${lines.join('\r\n')}\r\n`, 'latin1'))
  let count = 0
  await writePart(bodyStructure(email), 0, messageHeaders(email, now))
  return Buffer.concat(chunks)

  async function writePart(part: unknown, depth: number, headers: string[] = []): Promise<void> {
    if (!object(part) || ++count > MAX_PARTS || depth > MAX_DEPTH) throw invalid('Invalid body structure')
    const { subParts } = part
    const type = String(part.type ?? (subParts ? 'multipart/mixed' : 'text/plain')).toLowerCase()
    if (!/^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/.test(type)) throw invalid('Invalid media type')
    headers.push(...givenHeaders(part, OF_PARTS))
    if (!type.startsWith('multipart/')) return writeLeaf(part, type, headers)

    if (!Array.isArray(subParts) || subParts.length === 0) throw invalid('A multipart needs parts')
    const boundary = `tavro-${randomUUID()}`
    write([...headers, fold(`Content-Type: ${type}; boundary="${boundary}"`), ''])
    for (const subPart of subParts) {
      write([`--${boundary}`])
      await writePart(subPart, depth + 1)
      chunks.push(CRLF)
    }
    write([`--${boundary}--`])
  }

  async function writeLeaf(part: JsonObject, type: string, headers: string[]): Promise<void> {
    if (text(part.partId) && !part.blobId) {
      const value = object(bodyValues) ? bodyValues[part.partId] : undefined
      write([...headers, ...partHeaders(part, `${type}; charset=utf-8`, 'quoted-printable'), ''])
      chunks.push(quotedPrintable(part === EMPTY ? '' : wholeText(value, type)))
      return
    }
    if (!text(part.blobId)) throw invalid('A body part needs a partId or blobId')
    const bytes = await readBlob(part.blobId)
    if (!bytes) throw invalid('An attachment is unavailable')
    const charset =
      type.startsWith('text/') && text(part.charset) ? part.charset.replace(/[^\w.-]/g, '') || 'utf-8' : ''
    const isMessage = type === 'message/rfc822'
    const declared = charset ? `${type}; charset=${charset}` : type
    write([...headers, ...partHeaders(part, declared, isMessage ? '8bit' : 'base64'), ''])
    if (isMessage) chunks.push(bytes)
    else for await (const lines of base64(bytes)) chunks.push(lines)
  }
}

/** A letter is given as a tree, or as lists that are the usual tree. */
function bodyStructure({ bodyStructure, textBody, htmlBody, attachments }: JsonObject): unknown {
  if (bodyStructure) {
    if (textBody || htmlBody || attachments) throw invalid('Use bodyStructure or the body lists, not both')
    return bodyStructure
  }
  const [texts, htmls, files] = [textBody, htmlBody, attachments].map((list) => (Array.isArray(list) ? list : []))
  if (texts!.length > 1 || htmls!.length > 1) throw invalid('Only one text and one HTML body are supported')
  const bodies = [
    ...texts!.map((part) => ({ type: 'text/plain', ...part })),
    ...htmls!.map((part) => ({ type: 'text/html', ...part })),
  ]
  const body = bodies.length > 1 ? { type: 'multipart/alternative', subParts: bodies } : (bodies[0] ?? EMPTY)
  return files!.length > 0 ? { type: 'multipart/mixed', subParts: [body, ...files!] } : body
}

function wholeText(value: unknown, type: string): string {
  const { value: content, isTruncated, isEncodingProblem }: JsonObject = object(value) ? value : {}
  if (typeof content !== 'string' || isTruncated === true || isEncodingProblem === true || !type.startsWith('text/'))
    throw invalid('A body value is missing or unusable')
  return content
}

function partHeaders(part: JsonObject, type: string, encoding: string): string[] {
  const name = given(part.name, (value) => value.length <= LONGEST_NAME, 'Invalid part name')
  const disposition = given(part.disposition, (value) => /^[a-z0-9-]{1,40}$/i.test(value), 'Invalid disposition')
  const cid = given(part.cid, (value) => /^[^\s<>]{1,255}$/.test(value), 'Invalid content id')
  const cleanName = name === undefined ? undefined : clean(name)
  const placed = disposition ?? (name === undefined ? undefined : 'attachment')
  return [
    namedField('Content-Type', type, 'name', cleanName),
    `Content-Transfer-Encoding: ${encoding}`,
    ...(placed ? [namedField('Content-Disposition', placed.toLowerCase(), 'filename', cleanName)] : []),
    ...(cid ? [octets(`Content-ID: <${cid}>`)] : []),
    ...(text(part.location) ? [unstructured('Content-Location', part.location)] : []),
  ]
}

function given(value: unknown, fits: (value: string) => boolean, complaint: string): string | undefined {
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string' || !fits(value)) throw invalid(complaint)
  return value
}

/** It ends as the text does, though its last line ends as all do. */
function quotedPrintable(value: string): Buffer {
  const body = transferEncode(Buffer.from(value.replace(/\r?\n/g, '\r\n')), 'quoted-printable')
  return Buffer.from(body === '' || body.endsWith('\r\n') ? body : `${body}=\r\n`, 'latin1')
}

async function* base64(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let start = 0; start < bytes.length; start += PORTION) {
    if (start > 0) await othersTurn()
    yield Buffer.from(transferEncode(bytes.subarray(start, start + PORTION), 'base64'), 'latin1')
  }
}
