/*
 * Checks which Email properties a client asks for and builds JSON objects with exactly those from
 * a parsed message. parseEmailRequest comes first: its result tells the caller which header fields
 * and parts of the body are needed, and is then handed to emailObject together with the loaded
 * data. requestedTexts picks the texts both for the caller, who loads them, and for bodyValues,
 * which reads them, so both have to use the same structure and arguments.
 */
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { bodyLists, hasAttachment } from '../../mime/body-lists.ts'
import { bodyPart, DEFAULT_BODY_PROPERTIES } from '../../mime/body-part.ts'
import { decodeText } from '../../mime/charset.ts'
import { type Envelope, envelopeProperties, headerProperty } from '../../mime/header-properties.ts'
import type { HeaderField } from '../../mime/headers.ts'
import { type MimeNode, partsOf } from '../../mime/parse.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { PartContent } from './part-contents.ts'

/** The header fields behind the properties. */
const ENVELOPE: Record<keyof Envelope, string> = {
  messageId: 'Message-ID',
  inReplyTo: 'In-Reply-To',
  references: 'References',
  sender: 'Sender',
  from: 'From',
  to: 'To',
  cc: 'Cc',
  bcc: 'Bcc',
  replyTo: 'Reply-To',
  subject: 'Subject',
  sentAt: 'Date',
}
const STORED_PROPERTIES = ['id', 'blobId', 'threadId', 'mailboxIds', 'keywords', 'size', 'receivedAt']
const BODY = ['textBody', 'htmlBody', 'attachments', 'bodyStructure', 'bodyValues']
export const DEFAULT_PROPERTIES = [
  ...STORED_PROPERTIES,
  ...Object.keys(ENVELOPE),
  'hasAttachment',
  'preview',
  'bodyValues',
  'textBody',
  'htmlBody',
  'attachments',
]
/** All folders that show a message at Gmail. Elsewhere, the same as `mailboxIds`. Only exports need it. */
export const ALL_MAILBOX_IDS = 'allMailboxIds'
/**
 * Beyond the defaults, these can be asked for by name only. Names of the `header:` kind are not
 * listed, as parseEmailRequest checks them with headerProperty.
 */
const SUPPORTED = new Set([...DEFAULT_PROPERTIES, ALL_MAILBOX_IDS, 'bodyStructure', 'headers'])

/** The parsed arguments of an "Email/get" or "Email/parse" request. */
export interface EmailRequest {
  properties: string[]
  /** The header fields that have to be read: all of them, or a list of names. */
  headers: true | string[]
  /**
   * True if a name from BODY was requested. `hasAttachment` and `preview` alone leave it false.
   */
  hasBody: boolean
  /** The requested properties of the parts. Undefined for the default ones. */
  bodyProperties: string[] | undefined
  args: JsonObject
}

/** The data from which an Email object is created. */
interface MessageData {
  /** Properties of stored messages, such as `id` and `keywords`. */
  stored: JsonObject
  fields: readonly HeaderField[]
  /** Undefined if it was not requested or can't be parsed. */
  structure?: MimeNode
  contents: ReadonlyMap<string, PartContent>
  preview: string
  blobId: (partId: string) => string
}

/**
 * Duplicate names are dropped, and one unknown name refuses the whole request. A missing list
 * means the defaults, but an empty one stays empty.
 */
export function parseEmailRequest(args: JsonObject, defaults: readonly string[] = DEFAULT_PROPERTIES): EmailRequest {
  const properties = [...new Set(textList(args.properties) ?? defaults)]
  // With no header fields to read, headerProperty serves as a mere check of the name: undefined
  // means that it is no header property either.
  const unknown = properties.find((name) => !SUPPORTED.has(name) && headerProperty([], name) === undefined)
  if (unknown !== undefined) throw new MethodError('invalidArguments', `Unknown property ${unknown}.`)
  return {
    properties,
    headers: requiredHeaders(properties),
    hasBody: properties.some((name) => BODY.includes(name)),
    bodyProperties: textList(args.bodyProperties),
    args,
  }
}

/**
 * Drops entries that are not strings or are empty. Undefined, unlike an empty list, lets callers
 * fall back to their defaults.
 */
function textList(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((each) => isNonEmptyString(each)) : undefined
}

/**
 * For `subject`, `from` and `header:From:asAddresses` the result is `Subject` and `From`. Names
 * that differ in case are both kept.
 */
function requiredHeaders(properties: string[]): true | string[] {
  const names = properties.flatMap((name) =>
    Object.hasOwn(ENVELOPE, name)
      ? ENVELOPE[name as keyof Envelope]
      : name.startsWith('header:')
        ? name.split(':')[1]!
        : [],
  )
  // A name with characters other than letters, digits, `_` and `-` can't be put in the list, so
  // all fields are read instead.
  return properties.includes('headers') || names.some((name) => !/^[\w-]+$/.test(name)) ? true : [...new Set(names)]
}

/**
 * The keys keep the order of the request. Without a structure, the part lists and `bodyValues` are
 * empty, and `bodyStructure` is null.
 */
export function emailObject(message: MessageData, { properties, bodyProperties, args }: EmailRequest): JsonObject {
  const { stored, fields, structure, contents, preview, blobId } = message
  const envelope = envelopeProperties(fields)
  const lists = structure && bodyLists(structure)
  const part = (node: MimeNode) => bodyPart(node, blobId, bodyProperties)
  return Object.fromEntries(properties.map((property) => [property, valueOfProperty(property)]))

  function valueOfProperty(property: string): unknown {
    // A requested property that is missing from the stored data becomes null, so that the key is
    // still in the result.
    if (STORED_PROPERTIES.includes(property) || property === ALL_MAILBOX_IDS) return stored[property] ?? null
    if (Object.hasOwn(envelope, property)) return envelope[property as keyof Envelope]
    switch (property) {
      case 'headers':
        return fields.map(({ name, raw }) => ({ name, value: raw }))
      case 'hasAttachment':
        return structure !== undefined && hasAttachment(structure)
      case 'preview':
        return preview
      case 'bodyStructure':
        // The tree needs `subParts` at each level, even if the client chose its own part
        // properties. The flat lists below do without.
        return structure
          ? bodyPart(structure, blobId, [...(bodyProperties ?? DEFAULT_BODY_PROPERTIES), 'subParts'])
          : null
      case 'textBody':
      case 'htmlBody':
      case 'attachments':
        return lists?.[property].map(part) ?? []
      case 'bodyValues':
        return structure ? bodyValues(structure, contents, args) : {}
      default:
        return headerProperty(fields, property)
    }
  }
}

/** Returns the parts whose text was requested. */
export function requestedTexts<Node extends MimeNode>(structure: Node, args: JsonObject): Node[] {
  const { textBody, htmlBody } = bodyLists(structure)
  // A part that is in both lists, or is also found by partsOf, is the same node and thus returned
  // once.
  const requested = new Set([
    ...(args.fetchTextBodyValues === true ? textBody : []),
    ...(args.fetchHTMLBodyValues === true ? htmlBody : []),
    ...(args.fetchAllBodyValues === true ? partsOf(structure) : []),
  ])
  return [...requested].filter(({ partId, type }) => partId && type.startsWith('text/'))
}

/** Returns the maximum size of each text, in bytes. */
export function maxTextBytes({ maxBodyValueBytes }: JsonObject): number | undefined {
  // An unusable limit counts as none given, not as an error.
  return isWholeNumber(maxBodyValueBytes, 1) ? maxBodyValueBytes : undefined
}

function bodyValues(structure: MimeNode, contents: ReadonlyMap<string, PartContent>, args: JsonObject): JsonObject {
  const values = requestedTexts(structure, args).map(({ partId, charset }) => {
    // The contents must hold an entry for each part that requestedTexts returns for these
    // arguments. A missing one throws here.
    const { bytes, isTruncated: isPartial } = contents.get(partId!)!
    const { text, problem } = decodeText(bytes, charset)
    // Bytes that were cut inside a character decode to replacement characters at the end, which
    // are removed: `f` and half of an `ü` become `f`. In a complete text they stay, as they belong
    // to it. The lookbehind lets a match start only at the beginning of a run, so long runs are
    // not scanned again from each character.
    const { value, isTruncated } = boundedValue(
      isPartial ? text.replace(/(?<!\ufffd)\ufffd+$/, '') : text,
      maxTextBytes(args) ?? 0,
    )
    // A text counts as truncated if its bytes were loaded only in part, or if it was shortened
    // just now.
    return [partId, { value, isTruncated: isTruncated || isPartial, isEncodingProblem: problem }]
  })
  return Object.fromEntries(values)
}
