import type { MailFilePart, MailFileSource, MessageRecord, MessageSummary } from '../../../shared/mail/mail.ts'
import { isBodyMedia } from '../../../shared/mail/mail-body-files.ts'
import type { ServerEntry } from '../../config-types.ts'
import { AUTH_HEADER, authenticationSummary } from './authentication-results.ts'
import { calendarParts } from './calendar-parts.ts'
import { UNSUBSCRIBE_HEADERS, unsubscribeOptions } from './unsubscribe.ts'

const [UNSUBSCRIBE_URLS, UNSUBSCRIBE_POST] = UNSUBSCRIBE_HEADERS
const LONGEST_NAME = 1000

/** A message as the mail server sends it for the reader. */
export interface StoredMessage extends Omit<MessageRecord, 'calendarParts' | 'unsubscribe' | 'authentication'> {
  bodyStructure?: unknown
  [UNSUBSCRIBE_URLS]?: unknown
  [UNSUBSCRIBE_POST]?: unknown
  [AUTH_HEADER]?: unknown
}

/** What a row of a list shows. */
export const SUMMARY_PROPERTIES = [
  'id',
  'threadId',
  'mailboxIds',
  'keywords',
  'from',
  'to',
  'subject',
  'receivedAt',
  'preview',
  'hasAttachment',
]

/** What is asked for a row of a mail server whose own word on attachments may not be enough. */
export const SUMMARY_REQUEST = {
  properties: [...SUMMARY_PROPERTIES, 'attachments', 'htmlBody'],
  bodyProperties: ['type', 'disposition', 'cid'],
}

/** A row without what was read of its files. */
export function messageSummary(row: MessageSummary & MailFileSource): MessageSummary {
  const { attachments: _, htmlBody: __, ...summary } = row
  return { ...summary, hasAttachment: hasFiles(row) }
}

/**
 * Some mail servers count the pictures in a text, so that each letter with a logo would seem to bring a file, but not the
 * photos that phones send between two texts.
 */
export function hasFiles({
  hasAttachment,
  attachments,
  htmlBody,
}: { hasAttachment: boolean } & MailFileSource): boolean {
  const isInText = ({ type, disposition, cid }: MailFilePart) =>
    disposition === 'inline' && Boolean(cid) && type?.startsWith('image/') === true
  return htmlBody?.some(isBodyMedia) || (hasAttachment && !(attachments?.length && attachments.every(isInText)))
}

/** What the reader shows. */
export const MESSAGE_PROPERTIES = [
  ...SUMMARY_PROPERTIES,
  'textBody',
  'htmlBody',
  'bodyValues',
  'attachments',
  'bodyStructure',
  'cc',
  'bcc',
  'replyTo',
  'messageId',
  'inReplyTo',
  'references',
  'header:X-Tavro-Draft-Id:asText',
  ...UNSUBSCRIBE_HEADERS,
  AUTH_HEADER,
]

/** What the page gets of it: the headers that only the server reads are replaced by what they mean. */
export function messageRecord(message: StoredMessage, { authenticationServer }: ServerEntry): MessageRecord {
  const {
    bodyStructure,
    [UNSUBSCRIBE_URLS]: urls,
    [UNSUBSCRIBE_POST]: post,
    [AUTH_HEADER]: results,
    ...record
  } = message
  const calendar = calendarParts(message)
  const unsubscribe = unsubscribeOptions(message)
  const authentication = authenticationSummary(message, authenticationServer)
  return {
    ...record,
    hasAttachment: hasFiles(message),
    attachments: shownAttachments(message),
    calendarParts: calendar.map(({ partId, name }) => ({
      partId,
      name: typeof name === 'string' ? name.slice(0, LONGEST_NAME) : 'Calendar invitation',
    })),
    ...(unsubscribe && { unsubscribe }),
    ...(authentication && { authentication }),
  }
}

/** The attachments as the page lists them: with the calendar files that stand in the body, which often have no name. */
export function shownAttachments(message: { attachments?: MailFilePart[]; bodyStructure?: unknown }): MailFilePart[] {
  const attachments = message.attachments ?? []
  const calendar: MailFilePart[] = calendarParts(message)
  const listed = new Set(attachments.map(({ partId }) => partId))
  const calendarIds = new Set(calendar.map(({ partId }) => partId))
  return [...attachments, ...calendar.filter(({ partId }) => !listed.has(partId))].map((part) =>
    calendarIds.has(part.partId) && !part.name?.trim() ? { ...part, name: 'Invitation.ics' } : part,
  )
}
