/*
 * Turns the properties of a message into its header lines. `messageHeaders` writes the standard
 * fields and leaves the "header:…" properties to `customHeaders`, which picks a writer by the
 * requested form. Values of the wrong type or shape are refused with an exception, while line
 * breaks in plain text and display names become spaces. No value can thus add a header field of
 * its own.
 */
import { randomUUID } from 'node:crypto'
import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { invalidProperties, type SetError } from '../../jmap-host/errors.ts'
import { fold, headerText } from '../../mime/write.ts'
import { dateHeader, writeHeader } from '../../mime/write-headers.ts'
import { isMailAddress } from '../senders/mail-address.ts'

/**
 * Maps properties to field names, in the order in which the fields are written.
 */
const ADDRESSES = { from: 'From', sender: 'Sender', replyTo: 'Reply-To', to: 'To', cc: 'Cc', bcc: 'Bcc' }
/**
 * Counted in UTF-8 bytes, not characters: 8,192 times "é" just fits.
 */
const MAX_VALUE_BYTES = 16_384
const MAX_ID_LENGTH = 998
/** Header fields that are generated from other properties. */
const RESERVED_HEADERS = [
  ...['mime-version', 'date', 'subject', 'message-id', 'in-reply-to', 'references'],
  ...Object.values(ADDRESSES).map((name) => name.toLowerCase()),
  ...['content-type', 'content-transfer-encoding', 'content-disposition', 'content-id'],
]

/** Returns the header fields of a message, without those of its first part. */
export function messageHeaders(email: JsonObject, now: number): string[] {
  const { subject, sentAt, from, messageId, inReplyTo, references } = email
  const date = new Date(isNonEmptyString(sentAt) ? sentAt : now)
  // A missing or null `sentAt` means now. An empty string or a number would also have produced the
  // current date above, so the second condition refuses them.
  if (Number.isNaN(date.getTime()) || !(isNonEmptyString(sentAt) || (sentAt ?? null) === null))
    throw invalidMessage('Invalid sentAt')
  if (subject !== undefined && typeof subject !== 'string') throw invalidMessage('Invalid subject')
  // Only the first identifier is used, as a message has just one. The generated one is made before
  // `from` has been validated.
  const ids = hasItems(messageId) ? messageId.slice(0, 1) : [newMessageId(from)]
  return [
    'MIME-Version: 1.0',
    `Date: ${dateHeader(date.toISOString())}`,
    ...Object.entries(ADDRESSES).flatMap(([property, name]) => addressHeader(name, email[property] ?? [])),
    ...(subject === undefined ? [] : [unstructured('Subject', subject)]),
    idHeader('Message-ID', ids),
    ...(hasItems(inReplyTo) ? [idHeader('In-Reply-To', inReplyTo)] : []),
    ...(hasItems(references) ? [idHeader('References', references)] : []),
    // An empty group of recipients can only be written as a header property.
    ...customHeaders(email, hasItems(email.to) ? RESERVED_HEADERS : RESERVED_HEADERS.filter((name) => name !== 'to')),
  ]
}

/** Returns the header fields that the properties "header:…" of a message or part describe, except reserved ones. */
export function customHeaders(owner: JsonObject, reserved: readonly string[]): string[] {
  return Object.entries(owner).flatMap(([property, value]) => {
    if (!property.startsWith('header:')) return []
    // "header:X-Note:asText" gives the name "X-Note" and the form "asText"; "header:X-Note" is
    // taken as raw. A further part, as in "header:X-Note:asText:all", is refused.
    const [, name = '', form = 'asRaw', ...more] = property.split(':')
    // The name may have printable ASCII characters except the colon, which would end it. Reserved
    // names have to be passed in lower case.
    if (more.length > 0 || !/^[!-9;-~]{1,100}$/.test(name) || reserved.includes(name.toLowerCase()))
      throw invalidMessage(`Unsupported header property ${property}`)
    return value === null ? [] : headerField(name, form, value)
  })
}

function headerField(name: string, form: string, value: unknown): string[] {
  const isShort = typeof value === 'string' && Buffer.byteLength(value) <= MAX_VALUE_BYTES
  switch (form) {
    case 'asText':
      if (!isShort) throw invalidMessage('Invalid header text')
      return [unstructured(name, value)]
    case 'asAddresses':
      return addressHeader(name, value)
    case 'asMessageIds':
      return [idHeader(name, value)]
    // Folded values are allowed: "a\r\n b" passes, but "a\r\nb" doesn't, nor does a continuation
    // line of mere blanks.
    case 'asRaw': {
      // A line break would start another header field.
      if (!isShort || /[\r\n\0]/.test(value.replace(/\r\n(?=[ \t]+\S)/g, '')))
        throw invalidMessage('Invalid raw header')
      return [writeHeader(name, form, value)!]
    }
    default:
      throw invalidMessage(`Unsupported header form ${form}`)
  }
}

export function unstructured(name: string, value: string): string {
  return fold(`${name}: ${headerText(toSingleLine(value))}`)
}

/** Replaces line breaks, so that a text fits into a header field. */
export function toSingleLine(value: string): string {
  return value.replace(/[\r\n\0]+/g, ' ')
}

/**
 * An empty list gives no line at all, and one invalid address refuses the whole list.
 */
function addressHeader(name: string, value: unknown): string[] {
  if (!Array.isArray(value)) throw invalidMessage('Invalid address list')
  const addresses = value.map((address) => {
    if (!isObject(address) || !isMailAddress(address.email)) throw invalidMessage('Invalid address')
    return { email: address.email, name: isNonEmptyString(address.name) ? toSingleLine(address.name) : null }
  })
  return addresses.length > 0 ? [writeHeader(name, 'asAddresses', addresses)!] : []
}

function idHeader(name: string, ids: unknown): string {
  // Identifiers come without angle brackets: "a@b" is valid, "<a@b>" is not.
  const isId = (id: unknown) => isNonEmptyString(id, MAX_ID_LENGTH) && !/[\s<>]/.test(id)
  if (!Array.isArray(ids) || !ids.every(isId)) throw invalidMessage('Invalid message identifiers')
  return writeHeader(name, 'asMessageIds', ids)!
}

function hasItems(list: unknown): list is unknown[] {
  // Also true for a value that isn't a list, such as a string, so that it reaches the check that
  // refuses it instead of being dropped silently.
  return (list ?? null) !== null && !(Array.isArray(list) && list.length === 0)
}

/** Uses the sender's domain, as other mail servers expect it. */
function newMessageId(from: unknown): string {
  const [first] = Array.isArray(from) ? from : []
  const domain = isObject(first) && isNonEmptyString(first.email) ? first.email.split('@').at(-1) : undefined
  return `${randomUUID()}@${domain || 'localhost'}`
}

/** The client gets this message. */
export function invalidMessage(message: string): SetError {
  return invalidProperties(message)
}
