import { domainToASCII } from 'node:url'
import { type JsonObject, asObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import type { DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { MailAddress, MailboxRights, SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { Failure } from '../../lib/failure.ts'
import { deliveryOptions } from './delivery-options.ts'
import { type DraftFile, fileList } from './draft-file-list.ts'
import { draftHtml, LARGEST_BODY } from './draft-html.ts'
import { senderAddress } from './sender-address.ts'

/** Of any version: stored drafts keep their ids. */
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const LONGEST_SUBJECT = 998
const LONGEST_ADDRESSES = 10_000
const MOST_ADDRESSES = 100
const LONGEST_ADDRESS = 320
/** Where other signs stand in a domain, mail servers were seen to read another address. */
const ADDRESS = /^[^\s<>@,;]+@[a-z\d-]+(\.[a-z\d-]+)+$/i
/** The same goes for these in front of it. */
const MISREAD = /[:()"\\\p{Cc}\p{Cs}]/u
/** More than a pasted table of 20,000 cells has. All users share the thread that checks them. */
const MOST_ELEMENTS = 50_000
const MOST_MESSAGE_IDS = 100
const LONGEST_MESSAGE_ID = 998
const MESSAGE_ID = /^[^\s<>]+@[^\s<>]+$/

/** A draft as it was sent here, checked. */
export interface DraftInput {
  draftId: string
  operationId: string
  /** The revision to replace. */
  id?: unknown
  identityId: string
  fromEmail?: unknown
  mailboxId: string
  subject: string
  body: string
  html?: string
  to: MailAddress[]
  cc: MailAddress[]
  bcc: MailAddress[]
  /** The sender's own when left out. */
  replyTo?: MailAddress[]
  inReplyTo: string[]
  references: string[]
  files: DraftFile[]
  /** The files as given, with where they come from. */
  attachments: unknown
  deliveryOptions: DeliveryOptions
  /** Whether the request says what to ask of the delivery, or leaves it to the defaults. */
  choosesDelivery: boolean
  /** Its date, when it is going to leave later. */
  sentAt?: string
}

/** Who a draft is from and where it is kept. */
export interface DraftPlace {
  identity: SenderIdentity
  /** The address that it comes from. */
  sender: string
  replyTo: MailAddress[]
  mailboxId: string
}

export function draftInput(given: unknown): DraftInput {
  const input: JsonObject = asObject(given)
  const { draftId, operationId, identityId, mailboxId, subject, body } = input
  const valid =
    hasUuidForm(draftId) &&
    hasUuidForm(operationId) &&
    typeof identityId === 'string' &&
    typeof mailboxId === 'string' &&
    typeof subject === 'string' &&
    subject.length <= LONGEST_SUBJECT &&
    !/[\r\n]/.test(subject) &&
    typeof body === 'string' &&
    Buffer.byteLength(body) <= LARGEST_BODY
  if (!valid) throw new Failure(400, 'INVALID_DRAFT', 'Check the draft fields and keep the message under 256 KiB.')
  const files = fileList(input.attachments)
  return {
    draftId,
    operationId,
    id: input.id || undefined,
    identityId,
    fromEmail: input.fromEmail,
    mailboxId,
    subject: storable(subject),
    body: storable(body).replace(/\r\n?/g, '\n'),
    html: draftHtml(typeof input.html === 'string' ? ofUsualSize(storable(input.html)) : input.html, files),
    to: recipients(input.to),
    cc: recipients(input.cc ?? ''),
    bcc: recipients(input.bcc ?? ''),
    replyTo: input.replyTo === undefined ? undefined : recipients(input.replyTo),
    inReplyTo: messageIds(input.inReplyTo),
    references: messageIds(input.references),
    files,
    attachments: input.attachments,
    deliveryOptions: deliveryOptions(input.deliveryOptions),
    choosesDelivery: input.deliveryOptions !== undefined,
    sentAt: dateAhead(input.sentAt),
  }
}

/** The date of a message that is to leave later, in UTC. What clocks may differ by makes no date a later one. */
export function dateAhead(value: unknown, now = Date.now(), difference = 60_000): string | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return time > now + difference ? `${new Date(time).toISOString().slice(0, 19)}Z` : undefined
}

export function draftPlace(draft: DraftInput, options: WritingOptions): DraftPlace {
  const identity = options.identities.find(({ id }) => id === draft.identityId)
  const folder = options.draftMailboxes.find(({ id }) => id === draft.mailboxId)
  if (!identity || !editable(folder))
    throw new Failure(403, 'DRAFT_PERMISSION', 'Choose an available sender and editable Drafts folder.')
  return {
    identity,
    sender: senderAddress(identity, draft.fromEmail),
    replyTo: draft.replyTo ?? identity.replyTo,
    mailboxId: draft.mailboxId,
  }
}

/** Whether revisions can be added to and removed from a folder. */
export function editable(folder: { rights: MailboxRights } | undefined): boolean {
  const { mayReadItems, mayAddItems, mayRemoveItems } = folder?.rights ?? {}
  return mayReadItems === true && mayAddItems === true && mayRemoveItems === true
}

export function hasUuidForm(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

/** Reads the addresses that were typed: separated by commas or semicolons, without names. */
export function recipients(value: unknown): MailAddress[] {
  const typed = typeof value === 'string' ? value.split(/[,;]/).filter((address) => address.trim()) : []
  if (typed.length > MOST_ADDRESSES)
    throw new Failure(
      400,
      'INVALID_RECIPIENTS',
      `Use at most ${MOST_ADDRESSES} addresses in one message. Write to the others in another one.`,
    )
  if (typeof value !== 'string' || value.length > LONGEST_ADDRESSES || /[\r\n]/.test(value))
    throw new Failure(400, 'INVALID_RECIPIENTS', 'Check the recipient addresses.')
  const addresses = typed.map((address) => asciiDomain(address.trim()))
  if (!addresses.every(isRecipient))
    throw new Failure(
      400,
      'INVALID_RECIPIENTS',
      'Finish each recipient address to save this draft. Separate addresses with commas.',
    )
  return addresses.map((email) => ({ email }))
}

export function isRecipient(address: unknown): address is string {
  return isNonEmptyString(address, LONGEST_ADDRESS) && ADDRESS.test(address) && !MISREAD.test(address)
}

/** The messages that a reply answers, each once. */
export function messageIds(value: unknown): string[] {
  const ids = value ?? []
  if (!Array.isArray(ids) || ids.length > MOST_MESSAGE_IDS || !ids.every(isMessageId))
    throw new Failure(
      400,
      'INVALID_THREAD',
      'The reply headers are invalid. Start a new reply from the original message.',
    )
  return [...new Set(ids)]
}

function isMessageId(value: unknown): value is string {
  return isNonEmptyString(value, LONGEST_MESSAGE_ID) && MESSAGE_ID.test(value)
}

/** Stored drafts open whatever they hold, so only what is saved anew is counted. */
function ofUsualSize(html: string): string {
  if ((html.match(/<[a-z]/gi)?.length ?? 0) > MOST_ELEMENTS)
    throw new Failure(400, 'INVALID_DRAFT', 'This message has too much formatting. Simplify it and try again.')
  return html
}

/** Text without what mail servers refuse in a request: zero bytes and halves of characters. */
function storable(value: string): string {
  return value.replaceAll('\0', '').toWellFormed()
}

/** Not every mail server takes other letters in a domain; one was seen to cut the address short before them. */
function asciiDomain(address: string): string {
  const at = address.lastIndexOf('@') + 1
  const domain = address.slice(at)
  return /^\p{ASCII}*$/u.test(domain) ? address : address.slice(0, at) + domainToASCII(domain)
}
