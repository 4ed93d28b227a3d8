/*
 * Turns the JSON description of an email into the bytes of a MIME message. `write` collects the
 * header lines first, then builds the body recursively as entities, which carry their own headers
 * and an encoded body, and renders both into one buffer. Input that doesn't fit is refused at
 * once. Missing blobs are the exception: they gather in a shared list while the body is built, and
 * `write` reports them together afterwards.
 */
import { randomUUID } from 'node:crypto'
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { DEFAULT_BODY_PROPERTIES } from '../../server/mime/body-part.ts'
import {
  type Entity,
  fieldWithFileName,
  multipart,
  render,
  suitableEncoding,
  transferEncode,
} from '../../server/mime/write.ts'
import { dateHeader, toByteString, writeHeader } from '../../server/mime/write-headers.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { isBlobId } from '../store/blobs.ts'
import { namedHeaders } from './email-properties.ts'

/** The properties that a part may have in addition to headers. */
const PART_PROPERTIES = [...DEFAULT_BODY_PROPERTIES, 'subParts']

/**
 * Null is refused for these, while null for another header property just leaves that header out.
 */
const ADDRESSEES = ['to', 'cc', 'bcc', 'replyTo', 'sender']

/** Composes the message that an Email object describes. */
export class MessageComposer {
  readonly #email: JsonObject
  readonly #readBlob: (blobId: string) => Buffer | undefined
  /**
   * Filled by `#content` and read by `write` once the body is built. It is never emptied, so a
   * second `write` would report the old ids again.
   */
  readonly #missingBlobs: string[] = []

  constructor(email: JsonObject, readBlob: (blobId: string) => Buffer | undefined) {
    this.#email = email
    this.#readBlob = readBlob
  }

  write(now: number, domain: string): Buffer {
    const headers = this.#headers()
    // Looks at the finished lines, so it finds a header whether it came from a named property or
    // from a `header:` property.
    const hasHeader = (name: string) => headers.some((line) => line.toLowerCase().startsWith(`${name}:`))
    if (!hasHeader('message-id')) headers.push(`Message-ID: <${randomUUID()}@${domain}>`)
    if (!hasHeader('date')) headers.push(`Date: ${dateHeader(new Date(now).toISOString())}`)
    const body = this.#body()
    if (this.#missingBlobs.length > 0) {
      throw new SetError('blobNotFound', 'A part has no content.', { notFound: this.#missingBlobs })
    }
    // The rendered text holds one character per byte, which latin1 turns back into that byte.
    // UTF-8 would make two bytes of a character such as 0xE9.
    return Buffer.from(
      render({ headers: [...headers, 'MIME-Version: 1.0', ...body.headers], body: body.body }),
      'latin1',
    )
  }

  #headers(): string[] {
    const lines: string[] = []
    for (const [property, value] of Object.entries(this.#email)) {
      const header = Object.hasOwn(namedHeaders, property) ? namedHeaders[property] : undefined
      if (value === null && ADDRESSEES.includes(property)) throw invalidProperties('Not a list of addresses.', property)
      if (value === null && (header || property.startsWith('header:'))) continue
      if (property === 'subject' && typeof value === 'string') {
        // The text after a line break becomes a separate header.
        const [subject, ...others] = value.split(/\r?\n/)
        lines.push(headerLine(property, ...header!, subject), ...others.filter((line) => line.includes(':')))
        continue
      }
      if (header) lines.push(headerLine(property, ...header, value))
      else if (property.startsWith('header:')) lines.push(...headerLines(property, value))
      else if (!BODY_PROPERTIES.includes(property)) throw invalidProperties('This property cannot be set.', property)
    }
    // Checking the finished lines catches a content header however it came in. On the message
    // itself it would compete with the headers that `write` appends from the body.
    const names = lines.map((line) => line.slice(0, line.indexOf(':')).toLowerCase())
    const bodyHeader = names.find((name) => name.startsWith('content-'))
    if (bodyHeader) throw invalidProperties('Only parts can have this header.', `header:${bodyHeader}`)
    return lines
  }

  /**
   * A list next to `bodyStructure` is an error even if it is null, since only undefined counts as
   * absent. Without `bodyStructure`, a plain text, an HTML text and two attachments give a mixed
   * multipart of three sections: the alternative texts, then the two files.
   */
  #body(): Entity {
    const { bodyStructure, textBody, htmlBody, attachments } = this.#email
    if (isObject(bodyStructure)) {
      const others = ['textBody', 'htmlBody', 'attachments'].filter((name) => this.#email[name] !== undefined)
      if (others.length > 0)
        throw invalidProperties("These can't be combined with bodyStructure.", ...others, 'bodyStructure')
      return this.#part(bodyStructure, 'bodyStructure')
    }
    const texts = [...this.#text(textBody, 'textBody', 'text/plain'), ...this.#text(htmlBody, 'htmlBody', 'text/html')]
    const text = texts.length > 0 ? [multipart('alternative', texts, createBoundary())] : []
    const files = partsOf(attachments, 'attachments').map((part) => this.#part(part, 'attachments'))
    // Even an empty list of attachments results in a multipart.
    if (Array.isArray(attachments)) return createMultipart('multipart/mixed', [...text, ...files], [])
    return text[0] ?? createPart({ type: 'text/plain' }, Buffer.alloc(0))
  }

  /**
   * A list holds one part at most, and its type is either absent or exactly the expected one. The
   * type is then set in a copy of the part, so `#part` doesn't fall back to plain text for HTML.
   */
  #text(parts: unknown, name: string, type: string): Entity[] {
    const list = partsOf(parts, name)
    if (list.length > 1 || (list[0] && (list[0].type ?? type) !== type)) {
      throw invalidProperties(`Only one part of the type ${type} can be here.`, name)
    }
    return list.map((part) => this.#part({ ...part, type }, name))
  }

  /** `within` is the property that contains the part, for error messages. */
  #part(part: JsonObject, within: string): Entity {
    const unknown = Object.keys(part).find((name) => !isAllowedPartProperty(name))
    if (unknown) throw invalidProperties('This property of a part cannot be set.', `${within}/${unknown}`)
    const type = typeof part.type === 'string' ? part.type.toLowerCase() : 'text/plain'
    if (type.startsWith('multipart/')) {
      const inner = partsOf(part.subParts, 'subParts').map((subPart) => this.#part(subPart, within))
      return createMultipart(type, inner, partHeaders(part))
    }
    const bytes = this.#content(part, within)
    // An attached text file from a blob keeps its line breaks as they are.
    const isInlineText = type.startsWith('text/') && part.disposition !== 'attachment'
    return createPart({ ...part, type }, isInlineText ? toCrLf(bytes) : bytes)
  }

  #content({ partId, blobId, charset, size }: JsonObject, within: string): Buffer {
    // The two sides are equal if both ids are strings or neither is, so exactly one of them gets
    // past this.
    if ((typeof partId === 'string') === (typeof blobId === 'string')) {
      throw invalidProperties('A part needs either a partId or a blobId.', `${within}/partId`, `${within}/blobId`)
    }
    if (typeof blobId === 'string') {
      if (!isBlobId(blobId)) throw invalidProperties('Invalid blobId.', `${within}/blobId`)
      const bytes = this.#readBlob(blobId)
      // Recorded instead of thrown, with an empty buffer in its place, so that the remaining parts
      // are still examined.
      if (!bytes) this.#missingBlobs.push(blobId)
      return bytes ?? Buffer.alloc(0)
    }
    // The text is encoded as UTF-8 below and `createPart` declares that charset, so another
    // charset from the client could contradict the bytes.
    if (charset || size) throw invalidProperties('The server sets the charset and the size.', 'charset', 'size')
    const { bodyValues } = this.#email
    const value = isObject(bodyValues) ? bodyValues[partId as string] : undefined
    if (!isObject(value) || typeof value.value !== 'string' || value.isTruncated || value.isEncodingProblem) {
      throw invalidProperties('The value of a part is missing or incomplete.', `${within}/partId`)
    }
    return Buffer.from(value.value.replace(/\r?\n/g, '\r\n'))
  }
}

/**
 * `createPart` writes the transfer encoding that matches how it encoded the bytes, so a client may
 * not set that header, in whatever case or form.
 */
const isAllowedPartProperty = (property: string) =>
  PART_PROPERTIES.includes(property) ||
  (property.startsWith('header:') && !/^header:content-transfer-encoding\b/i.test(property))

/** Inline texts have the line breaks of mail, even if they were uploaded as a file. */
function toCrLf(bytes: Buffer): Buffer {
  // Latin1 maps each byte to one character and back, so bytes other than the line breaks come
  // through unchanged.
  return Buffer.from(bytes.toString('latin1').replace(/\r?\n/g, '\r\n'), 'latin1')
}

const BODY_PROPERTIES = ['bodyStructure', 'bodyValues', 'textBody', 'htmlBody', 'attachments']
const createBoundary = () => `part_${randomUUID()}`

function headerLine(property: string, name: string, form: string, value: unknown): string {
  const line = writeHeader(name, form, value)
  if (line === undefined) throw invalidProperties('The value does not fit the header.', property)
  return line
}

/**
 * Splits `header:NAME:FORM:all`, where the last two are optional. `header:X-A:asText:all` gives
 * the name `X-A`, the form `asText` and one line per item; `header:X-A:all` gives an empty form.
 * An empty list writes no line.
 */
function headerLines(property: string, value: unknown): string[] {
  const [, name = '', ...rest] = property.split(':')
  const all = rest.at(-1) === 'all'
  const form = rest[0] === 'all' ? '' : (rest[0] ?? '')
  if (all && !Array.isArray(value)) throw invalidProperties('A list is needed.', property)
  return (all ? (value as unknown[]) : [value]).map((item) => headerLine(property, name, form, item))
}

function partsOf(value: unknown, name: string): JsonObject[] {
  if (value === undefined || value === null) return []
  if (!Array.isArray(value) || !value.every(isObject)) throw invalidProperties('A list of parts is needed.', name)
  return value
}

/** A line break that starts another header. */
const HEADER_BREAK = /[\r\n](?![ \n])/

function partHeaders(part: JsonObject): string[] {
  const { disposition, name, cid, language, location } = part
  const fileName = typeof name === 'string' ? name : undefined
  const headerProperties = Object.entries(part).filter(([property]) => property.startsWith('header:'))
  const lines = [
    ...(disposition ? [fieldWithFileName('Content-Disposition', String(disposition), 'filename', fileName)] : []),
    ...(cid ? [`Content-ID: <${cid}>`] : []),
    ...(Array.isArray(language) ? [`Content-Language: ${language.join(', ')}`] : []),
    ...(location ? [`Content-Location: ${location}`] : []),
  ]
  // These lines contain client text as it came. A folded line passes, because its CRLF is followed
  // by a space. The `header:` properties are not among them, since `writeHeader` checks and writes
  // those.
  if (lines.some((line) => HEADER_BREAK.test(line))) throw invalidProperties('A part has a broken header.')
  return [...lines.map(toByteString), ...headerProperties.flatMap(([property, value]) => headerLines(property, value))]
}

/**
 * Each call creates its own boundary, so a nested multipart can't end the outer one. Without
 * sections, the body is just the closing delimiter.
 */
function createMultipart(type: string, inner: Entity[], headers: string[]): Entity {
  const boundary = createBoundary()
  const sections = inner.map((part) => `--${boundary}\r\n${render(part)}\r\n`)
  return {
    headers: [`Content-Type: ${type};\r\n boundary="${boundary}"`, ...headers],
    body: `${sections.join('')}--${boundary}--\r\n`,
  }
}

/**
 * A part without a `blobId` holds text that `#content` encoded, so it is declared as UTF-8 and its
 * transfer encoding depends on the bytes. A blob can hold arbitrary bytes: it goes out as base64,
 * with the charset that the client declared, if there is one.
 */
function createPart(part: JsonObject & { type: string }, bytes: Buffer): Entity {
  const isBodyValue = part.blobId === undefined
  const encoding = isBodyValue ? suitableEncoding(bytes) : 'base64'
  const charset = isBodyValue ? 'utf-8' : part.charset
  const name = typeof part.name === 'string' ? part.name : undefined
  const contentType = fieldWithFileName(
    'Content-Type',
    `${part.type}${charset ? `; charset=${charset}` : ''}`,
    'name',
    name,
  )
  if (HEADER_BREAK.test(contentType)) throw invalidProperties('A part has a broken type.', 'type')
  return {
    headers: [toByteString(contentType), `Content-Transfer-Encoding: ${encoding}`, ...partHeaders(part)],
    body: transferEncode(bytes, encoding),
  }
}
