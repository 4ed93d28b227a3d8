import { domainToASCII } from 'node:url'
import { type JsonObject, asObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import type { DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { MailAddress, MailboxRights, SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { Failure } from '../../lib/failure.ts'
import { deliveryOptions } from './delivery-options.ts'
import { type DraftFile, fileList } from './draft-file-list.ts'
import { draftHtml, LARGEST_BODY } from './draft-html.ts'
import { senderAddress } from './sender-address.ts'

/** Accepts any version, since stored drafts keep their ids. */
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const LONGEST_SUBJECT = 998
const LONGEST_ADDRESSES = 10_000
const MOST_ADDRESSES = 100
const LONGEST_ADDRESS = 320
/** Only allows characters in the domain that no mail server misreads. */
const ADDRESS = /^[^\s<>@,;]+@[a-z\d-]+(\.[a-z\d-]+)+$/i
/** Characters before the @ that some mail servers misread. */
const MISREAD = /[:()"\\\p{Cc}\p{Cs}]/u
/** Enough for a pasted table with 20,000 cells. All users share the thread that sanitizes drafts. */
const MOST_ELEMENTS = 50_000
const MOST_MESSAGE_IDS = 100
const LONGEST_MESSAGE_ID = 998
const MESSAGE_ID = /^[^\s<>]+@[^\s<>]+$/

/** A draft that the page has sent, after validation. */
export interface DraftInput {
  draftId: string
  operationId: string
  /** The id of the revision to replace. */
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
  /** Undefined to use the one of the identity. */
  replyTo?: MailAddress[]
  inReplyTo: string[]
  references: string[]
  files: DraftFile[]
  /** The files as sent, which also contain the upload id, or the message and part they come from. */
  attachments: unknown
  deliveryOptions: DeliveryOptions
  /** Whether the request contains delivery options. Otherwise `deliveryOptions` are the defaults. */
  choosesDelivery: boolean
  /** The date of a message that will be sent later. */
  sentAt?: string
}

/** The sender and the folder of a draft, after looking them up in the account. */
export interface DraftPlace {
  identity: SenderIdentity
  /** The From address. */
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

/**
 * Returns a date in UTC if it is in the future, otherwise undefined. Clocks may differ a little, so the next minute
 * doesn't count.
 */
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

/** Whether drafts can be saved in a folder, which adds and removes revisions. */
export function editable(folder: { rights: MailboxRights } | undefined): boolean {
  const { mayReadItems, mayAddItems, mayRemoveItems } = folder?.rights ?? {}
  return mayReadItems === true && mayAddItems === true && mayRemoveItems === true
}

export function hasUuidForm(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

/** Parses addresses without names that are separated by commas or semicolons. */
export function recipients(value: unknown): MailAddress[] {
  const typed = typeof value === 'string' ? value.split(/[,;]/).filter((address) => address.trim()) : []
  if (typed.length > MOST_ADDRESSES)
    throw new Failure(
      400,
      'INVALID_RECIPIENTS',
      `Use at most ${MOST_ADDRESSES} addresses in one message. Send it to the others in a second message.`,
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

/** The ids in an In-Reply-To or References header, without duplicates. */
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

/** Only checked when saving, so that all stored drafts can be opened. */
function ofUsualSize(html: string): string {
  if ((html.match(/<[a-z]/gi)?.length ?? 0) > MOST_ELEMENTS)
    throw new Failure(400, 'INVALID_DRAFT', 'This message has too much formatting. Simplify it and try again.')
  return html
}

/** Removes null characters and replaces lone surrogates, which mail servers reject. */
function storable(value: string): string {
  return value.replaceAll('\0', '').toWellFormed()
}

/** Not all mail servers support other characters in a domain. One cut off the address before them. */
function asciiDomain(address: string): string {
  const at = address.lastIndexOf('@') + 1
  const domain = address.slice(at)
  return /^\p{ASCII}*$/u.test(domain) ? address : address.slice(0, at) + domainToASCII(domain)
}
