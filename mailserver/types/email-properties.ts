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
  contentText,
  isLost,
  type ParsedMessage,
  type Part,
  statedSize,
} from '../store/parsed-message.ts'
import { previewOf } from '../store/preview.ts'

/** What Email/get and Email/parse say of a message's bytes. The rest of an Email is what the store knows. */
interface Presented {
  parsed: ParsedMessage
  /** The blob of the message; its parts' blobs begin with the same text. */
  blobId: string
}

const forms: Record<string, (raw: string) => unknown> = {
  '': (raw) => raw,
  asRaw: (raw) => raw,
  asText,
  asAddresses,
  asGroupedAddresses,
  asMessageIds,
  asDate: asLocalDate,
  asURLs: asUrls,
}

/** Headers that have a form of their own, and which; others may be read in any. */
const ADDRESS_HEADERS = ['from', 'sender', 'reply-to', 'to', 'cc', 'bcc']
const resentAddressHeaders = ADDRESS_HEADERS.map((name) => `resent-${name}`)
const formsOf = new Map<string, readonly string[]>([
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

/** The properties that stand for one header in one form. */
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

export const PRESENTED_DEFAULTS = [
  ...Object.keys(namedHeaders),
  'hasAttachment',
  'preview',
  'bodyValues',
  'textBody',
  'htmlBody',
  'attachments',
]

export function presentedValue(message: Presented, property: string, args: JsonObject): unknown {
  const { parsed } = message
  const parts = (list: Part[]) => list.map((part) => presentPart(message, part, args))
  const header = namedHeaders[property]
  if (header) return headerValue(parsed.root.headers, header[0], header[1], false)
  if (property.startsWith('header:')) return headerProperty(parsed.root.headers, property)
  switch (property) {
    case 'headers':
      return presentHeaders(parsed.root)
    case 'hasAttachment':
      return hasAttachment(parsed)
    case 'preview':
      return previewOf(parsed) || undefined
    case 'bodyStructure':
      return presentPart(message, parsed.root, args)
    case 'bodyValues':
      return bodyValues(parsed, args)
    case 'textBody':
    case 'htmlBody':
    case 'attachments':
      return parts(parsed[property])
    default:
      return undefined
  }
}

/** Pictures within the text count too. */
export function hasAttachment({ attachments }: ParsedMessage): boolean {
  return attachments.length > 0
}

function headerProperty(headers: readonly HeaderField[], property: string): unknown {
  const [, name = '', ...rest] = property.split(':')
  const all = rest.at(-1) === 'all'
  const form = (all ? rest.slice(0, -1) : rest)[0] ?? ''
  const allowed = formsOf.get(name.toLowerCase())
  if (name === '' || !Object.hasOwn(forms, form)) {
    throw new MethodError('invalidArguments', `Unknown header property ${property}.`)
  }
  const fits = form === '' || form === 'asRaw' || !allowed || allowed.includes(form)
  if (!fits) return null
  return headerValue(headers, name, form, all)
}

function headerValue(headers: readonly HeaderField[], name: string, form: string, all: boolean): unknown {
  const read = forms[form]!
  if (!all) {
    const raw = last(headers, name)
    return raw === undefined || (form !== '' && form !== 'asRaw' && raw.trim() === '') ? null : read(raw)
  }
  return headerValues(headers, name).map(read)
}

const presentHeaders = ({ headers }: Part) => headers.map(({ name, raw }) => ({ name, value: raw }))

function presentPart(message: Presented, part: Part, args: JsonObject): JsonObject {
  const properties = (args.bodyProperties as string[] | null | undefined) ?? DEFAULT_BODY_PROPERTIES
  const shown: JsonObject = Object.fromEntries(
    properties.flatMap((property) => {
      const value = partValue(message, part, property)
      return value === undefined ? [] : [[property, value]]
    }),
  )
  if (part.subParts) shown.subParts = part.subParts.map((inner) => presentPart(message, inner, args))
  return shown
}

function partValue({ blobId }: Presented, part: Part, property: string): unknown {
  if (property.startsWith('header:')) return headerProperty(part.headers, property)
  switch (property) {
    case 'partId':
      return part.subParts ? null : String(part.number)
    case 'blobId':
      return part.subParts ? null : partBlobId(blobId, part.number)
    case 'size':
      return part.subParts ? null : statedSize(part)
    case 'headers':
      return presentHeaders(part)
    default:
      return DEFAULT_BODY_PROPERTIES.includes(property) ? part[property as keyof Part] : undefined
  }
}

function bodyValues(parsed: ParsedMessage, args: JsonObject): JsonObject {
  const wanted = new Set([
    ...(args.fetchTextBodyValues || args.fetchAllBodyValues ? parsed.textBody : []),
    ...(args.fetchHTMLBodyValues || args.fetchAllBodyValues ? parsed.htmlBody : []),
  ])
  const most = (args.maxBodyValueBytes as number | undefined) || Number.POSITIVE_INFINITY
  const values = [...wanted]
    .filter((part) => part.type.startsWith('text/'))
    .map((part) => {
      const { text, problem } = isLost(part) ? { text: '', problem: false } : contentText(part)
      const value = shortened(text, most)
      return [String(part.number), { value, isEncodingProblem: problem, isTruncated: value !== text }]
    })
  return Object.fromEntries(values)
}

function shortened(text: string, most: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= most) return text
  let end = Math.max(0, most - 3)
  while (end > 0 && (bytes[end]! & 0xc0) === 0x80) end--
  return `${bytes.toString('utf8', 0, end)}...`
}
