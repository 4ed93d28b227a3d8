import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import type { DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { DraftAttachment, DraftRecord } from '../../../shared/mail/drafts.ts'
import type { MailAddress, MailFilePart, SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { addressListText, identityAllows, wildcardIdentity } from '../../../shared/mail/mail-address.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { invalidResponse } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { deliveryHeader, receiptHeader, storedDelivery } from './delivery-options.ts'
import { contentManifest, type DraftFile, fileList, fingerprint, isDigest, manifest } from './draft-file-list.ts'
import { draftHtml, MAX_BODY_BYTES, richFormat } from './draft-html.ts'
import { futureDate, hasUuidFormat, isEditableFolder, messageIds } from './draft-input.ts'

export const draftIdHeader = 'header:X-Tavro-Draft-Id:asText'
export const operationHeader = 'header:X-Tavro-Draft-Operation:asText'
/** The ids of the revisions that this one has replaced. */
export const replacedHeader = 'header:X-Tavro-Draft-Replaces:asText'
export const identityHeader = 'header:X-Tavro-Identity-Id:asText'

export const STORED_DRAFT = {
  fetchTextBodyValues: true,
  fetchHTMLBodyValues: true,
  // Some servers count a line break as two bytes.
  maxBodyValueBytes: 2 * MAX_BODY_BYTES,
  properties: [
    'id',
    'mailboxIds',
    'keywords',
    'from',
    'to',
    'cc',
    'bcc',
    'replyTo',
    'subject',
    'sentAt',
    'textBody',
    'htmlBody',
    'bodyValues',
    'attachments',
    'inReplyTo',
    'references',
    draftIdHeader,
    operationHeader,
    identityHeader,
    manifest,
    contentManifest,
    richFormat,
    deliveryHeader,
    receiptHeader,
  ],
}

/** A file of a stored draft, with the message part that contains it. */
export interface StoredDraftFile extends DraftFile {
  partId: string
}

/** A saved revision that can be edited and sent. */
export interface StoredDraft {
  id: string
  draftId: string
  /** The sender chosen in the composer. */
  identityId?: string
  mailboxIds: string[]
  keywords: string[]
  from: MailAddress[]
  to: MailAddress[]
  cc: MailAddress[]
  bcc: MailAddress[]
  replyTo: MailAddress[]
  subject: string
  /** The date of the message, if it is in the future. */
  sentAt?: string
  body: string
  html?: string
  inReplyTo: unknown
  references: unknown
  files: StoredDraftFile[]
  attachmentFingerprint: string
  attachmentContentFingerprint: string | null
  deliveryOptions: DeliveryOptions
}

/** The attachments of a stored draft. Throws if the message is not a draft that Tavro has saved. */
export function attachmentParts(email: JsonObject): MailFilePart[] {
  const parts = partList(email.attachments)
  const isOwnDraft = trueKeys(email.keywords).includes('$draft') && hasUuidFormat(email[draftIdHeader])
  if (!isOwnDraft || (parts.length > 0 && !isDigest(email[manifest])))
    throw unsupported('This draft cannot be edited safely in this preview.')
  return parts
}

export function storedFiles(email: JsonObject, parts: MailFilePart[]): StoredDraftFile[] {
  const files = fileList(parts.map((part) => ({ ...part, name: part.name ?? 'Attachment' })))
  const images = parts.filter((_, index) => files[index]?.cid)
  const isUnchanged =
    email[richFormat] === 'html-v2' &&
    isDigest(email[contentManifest]) &&
    images.every(({ disposition }) => disposition === 'inline')
  if (images.length > 0 && !isUnchanged) throw filesChanged()
  return files.map((file, index) => ({ ...file, partId: String(parts[index]?.partId) }))
}

export function filesChanged(): Failure {
  return unsupported('The saved attachments or embedded images changed. The draft has not been modified.')
}

/** Parses a stored draft. Its files have to be checked before. */
export function parseStoredDraft(email: JsonObject, files: StoredDraftFile[]): StoredDraft {
  return {
    id: String(email.id),
    draftId: String(email[draftIdHeader]),
    identityId: nonEmptyText(email[identityHeader]),
    mailboxIds: trueKeys(email.mailboxIds),
    keywords: trueKeys(email.keywords),
    from: addressList(email.from),
    to: addressList(email.to),
    cc: addressList(email.cc),
    bcc: addressList(email.bcc),
    replyTo: addressList(email.replyTo),
    subject: nonEmptyText(email.subject) ?? '',
    sentAt: futureDate(email.sentAt),
    ...parseBodies(email, files),
    inReplyTo: email.inReplyTo,
    references: email.references,
    files,
    attachmentFingerprint: nonEmptyText(email[manifest]) ?? fingerprint(),
    attachmentContentFingerprint: nonEmptyText(email[contentManifest]) ?? null,
    deliveryOptions: storedDelivery(email),
  }
}

function parseBodies(email: JsonObject, files: StoredDraftFile[]): { body: string; html?: string } {
  const textParts = withoutInlineImages(email.textBody, files)
  const htmlParts = withoutInlineImages(email.htmlBody, files)
  const [textPart] = textParts
  const body = textParts.length === 1 ? completeText(email, textPart, 'text/plain') : undefined
  if (body === undefined) throw unsupported('This draft does not have a complete supported text body.')

  const format = email[richFormat] ?? undefined
  if (format === undefined) {
    // If a message only has a plain text, servers also return it as the HTML body.
    const [fallback] = htmlParts
    const isPlain =
      htmlParts.length === 0 ||
      (htmlParts.length === 1 && fallback?.type === 'text/plain' && fallback.partId === textPart?.partId)
    if (!isPlain) throw unsupportedFormat()
    return { body }
  }
  const html = htmlParts.length === 1 ? completeText(email, htmlParts[0], 'text/html') : undefined
  if ((format !== 'html-v1' && format !== 'html-v2') || html === undefined) throw unsupportedFormat()
  if (trySanitize(html, files) !== html)
    throw unsupported(
      'This draft contains unsupported formatting or missing embedded images. The saved message has not been changed.',
    )
  return { body, html }
}

/** Servers may list inline images in the bodies too. */
function withoutInlineImages(parts: unknown, files: StoredDraftFile[]): MailFilePart[] {
  const keys = ['cid', 'partId', 'blobId', 'type', 'size'] as const
  const images = files.filter(({ cid }) => cid)
  return partList(parts).filter((part) => !images.some((image) => keys.every((key) => part[key] === image[key])))
}

function completeText(email: JsonObject, part: MailFilePart | undefined, type: string): string | undefined {
  const values = objectOf(email.bodyValues)
  const bodyValue = part?.type === type ? values[String(part.partId)] : undefined
  if (!isObject(bodyValue) || typeof bodyValue.value !== 'string' || bodyValue.isTruncated === true) return undefined
  const text = bodyValue.value.replaceAll('\r\n', '\n')
  return Buffer.byteLength(text) <= MAX_BODY_BYTES ? text : undefined
}

function trySanitize(html: string, files: StoredDraftFile[]): string | undefined {
  try {
    return draftHtml(html, files)
  } catch {
    return undefined
  }
}

/**
 * Returns the identity that was chosen for a draft, if it may still use the From address. If none was stored or it was
 * removed, returns the only one that matches.
 */
export function draftIdentity(
  { identities }: Pick<WritingOptions, 'identities'>,
  { from, identityId }: Pick<StoredDraft, 'from' | 'identityId'>,
): SenderIdentity | undefined {
  const [author, ...others] = from
  if (!author || others.length > 0) return undefined
  const candidates = identities.filter((identity) => identityAllows(identity, author.email))
  if (identities.some(({ id }) => id === identityId)) return candidates.find(({ id }) => id === identityId)
  const sameName = candidates.filter(({ name }) => name === (author.name ?? ''))
  return onlyItem(sameName) ?? onlyItem(candidates)
}

/**
 * Converts a stored draft for the composer. Throws if its folder can no longer be used. If the user can't send from its
 * address, such as a colleague's, they have to choose a sender before it can be saved or sent.
 */
export function draftRecord(draft: StoredDraft, options: WritingOptions): DraftRecord {
  const { id, draftId, mailboxIds, keywords, html } = draft
  const identity = draftIdentity(options, draft)
  const folder = options.draftMailboxes.find((each) => mailboxIds.includes(each.id) && isEditableFolder(each))
  if (!folder || mailboxIds.length > 1)
    throw new Failure(403, 'DRAFT_PERMISSION', 'This draft is not in an editable Drafts folder.')
  return {
    id,
    draftId,
    identityId: identity?.id ?? '',
    ...(identity && wildcardIdentity(identity) && { fromEmail: draft.from[0]?.email }),
    mailboxId: folder.id,
    to: addressListText(draft.to),
    cc: addressListText(draft.cc),
    bcc: addressListText(draft.bcc),
    replyTo: addressListText(draft.replyTo),
    subject: draft.subject,
    body: draft.body,
    ...(html !== undefined && { html }),
    inReplyTo: messageIds(draft.inReplyTo),
    references: messageIds(draft.references),
    attachments: draft.files.map((file): DraftAttachment => ({ ...file, sourceId: id })),
    attachmentFingerprint: draft.attachmentFingerprint,
    attachmentContentFingerprint: draft.attachmentContentFingerprint,
    deliveryOptions: draft.deliveryOptions,
    ...(draft.sentAt && { sentAt: draft.sentAt }),
    submissionPending: keywords.includes(SEND_PENDING),
    requiresNewRevision: keywords.includes(SEND_CANCELED),
  }
}

/** The state of the account's messages in the response of `Email/get`. */
export function emailState({ state }: JsonObject): string {
  if (typeof state !== 'string') throw invalidResponse('The server did not provide a draft state.')
  return state
}

export function draftChanged(message: string): Failure {
  return new Failure(409, 'DRAFT_CHANGED', message)
}

function unsupported(message: string): Failure {
  return new Failure(409, 'UNSUPPORTED_DRAFT', message)
}

function unsupportedFormat(): Failure {
  return unsupported('This draft contains a message format that cannot be edited safely.')
}

function onlyItem<T>(items: T[]): T | undefined {
  return items.length === 1 ? items[0] : undefined
}

function nonEmptyText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

function addressList(value: unknown): MailAddress[] {
  return Array.isArray(value) ? value.filter((address): address is MailAddress => isObject(address)) : []
}

function partList(value: unknown): MailFilePart[] {
  return Array.isArray(value) ? value.filter(isObject) : []
}
