import { whole } from '../../shared/lib/json.ts'
import type {
  ConversationContents,
  MailAddress,
  MailFilePart,
  MessageRecord,
  MessageSummary,
  ThreadMember,
} from '../../shared/mail/mail.ts'
import { bodyImageCid, bodyMediaParts, fileName, isPartId, messageFiles } from '../../shared/mail/mail-body-files.ts'
import { wholeKilobytes } from '../lib/format-bytes.ts'
import { bearableLine, bearableText } from '../safe-html/bearable-text.ts'
import { contentIdOf } from '../safe-html/content-id.ts'
import { parseHtml } from '../safe-html/html-sanitizer.ts'
import { previewTextOf } from '../safe-html/message-text.ts'
import type { ForwardAttachment, MailMessage, MessageFile, RowConversation } from './message.ts'
import { buildMessageBody, isInlineImage } from './message-body.ts'
import { foldersOf, stateOf } from './message-state.ts'
import { receivedTime } from './received-time.ts'
import type { MailFolder } from './source.ts'

/** A message as the local API gives it: a list row has no body, another message of its conversation not even a subject. */
type Email = ThreadMember & Partial<MessageSummary & MessageRecord>

const MOST_THREAD_MEMBERS = 500
export const NO_SUBJECT = '(No subject)'

export function normalizeMessage(email: Email, mailboxes: readonly MailFolder[]): MailMessage {
  const keywords = email.keywords ?? {}
  const [sender] = email.from ?? []
  const body = buildMessageBody(email)
  const bodyMedia = new Set(bodyMediaParts(email).map(({ partId }) => partId))
  const standsInBody = ({ partId }: MailFilePart) => bodyMedia.has(partId)
  const files = messageFiles(email).map((part) => (standsInBody(part) ? { ...part, cid: bodyImageCid(part) } : part))
  const inline = body.html === undefined ? [] : shownIn(body.html, files.filter(isInlineCandidate))
  return {
    id: email.id,
    threadId: email.threadId,
    receivedAt: email.receivedAt,
    from: bearableLine(sender?.name || sender?.email || 'Unknown sender'),
    email: addressOf(sender),
    subject: bearableLine(email.subject || NO_SUBJECT),
    preview: bearableText(previewTextOf(email.preview ?? '')),
    addresses: {
      from: bareAddresses(email.from),
      to: bareAddresses(email.to),
      cc: bareAddresses(email.cc),
      bcc: bareAddresses(email.bcc),
      replyTo: bareAddresses(email.replyTo),
    },
    recipients: (email.to ?? []).map((recipient) => {
      const address = addressOf(recipient)
      const name = bearableLine(recipient.name ?? '')
      return name && name !== address ? `${name} <${address}>` : address
    }),
    messageIds: email.messageId ?? [],
    references: email.references ?? [],
    inReplyTo: email.inReplyTo ?? [],
    editableDraft: Boolean(keywords.$draft && email['header:X-Tavro-Draft-Id:asText']),
    ...receivedTime(new Date(email.receivedAt)),
    ...stateOf(keywords),
    ...foldersOf(email.mailboxIds, mailboxes),
    files: files.filter((part) => standsInBody(part) || !inline.includes(part)).map(fileRecord),
    hasAttachment: email.hasAttachment === true || bodyMedia.size > 0,
    forwardAttachments: files.flatMap((part) => forwardAttachment(email.id, part)),
    inlineImages: inline.map(({ cid, partId }) => ({ cid: cid ?? '', partId: partId ?? '' })),
    ...(email.calendarParts && { calendarParts: email.calendarParts }),
    ...(email.unsubscribe && { unsubscribe: email.unsubscribe }),
    ...(email.authentication && { authentication: email.authentication }),
    ...body,
    sign: '',
  }
}

/** A row of a list that may be folded into conversations. */
export function normalizeMessageWithThread(email: Email, mailboxes: readonly MailFolder[]): MailMessage {
  return { ...normalizeMessage(email, mailboxes), ...rowConversation(email, mailboxes) }
}

export function rowConversation(email: ConversationContents, mailboxes: readonly MailFolder[]): RowConversation {
  const { id } = email
  if (!whole(email.threadSize, 1)) return { id }
  const members = (email.threadMembers ?? []).slice(0, MOST_THREAD_MEMBERS)
  return {
    id,
    threadSize: email.threadSize,
    threadMembers: members.map((member) => ({ ...normalizeMessage(member, mailboxes), threadMember: true })),
    ...(email.threadMembersIncomplete && { threadMembersIncomplete: true }),
  }
}

function bareAddresses(addresses: MailAddress[] | null | undefined): string[] {
  return (addresses ?? []).map(addressOf)
}

function addressOf(person?: MailAddress): string {
  return bearableLine(person?.email ?? '').trim()
}

function isInlineCandidate(part: MailFilePart): boolean {
  return Boolean(part.cid && part.partId) && isInlineImage(part)
}

/** Some mail programs give every attachment a Content-ID: only what the HTML names is seen there, and is no file. */
function shownIn(html: string, candidates: MailFilePart[]): MailFilePart[] {
  if (!candidates.length) return []
  const named = new Set<string | null | undefined>()
  for (const image of parseHtml(html).querySelectorAll('img')) named.add(contentIdOf(image.getAttribute('src') ?? ''))
  return candidates.filter(({ cid }) => named.has(cid))
}

function fileRecord(part: MailFilePart): MessageFile {
  const { size, partId, type } = part
  return {
    name: bearableLine(fileName(part)),
    size: wholeKilobytes(size ?? 0),
    kind: 'file',
    partId: partId ?? undefined,
    mediaType: type || 'application/octet-stream',
    bytes: size,
  }
}

function forwardAttachment(sourceId: string, part: MailFilePart): ForwardAttachment[] {
  const { partId, blobId, type, size } = part
  if (!isPartId(partId) || !blobId || !whole(size)) return []
  return [{ sourceId, partId, blobId, name: fileName(part), type: type || 'application/octet-stream', size }]
}
