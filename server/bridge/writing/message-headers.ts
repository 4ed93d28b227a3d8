import { randomUUID } from 'node:crypto'
import { type JsonObject, object, text } from '../../../shared/lib/json.ts'
import { invalidProperties, type SetError } from '../../jmap-host/errors.ts'
import { fold, headerText } from '../../mime/write.ts'
import { dateHeader, writeHeader } from '../../mime/write-headers.ts'
import { isMailAddress } from '../senders/mail-address.ts'

const ADDRESSES = { from: 'From', sender: 'Sender', replyTo: 'Reply-To', to: 'To', cc: 'Cc', bcc: 'Bcc' }
const LONGEST_VALUE = 16_384
const LONGEST_ID = 998
/** Header fields that are written from what the message says elsewhere. */
const OF_MESSAGE = [
  ...['mime-version', 'date', 'subject', 'message-id', 'in-reply-to', 'references'],
  ...Object.values(ADDRESSES).map((name) => name.toLowerCase()),
  ...['content-type', 'content-transfer-encoding', 'content-disposition', 'content-id'],
]

/** The header of a message, up to what its first part adds. */
export function messageHeaders(email: JsonObject, now: number): string[] {
  const { subject, sentAt, from, messageId, inReplyTo, references } = email
  const date = new Date(text(sentAt) ? sentAt : now)
  if (Number.isNaN(date.getTime()) || !(text(sentAt) || (sentAt ?? null) === null)) throw invalid('Invalid sentAt')
  if (subject !== undefined && typeof subject !== 'string') throw invalid('Invalid subject')
  const ids = isFilled(messageId) ? messageId.slice(0, 1) : [newMessageId(from)]
  return [
    'MIME-Version: 1.0',
    `Date: ${dateHeader(date.toISOString())}`,
    ...Object.entries(ADDRESSES).flatMap(([property, name]) => addressHeader(name, email[property] ?? [])),
    ...(subject === undefined ? [] : [unstructured('Subject', subject)]),
    idHeader('Message-ID', ids),
    ...(isFilled(inReplyTo) ? [idHeader('In-Reply-To', inReplyTo)] : []),
    ...(isFilled(references) ? [idHeader('References', references)] : []),
    ...givenHeaders(email, OF_MESSAGE),
  ]
}

/** What the properties "header:…" of a message or a part ask for, but for the reserved fields. */
export function givenHeaders(owner: JsonObject, reserved: readonly string[]): string[] {
  return Object.entries(owner).flatMap(([property, value]) => {
    if (!property.startsWith('header:')) return []
    const [, name = '', form = 'asRaw', ...more] = property.split(':')
    if (more.length > 0 || !/^[!-9;-~]{1,100}$/.test(name) || reserved.includes(name.toLowerCase()))
      throw invalid(`Unsupported header property ${property}`)
    return value === null ? [] : headerField(name, form, value)
  })
}

function headerField(name: string, form: string, value: unknown): string[] {
  const isShort = typeof value === 'string' && Buffer.byteLength(value) <= LONGEST_VALUE
  switch (form) {
    case 'asText':
      if (!isShort) throw invalid('Invalid header text')
      return [unstructured(name, value)]
    case 'asAddresses':
      return addressHeader(name, value)
    case 'asMessageIds':
      return [idHeader(name, value)]
    case 'asRaw': {
      // A line of its own could be any other header field.
      if (!isShort || /[\r\n\0]/.test(value.replace(/\r\n(?=[ \t]+\S)/g, ''))) throw invalid('Invalid raw header')
      return [writeHeader(name, form, value)!]
    }
    default:
      throw invalid(`Unsupported header form ${form}`)
  }
}

export function unstructured(name: string, value: string): string {
  return fold(`${name}: ${headerText(clean(value))}`)
}

/** Text for a header field: one line. */
export function clean(value: string): string {
  return value.replace(/[\r\n\0]+/g, ' ')
}

function addressHeader(name: string, value: unknown): string[] {
  if (!Array.isArray(value)) throw invalid('Invalid address list')
  const addresses = value.map((address) => {
    if (!object(address) || !isMailAddress(address.email)) throw invalid('Invalid address')
    return { email: address.email, name: text(address.name) ? clean(address.name) : null }
  })
  return addresses.length > 0 ? [writeHeader(name, 'asAddresses', addresses)!] : []
}

function idHeader(name: string, ids: unknown): string {
  const isId = (id: unknown) => text(id, LONGEST_ID) && !/[\s<>]/.test(id)
  if (!Array.isArray(ids) || !ids.every(isId)) throw invalid('Invalid message identifiers')
  return writeHeader(name, 'asMessageIds', ids)!
}

function isFilled(list: unknown): list is unknown[] {
  return (list ?? null) !== null && !(Array.isArray(list) && list.length === 0)
}

/** At the domain of the sender, as other mail servers expect it. */
function newMessageId(from: unknown): string {
  const [first] = Array.isArray(from) ? from : []
  const domain = object(first) && text(first.email) ? first.email.split('@').at(-1) : undefined
  return `${randomUUID()}@${domain || 'localhost'}`
}

/** The words are told to whoever wanted the message written. */
export function invalid(message: string): SetError {
  return invalidProperties(message)
}
