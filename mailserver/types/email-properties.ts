/*
 * Computes JMAP Email properties from a parsed message, both for the message and for its body
 * parts. getParsedValue tries the named headers first, then properties that start with "header:",
 * then the computed ones, and gives undefined for other names. Both kinds of header request end in
 * headerValue, which picks the raw text and applies a reader from headerForms. Parts are rendered
 * recursively, with the message passed along because the blob ids of parts are built from its own.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import { DEFAULT_BODY_PROPERTIES } from '../../server/mime/body-part.ts'
import {
  asLocalDate,
  asMessageIds,
  asText,
  asUrls,
  type HeaderField,
  headerValues,
  last,
} from '../../server/mime/headers.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { partBlobId } from '../store/blobs.ts'
import {
  asAddresses,
  asGroupedAddresses,
  isUndecodable,
  type ParsedMessage,
  type Part,
  readText,
  reportedSize,
} from '../store/parsed-message.ts'
import { previewOf } from '../store/preview.ts'

/** A parsed message, from which Email/get and Email/parse read the properties that the store doesn't have. */
interface ParsedSource {
  parsed: ParsedMessage
  /** The blob id of the message. Those of its parts start with it. */
  blobId: string
}

/**
 * The empty key is for a property without a form, such as "header:Subject", which gives the raw
 * text just as asRaw does.
 */
const headerForms: Record<string, (raw: string) => unknown> = {
  '': (raw) => raw,
  asRaw: (raw) => raw,
  asText,
  asAddresses,
  asGroupedAddresses,
  asMessageIds,
  asDate: asLocalDate,
  asURLs: asUrls,
}

/**
 * These are in lower case because headerProperty lowers the requested name before it looks in
 * allowedForms.
 */
const ADDRESS_HEADERS = ['from', 'sender', 'reply-to', 'to', 'cc', 'bcc']
const resentAddressHeaders = ADDRESS_HEADERS.map((name) => `resent-${name}`)
/** The forms in which these headers can be requested (RFC 8621, section 4.1.2). Others can be requested in any form. */
const allowedForms = new Map<string, readonly string[]>([
  ...[...ADDRESS_HEADERS, ...resentAddressHeaders].map(
    (name) => [name, ['asAddresses', 'asGroupedAddresses', 'asText']] as const,
  ),
  ...['message-id', 'in-reply-to', 'references', 'resent-message-id'].map((name) => [name, ['asMessageIds']] as const),
  ...['date', 'resent-date'].map((name) => [name, ['asDate']] as const),
  ...['subject', 'comments', 'keywords', 'list-id'].map((name) => [name, ['asText']] as const),
  ...['help', 'unsubscribe', 'subscribe', 'post', 'owner', 'archive'].map(
    (name) => [`list-${name}`, ['asURLs']] as const,
  ),
])

/** The properties for one header in one form. */
export const namedHeaders: Record<string, [header: string, form: string]> = {
  messageId: ['Message-ID', 'asMessageIds'],
  inReplyTo: ['In-Reply-To', 'asMessageIds'],
  references: ['References', 'asMessageIds'],
  sender: ['Sender', 'asAddresses'],
  from: ['From', 'asAddresses'],
  to: ['To', 'asAddresses'],
  cc: ['Cc', 'asAddresses'],
  bcc: ['Bcc', 'asAddresses'],
  replyTo: ['Reply-To', 'asAddresses'],
  subject: ['Subject', 'asText'],
  sentAt: ['Date', 'asDate'],
}

export const DEFAULT_PARSED_PROPERTIES = [
  ...Object.keys(namedHeaders),
  'hasAttachment',
  'preview',
  'bodyValues',
  'textBody',
  'htmlBody',
  'attachments',
]

export function getParsedValue(message: ParsedSource, property: string, args: JsonObject): unknown {
  const { parsed } = message
  const renderParts = (list: Part[]) => list.map((part) => renderPart(message, part, args))
  const header = namedHeaders[property]
  if (header) return headerValue(parsed.root.headers, header[0], header[1], false)
  if (property.startsWith('header:')) return headerProperty(parsed.root.headers, property)
  switch (property) {
    case 'headers':
      return renderHeaders(parsed.root)
    case 'hasAttachment':
      return hasAttachment(parsed)
    case 'preview':
      return previewOf(parsed) || undefined
    case 'bodyStructure':
      return renderPart(message, parsed.root, args)
    case 'bodyValues':
      return bodyValues(parsed, args)
    case 'textBody':
    case 'htmlBody':
    case 'attachments':
      return renderParts(parsed[property])
    default:
      return undefined
  }
}

/** Images within the text count as well. */
export function hasAttachment({ attachments }: ParsedMessage): boolean {
  return attachments.length > 0
}

function headerProperty(headers: readonly HeaderField[], property: string): unknown {
  // "header:To:asAddresses:all" gives the name "To" and the rest ["asAddresses", "all"]. With
  // "header:To:all" the form is empty, which means raw.
  const [, name = '', ...rest] = property.split(':')
  const all = rest.at(-1) === 'all'
  const form = (all ? rest.slice(0, -1) : rest)[0] ?? ''
  const allowed = allowedForms.get(name.toLowerCase())
  // Object.hasOwn keeps inherited names such as "toString" from passing as a form. headerValue
  // relies on this check when it looks up the reader.
  if (name === '' || !Object.hasOwn(headerForms, form)) {
    throw new MethodError('invalidArguments', `Unknown header property ${property}.`)
  }
  // A known form that doesn't suit the header gives null and not an error: "header:Subject:asDate"
  // is null, while "header:Subject:asDated" throws above.
  const isAllowed = form === '' || form === 'asRaw' || !allowed || allowed.includes(form)
  if (!isAllowed) return null
  return headerValue(headers, name, form, all)
}

function headerValue(headers: readonly HeaderField[], name: string, form: string, all: boolean): unknown {
  const read = headerForms[form]!
  if (!all) {
    const raw = last(headers, name)
    // A header that is absent gives null in every form. One that is blank gives null only in the
    // parsed forms, as the raw ones return the blank text itself.
    return raw === undefined || (form !== '' && form !== 'asRaw' && raw.trim() === '') ? null : read(raw)
  }
  return headerValues(headers, name).map(read)
}

const renderHeaders = ({ headers }: Part) => headers.map(({ name, raw }) => ({ name, value: raw }))

function renderPart(message: ParsedSource, part: Part, args: JsonObject): JsonObject {
  const properties = (args.bodyProperties as string[] | null | undefined) ?? DEFAULT_BODY_PROPERTIES
  const rendered: JsonObject = Object.fromEntries(
    properties.flatMap((property) => {
      const value = partValue(message, part, property)
      // Only undefined leaves a property out. A null, such as the partId of a part with subParts,
      // is kept.
      return value === undefined ? [] : [[property, value]]
    }),
  )
  if (part.subParts) rendered.subParts = part.subParts.map((inner) => renderPart(message, inner, args))
  return rendered
}

function partValue({ blobId }: ParsedSource, part: Part, property: string): unknown {
  if (property.startsWith('header:')) return headerProperty(part.headers, property)
  switch (property) {
    case 'partId':
      // bodyValues uses the same string as its key, so a client can find the text of a part by its
      // partId. The two must stay alike.
      return part.subParts ? null : String(part.number)
    case 'blobId':
      return part.subParts ? null : partBlobId(blobId, part.number)
    case 'size':
      return part.subParts ? null : reportedSize(part)
    case 'headers':
      return renderHeaders(part)
    default:
      // Other names give undefined even if Part has such a field, so a request can't read internal
      // ones.
      return DEFAULT_BODY_PROPERTIES.includes(property) ? part[property as keyof Part] : undefined
  }
}

function bodyValues(parsed: ParsedMessage, args: JsonObject): JsonObject {
  // A part that is in both the text and the HTML body is read only once, thanks to the set.
  const parts = new Set([
    ...(args.fetchTextBodyValues || args.fetchAllBodyValues ? parsed.textBody : []),
    ...(args.fetchHTMLBodyValues || args.fetchAllBodyValues ? parsed.htmlBody : []),
  ])
  // A limit of 0 means no limit, just like null or a missing one.
  const maxBytes = (args.maxBodyValueBytes as number | undefined) || Number.POSITIVE_INFINITY
  const values = [...parts]
    .filter((part) => part.type.startsWith('text/'))
    .map((part) => {
      const { text, problem } = isUndecodable(part) ? { text: '', problem: false } : readText(part)
      const value = truncateText(text, maxBytes)
      return [String(part.number), { value, isEncodingProblem: problem, isTruncated: value !== text }]
    })
  return Object.fromEntries(values)
}

/**
 * The limit counts UTF-8 bytes and includes the three dots: ten ASCII letters with a limit of 8
 * become five letters and "...". If the text is too long for a limit of 3 or less, only the dots
 * remain.
 */
function truncateText(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= maxBytes) return text
  let end = Math.max(0, maxBytes - 3)
  // Bytes of the form 10xxxxxx continue a character, so the cut moves back to where that character
  // starts. For "aébcdef" and a limit of 5, the end moves from 2 to 1 and the result is "a...".
  while (end > 0 && (bytes[end]! & 0xc0) === 0x80) end--
  return `${bytes.toString('utf8', 0, end)}...`
}
