/*
 * Turns a JMAP Email object into the bytes of a MIME message. bodyStructure first brings both ways
 * of describing a body into one tree, which writePart then walks depth first, appending headers,
 * boundaries and encoded content to one shared list of chunks. Since the order of the chunks is
 * the order of the message, parts are written strictly one after the other. Anything invalid
 * throws, so no partial message is ever returned.
 */
import { randomUUID } from 'node:crypto'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { MAX_DEPTH, MAX_PARTS } from '../../mime/parse.ts'
import { fieldWithFileName, fold, transferEncode } from '../../mime/write.ts'
import { toByteString } from '../../mime/write-headers.ts'
import { customHeaders, invalidMessage, messageHeaders, toSingleLine, unstructured } from './message-headers.ts'

/** Encoding is interrupted after so many bytes, which are whole lines of base64, to let other requests in between. */
const BATCH_SIZE = 57 * 16_384
const CRLF = Buffer.from('\r\n')
const MAX_NAME_LENGTH = 1024
const PART_HEADERS = ['content-type', 'content-transfer-encoding', 'content-disposition', 'content-id', 'mime-version']

/** Used for a message without a body. */
const EMPTY_BODY = { type: 'text/plain', partId: 'empty' }

/** Returns the content of a blob, or undefined if it no longer exists. */
export type ReadBlob = (blobId: string) => Promise<Buffer | undefined>

/** Creates the message that an Email object describes. Throws if it can't be expressed exactly. */
export async function buildMessage(email: JsonObject, readBlob: ReadBlob, now: number): Promise<Buffer> {
  const { bodyValues } = email
  const chunks: Uint8Array[] = []
  // Latin-1 writes one byte per character, so lines must already be encoded as byte strings. An
  // empty last line gives the blank line that ends the headers.
  const write = (lines: string[]) => chunks.push(Buffer.from(`${lines.join('\r\n')}\r\n`, 'latin1'))
  // Counts the parts of the whole tree, multiparts included, not those of one level.
  let count = 0
  await writePart(bodyStructure(email), 0, messageHeaders(email, now))
  return Buffer.concat(chunks)

  async function writePart(part: unknown, depth: number, headers: string[] = []): Promise<void> {
    if (!isObject(part) || ++count > MAX_PARTS || depth > MAX_DEPTH) throw invalidMessage('Invalid body structure')
    const { subParts } = part
    // An empty subParts array is truthy too, so it makes a multipart, which is then refused below.
    const type = String(part.type ?? (subParts ? 'multipart/mixed' : 'text/plain')).toLowerCase()
    // The type is copied into a header, so the pattern leaves no room for spaces, semicolons or
    // line breaks.
    if (!/^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/.test(type)) throw invalidMessage('Invalid media type')
    headers.push(...customHeaders(part, PART_HEADERS))
    if (!type.startsWith('multipart/')) return writeLeaf(part, type, headers)

    if (!Array.isArray(subParts) || subParts.length === 0) throw invalidMessage('A multipart needs parts')
    const boundary = `tavro-${randomUUID()}`
    write([...headers, fold(`Content-Type: ${type}; boundary="${boundary}"`), ''])
    for (const subPart of subParts) {
      write([`--${boundary}`])
      // Only the root receives the message headers; a nested part starts with a new, empty list.
      // Without the await, chunks of different parts would mix.
      await writePart(subPart, depth + 1)
      // This line break belongs to the boundary that follows, not to the part. A text "Hi" is thus
      // written as "Hi=", CRLF, CRLF and the boundary, and is read back as "Hi" without a line
      // break.
      chunks.push(CRLF)
    }
    write([`--${boundary}--`])
  }

  async function writeLeaf(part: JsonObject, type: string, headers: string[]): Promise<void> {
    // If a part has both a partId and a blobId, the blob is used.
    if (isNonEmptyString(part.partId) && !part.blobId) {
      const value = isObject(bodyValues) ? bodyValues[part.partId] : undefined
      write([...headers, ...partHeaders(part, `${type}; charset=utf-8`, 'quoted-printable'), ''])
      // Compared by identity, so bodyStructure must pass EMPTY_BODY on uncopied. A client's own
      // part with the partId "empty" still needs a body value.
      chunks.push(quotedPrintable(part === EMPTY_BODY ? '' : completeText(value, type)))
      return
    }
    if (!isNonEmptyString(part.blobId)) throw invalidMessage('A body part needs a partId or blobId')
    const bytes = await readBlob(part.blobId)
    if (!bytes) throw invalidMessage('An attachment is unavailable')
    // Only text keeps a charset. Characters that could end the parameter are removed, and if
    // nothing remains, utf-8 is declared: "iso-8859-1" stays as it is, while "???" becomes utf-8.
    const charset =
      type.startsWith('text/') && isNonEmptyString(part.charset) ? part.charset.replace(/[^\w.-]/g, '') || 'utf-8' : ''
    const isMessage = type === 'message/rfc822'
    const declared = charset ? `${type}; charset=${charset}` : type
    write([...headers, ...partHeaders(part, declared, isMessage ? '8bit' : 'base64'), ''])
    // MIME forbids base64 for message/rfc822, so an attached message is copied unchanged.
    if (isMessage) chunks.push(bytes)
    else for await (const lines of base64(bytes)) chunks.push(lines)
  }
}

/** Returns the body structure, which the client specifies either as a tree or as separate lists. */
function bodyStructure({ bodyStructure, textBody, htmlBody, attachments }: JsonObject): unknown {
  if (bodyStructure) {
    // An empty list is truthy and counts as a conflict as well, whereas null and undefined don't.
    if (textBody || htmlBody || attachments) throw invalidMessage('Use bodyStructure or the body lists, not both')
    return bodyStructure
  }
  // Anything other than an array is treated as an empty list here, not as an error.
  const [texts, htmls, files] = [textBody, htmlBody, attachments].map((list) => (Array.isArray(list) ? list : []))
  if (texts!.length > 1 || htmls!.length > 1) throw invalidMessage('Only one text and one HTML body are supported')
  const bodies = [
    ...texts!.map((part) => ({ type: 'text/plain', ...part })),
    ...htmls!.map((part) => ({ type: 'text/html', ...part })),
  ]
  // Text comes before HTML because readers of multipart/alternative prefer the last version they
  // can show.
  const body = bodies.length > 1 ? { type: 'multipart/alternative', subParts: bodies } : (bodies[0] ?? EMPTY_BODY)
  return files!.length > 0 ? { type: 'multipart/mixed', subParts: [body, ...files!] } : body
}

/**
 * Refuses a text that is known to be incomplete or wrongly decoded, since sending it would
 * silently lose content. A partId on a part that isn't text fails here too.
 */
function completeText(value: unknown, type: string): string {
  const { value: content, isTruncated, isEncodingProblem }: JsonObject = objectOf(value)
  if (typeof content !== 'string' || isTruncated === true || isEncodingProblem === true || !type.startsWith('text/'))
    throw invalidMessage('A body value is missing or unusable')
  return content
}

function partHeaders(part: JsonObject, type: string, encoding: string): string[] {
  const name = optionalText(part.name, (value) => value.length <= MAX_NAME_LENGTH, 'Invalid part name')
  const disposition = optionalText(part.disposition, (value) => /^[a-z0-9-]{1,40}$/i.test(value), 'Invalid disposition')
  const cid = optionalText(part.cid, (value) => /^[^\s<>]{1,255}$/.test(value), 'Invalid content id')
  const cleanName = name === undefined ? undefined : toSingleLine(name)
  // A name alone makes the part an attachment. With neither name nor disposition, the
  // Content-Disposition header is left out.
  const effectiveDisposition = disposition ?? (name === undefined ? undefined : 'attachment')
  return [
    fieldWithFileName('Content-Type', type, 'name', cleanName),
    `Content-Transfer-Encoding: ${encoding}`,
    ...(effectiveDisposition
      ? [fieldWithFileName('Content-Disposition', effectiveDisposition.toLowerCase(), 'filename', cleanName)]
      : []),
    ...(cid ? [toByteString(`Content-ID: <${cid}>`)] : []),
    ...(isNonEmptyString(part.location) ? [unstructured('Content-Location', part.location)] : []),
  ]
}

/**
 * Null and undefined both mean absent, but an empty string is validated: it passes as a name and
 * fails as a disposition or content id.
 */
function optionalText(value: unknown, isValid: (value: string) => boolean, complaint: string): string | undefined {
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string' || !isValid(value)) throw invalidMessage(complaint)
  return value
}

/** A soft line break at the end preserves a text without a final line break. */
function quotedPrintable(value: string): Buffer {
  // Bare line feeds become CRLF, and existing CRLFs are matched whole, so they aren't doubled.
  const body = transferEncode(Buffer.from(value.replace(/\r?\n/g, '\r\n')), 'quoted-printable')
  return Buffer.from(body === '' || body.endsWith('\r\n') ? body : `${body}=\r\n`, 'latin1')
}

async function* base64(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let start = 0; start < bytes.length; start += BATCH_SIZE) {
    if (start > 0) await yieldToEventLoop()
    // A full batch is divisible by 57 and therefore by 3, so base64 padding can occur only at the
    // end of the last batch. Otherwise the joined pieces wouldn't form one valid encoding.
    yield Buffer.from(transferEncode(bytes.subarray(start, start + BATCH_SIZE), 'base64'), 'latin1')
  }
}
