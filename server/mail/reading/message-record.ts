import { mayBeRasterImage } from '../../../shared/lib/image-bytes.ts'
import type { MailFilePart, MailFileSource, MessageRecord, MessageSummary } from '../../../shared/mail/mail.ts'
import { isAlternativeText, isBodyMedia } from '../../../shared/mail/mail-body-files.ts'
import type { ServerEntry } from '../../config-types.ts'
import { AUTH_HEADER, authenticationSummary } from './authentication-results.ts'
import { calendarParts } from './calendar-parts.ts'
import { UNSUBSCRIBE_HEADERS, unsubscribeOptions } from './unsubscribe.ts'

const [UNSUBSCRIBE_URLS, UNSUBSCRIBE_POST] = UNSUBSCRIBE_HEADERS
export const CONTENT_TYPE = 'header:Content-Type'
/** Many mail servers, such as Stalwart and Gmail, add it to messages that they deliver, but not to sent ones. */
const DELIVERED_TO = 'header:Delivered-To'
const MAX_NAME_LENGTH = 1000

/** A message as the mail server returns it for the reader. */
export interface StoredMessage
  extends Omit<MessageRecord, 'calendarParts' | 'unsubscribe' | 'authentication' | 'wasDelivered'> {
  bodyStructure?: unknown
  [UNSUBSCRIBE_URLS]?: unknown
  [UNSUBSCRIBE_POST]?: unknown
  [AUTH_HEADER]?: unknown
  [CONTENT_TYPE]?: string | null
  [DELIVERED_TO]?: string | null
}

/** The properties for a row in a list. */
export const SUMMARY_PROPERTIES = [
  'id',
  'threadId',
  'mailboxIds',
  'keywords',
  'from',
  'to',
  'bcc',
  'subject',
  'receivedAt',
  'preview',
  'hasAttachment',
  'messageId',
]

/** The properties of a part that `hasAttachments` needs. */
export const IMAGE_PROPERTIES = ['type', 'name', 'disposition', 'cid']

/** The properties for a row if the mail server's `hasAttachment` may be wrong. */
export const SUMMARY_WITH_PARTS = {
  properties: [...SUMMARY_PROPERTIES, 'attachments', 'htmlBody'],
  bodyProperties: IMAGE_PROPERTIES,
}

/** Removes the parts, which are only needed to correct `hasAttachment`. */
export function messageSummary(row: MessageSummary & MailFileSource): MessageSummary {
  const { attachments: _, htmlBody: __, ...summary } = row
  return { ...summary, hasAttachment: hasAttachments(row) }
}

/**
 * Whether a message has attachments. Some mail servers wrongly set `hasAttachment` for inline images such as logos, and
 * don't set it for photos that phones put between two texts.
 */
export function hasAttachments({
  hasAttachment,
  attachments,
  htmlBody,
}: { hasAttachment: boolean } & MailFileSource): boolean {
  const isInlineImage = (part: MailFilePart) =>
    part.disposition === 'inline' && Boolean(part.cid) && (part.type?.startsWith('image/') || mayBeRasterImage(part))
  const isFile = (part: MailFilePart) => !isInlineImage(part) && !isAlternativeText(part)
  return htmlBody?.some(isBodyMedia) || (hasAttachment && !(attachments?.length && !attachments.some(isFile)))
}

/** The properties for the reader. */
export const MESSAGE_PROPERTIES = [
  ...SUMMARY_PROPERTIES,
  'textBody',
  'htmlBody',
  'bodyValues',
  'attachments',
  'bodyStructure',
  'cc',
  'replyTo',
  'inReplyTo',
  'references',
  'header:X-Tavro-Draft-Id:asText',
  ...UNSUBSCRIBE_HEADERS,
  AUTH_HEADER,
  CONTENT_TYPE,
  DELIVERED_TO,
]

/** Converts a message for the page. Headers that only the server reads are replaced with their meaning. */
export function messageRecord(message: StoredMessage, { authenticationServer }: ServerEntry): MessageRecord {
  const {
    bodyStructure,
    [UNSUBSCRIBE_URLS]: urls,
    [UNSUBSCRIBE_POST]: post,
    [AUTH_HEADER]: results,
    [CONTENT_TYPE]: type,
    [DELIVERED_TO]: deliveredTo,
    ...record
  } = message
  const calendar = calendarParts(message)
  const unsubscribe = unsubscribeOptions(message)
  const authentication = authenticationSummary(message, authenticationServer)
  return {
    ...record,
    hasAttachment: hasAttachments(message),
    attachments: visibleAttachments(message),
    calendarParts: calendar.map(({ partId, name }) => ({
      partId,
      name: typeof name === 'string' ? name.slice(0, MAX_NAME_LENGTH) : 'Calendar invitation',
    })),
    ...(unsubscribe && { unsubscribe }),
    ...(authentication && { authentication }),
    ...(deliveredTo && { wasDelivered: true }),
  }
}

/** Returns the attachments as the page lists them, including calendar files from the body, which often have no name. */
export function visibleAttachments(message: { attachments?: MailFilePart[]; bodyStructure?: unknown }): MailFilePart[] {
  const attachments = message.attachments ?? []
  const calendar: MailFilePart[] = calendarParts(message)
  const attachmentIds = new Set(attachments.map(({ partId }) => partId))
  const calendarIds = new Set(calendar.map(({ partId }) => partId))
  return [...attachments, ...calendar.filter(({ partId }) => !attachmentIds.has(partId))].map((part) =>
    calendarIds.has(part.partId) && !part.name?.trim() ? { ...part, name: 'Invitation.ics' } : part,
  )
}
