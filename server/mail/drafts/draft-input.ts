import { isNonEmptyString, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import type { DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { MailAddress, MailboxRights, SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { typedAddresses } from '../../../shared/mail/mail-address.ts'
import { Failure } from '../../lib/failure.ts'
import { toAsciiDomain } from '../../lib/international-domains.ts'
import { deliveryOptions } from './delivery-options.ts'
import { type DraftFile, fileList } from './draft-file-list.ts'
import { draftHtml, MAX_BODY_BYTES } from './draft-html.ts'
import { senderAddress } from './sender-address.ts'

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const MAX_SUBJECT_LENGTH = 998
const MAX_ADDRESS_LIST_LENGTH = 10_000
const MAX_ADDRESSES = 100
const MAX_ADDRESS_LENGTH = 320
/** In the domain, only characters are allowed that no mail server misreads. */
const ADDRESS = /^[^\s<>@,;]+@[a-z\d-]+(\.[a-z\d-]+)+$/i
/** Characters before the @ that some mail servers misread. */
const MISREAD_CHARACTERS = /[:()"\\\p{Cc}\p{Cs}]/u
/** Enough for a pasted table with 20,000 cells. All users share the thread that sanitizes drafts. */
const MAX_ELEMENTS = 50_000
const MAX_MESSAGE_IDS = 100
const MAX_MESSAGE_ID_LENGTH = 998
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
  hasDeliveryOptions: boolean
  /** The date of a message that will be sent later. */
  sentAt?: string
}

/** The sender and the folder of a draft, after looking them up in the account. */
export interface DraftContext {
  identity: SenderIdentity
  /** The From address. */
  sender: string
  replyTo: MailAddress[]
  mailboxId: string
}

export function parseDraftInput(value: unknown): DraftInput {
  const input: JsonObject = objectOf(value)
  const { draftId, operationId, identityId, mailboxId, subject, body } = input
  const isValid =
    hasUuidFormat(draftId) &&
    hasUuidFormat(operationId) &&
    typeof identityId === 'string' &&
    typeof mailboxId === 'string' &&
    typeof subject === 'string' &&
    subject.length <= MAX_SUBJECT_LENGTH &&
    !/[\r\n]/.test(subject) &&
    typeof body === 'string' &&
    Buffer.byteLength(body) <= MAX_BODY_BYTES
  if (!isValid) throw new Failure(400, 'INVALID_DRAFT', 'Check the draft fields and keep the message under 256 KiB.')
  const files = fileList(input.attachments)
  return {
    draftId,
    operationId,
    id: input.id || undefined,
    identityId,
    fromEmail: input.fromEmail,
    mailboxId,
    subject: toStorableText(subject),
    body: toStorableText(body).replace(/\r\n?/g, '\n'),
    html: draftHtml(typeof input.html === 'string' ? checkElementCount(toStorableText(input.html)) : input.html, files),
    to: recipients(input.to),
    cc: recipients(input.cc ?? ''),
    bcc: recipients(input.bcc ?? ''),
    replyTo: input.replyTo === undefined ? undefined : recipients(input.replyTo),
    inReplyTo: messageIds(input.inReplyTo),
    references: messageIds(input.references),
    files,
    attachments: input.attachments,
    deliveryOptions: deliveryOptions(input.deliveryOptions),
    hasDeliveryOptions: input.deliveryOptions !== undefined,
    sentAt: futureDate(input.sentAt),
  }
}

/**
 * Returns a date in UTC if it is in the future, otherwise undefined. Clocks may differ a little, so the next minute
 * doesn't count.
 */
export function futureDate(value: unknown, now = Date.now(), clockToleranceMs = 60_000): string | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return time > now + clockToleranceMs ? `${new Date(time).toISOString().slice(0, 19)}Z` : undefined
}

export function draftContext(draft: DraftInput, options: WritingOptions): DraftContext {
  const identity = options.identities.find(({ id }) => id === draft.identityId)
  const folder = options.draftMailboxes.find(({ id }) => id === draft.mailboxId)
  if (!identity || !isEditableFolder(folder))
    throw new Failure(403, 'DRAFT_PERMISSION', 'Choose an available sender and editable Drafts folder.')
  return {
    identity,
    sender: senderAddress(identity, draft.fromEmail),
    replyTo: draft.replyTo ?? identity.replyTo,
    mailboxId: draft.mailboxId,
  }
}

/** Whether drafts can be saved in a folder, which adds and removes revisions. */
export function isEditableFolder(folder: { rights: MailboxRights } | undefined): boolean {
  const { mayReadItems, mayAddItems, mayRemoveItems } = folder?.rights ?? {}
  return mayReadItems === true && mayAddItems === true && mayRemoveItems === true
}

/** Unlike `isUuid`, this accepts any version, since stored drafts keep their ids. */
export function hasUuidFormat(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

/** Parses addresses without names that are separated by commas or semicolons. */
export function recipients(value: unknown): MailAddress[] {
  const typed = typeof value === 'string' ? typedAddresses(value) : []
  if (typed.length > MAX_ADDRESSES)
    throw new Failure(
      400,
      'INVALID_RECIPIENTS',
      `Use at most ${MAX_ADDRESSES} addresses in one message. Send it to the others in a second message.`,
    )
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LIST_LENGTH || /[\r\n]/.test(value))
    throw new Failure(400, 'INVALID_RECIPIENTS', 'Check the recipient addresses.')
  const addresses = typed.map(toAsciiDomain)
  const wrong = addresses.findIndex((address) => !isRecipient(address))
  if (wrong >= 0)
    throw new Failure(
      400,
      'INVALID_RECIPIENTS',
      // Among many recipients, it would be hard to find.
      `Finish each recipient address to save this draft. Separate addresses with commas. Check "${typed[wrong]}".`,
    )
  return addresses.map((email) => ({ email }))
}

export function isRecipient(address: unknown): address is string {
  return isNonEmptyString(address, MAX_ADDRESS_LENGTH) && ADDRESS.test(address) && !MISREAD_CHARACTERS.test(address)
}

/** The ids in an In-Reply-To or References header, without duplicates. */
export function messageIds(value: unknown): string[] {
  const ids = value ?? []
  if (!Array.isArray(ids) || ids.length > MAX_MESSAGE_IDS || !ids.every(isMessageId))
    throw new Failure(
      400,
      'INVALID_THREAD',
      'The reply headers are invalid. Start a new reply from the original message.',
    )
  return [...new Set(ids)]
}

function isMessageId(value: unknown): value is string {
  return isNonEmptyString(value, MAX_MESSAGE_ID_LENGTH) && MESSAGE_ID.test(value)
}

/** Only checked when saving, so that all stored drafts can be opened. */
function checkElementCount(html: string): string {
  if ((html.match(/<[a-z]/gi)?.length ?? 0) > MAX_ELEMENTS)
    throw new Failure(400, 'INVALID_DRAFT', 'This message has too much formatting. Simplify it and try again.')
  return html
}

/** Removes null characters and replaces lone surrogates, which mail servers reject. */
function toStorableText(value: string): string {
  return value.replaceAll('\0', '').toWellFormed()
}
