/*
 * Turns messages as the local API delivers them into the records that the page shows, filling in a
 * default for each optional part that is missing. A plain message goes through normalizeMessage
 * alone. For a list row, the conversation fields are laid over that result, and each member of the
 * conversation goes through the same conversion. No state is kept between calls.
 */
import { isWholeNumber } from '../../shared/lib/json.ts'
import type {
  ConversationContents,
  MailAddress,
  MessageRecord,
  MessageSummary,
  ThreadMember,
} from '../../shared/mail/mail.ts'
import { previewTextOf } from '../safe-html/preview-text.ts'
import { sanitizeLine, sanitizeText } from '../safe-html/sanitize-text.ts'
import type { MailMessage, RowConversation } from './message.ts'
import { folderFields, keywordFields } from './message-fields.ts'
import { receivedTime } from './received-time.ts'
import type { MailFolder } from './source.ts'

/**
 * A message from the local API. List rows have no body, and other messages of a conversation don't even have a subject.
 */
export type Email = ThreadMember & Partial<MessageSummary & MessageRecord>

/**
 * The spread in normalizeMessage copies references, so all converted messages share these empty
 * arrays. Loading a body must replace them; pushing into one would change every other unloaded
 * message.
 */
const UNLOADED_BODY = {
  body: [],
  html: undefined,
  truncated: false,
  encodingProblem: false,
  incompleteBody: false,
  files: [],
  forwardAttachments: [],
  inlineImages: [],
  sign: '',
}

/**
 * Caps the converted members, not the reported size: if 800 members arrive with a threadSize of
 * 800, 500 are converted and threadSize stays 800.
 */
const MAX_THREAD_MEMBERS = 500
export const NO_SUBJECT = '(No subject)'

/** Converts a message, without its body and files, which are only loaded when it is opened. */
export function normalizeMessage(email: Email, mailboxes: readonly MailFolder[]): MailMessage {
  const keywords = email.keywords ?? {}
  // An empty or missing list leaves sender undefined, which gives 'Unknown sender' and an empty
  // address.
  const [sender] = email.from ?? []
  return {
    id: email.id,
    threadId: email.threadId,
    receivedAt: email.receivedAt,
    from: sanitizeLine(sender?.name || sender?.email || 'Unknown sender'),
    email: addressOf(sender),
    subject: sanitizeLine(email.subject || NO_SUBJECT),
    preview: sanitizeText(previewTextOf(email.preview ?? '')),
    addresses: {
      from: bareAddresses(email.from),
      to: bareAddresses(email.to),
      cc: bareAddresses(email.cc),
      bcc: bareAddresses(email.bcc),
      replyTo: bareAddresses(email.replyTo),
    },
    recipients: (email.to ?? []).map((recipient) => {
      const address = addressOf(recipient)
      const name = sanitizeLine(recipient.name ?? '')
      // Both sides are sanitized before they are compared, so a name that merely repeats the
      // address isn't shown twice.
      return name && name !== address ? `${name} <${address}>` : address
    }),
    messageIds: email.messageId ?? [],
    references: email.references ?? [],
    inReplyTo: email.inReplyTo ?? [],
    editableDraft: Boolean(keywords.$draft && email['header:X-Tavro-Draft-Id:asText']),
    permanentDraftId: email['header:X-Tavro-Draft-Id:asText'] ?? undefined,
    ...receivedTime(new Date(email.receivedAt)),
    ...keywordFields(keywords),
    ...folderFields(email.mailboxIds, mailboxes),
    hasAttachment: email.hasAttachment === true,
    ...UNLOADED_BODY,
  }
}

/** Converts a row of a list that can be grouped by conversation. */
export function normalizeMessageWithThread(email: Email, mailboxes: readonly MailFolder[]): MailMessage {
  return { ...normalizeMessage(email, mailboxes), ...rowConversation(email, mailboxes) }
}

export function rowConversation(email: ConversationContents, mailboxes: readonly MailFolder[]): RowConversation {
  const { id } = email
  // With only the id, the spread in normalizeMessageWithThread changes nothing, and the row stays
  // a single message.
  if (!isWholeNumber(email.threadSize, 1)) return { id }
  const members = (email.threadMembers ?? []).slice(0, MAX_THREAD_MEMBERS)
  return {
    id,
    threadSize: email.threadSize,
    threadMembers: members.map((member) => ({ ...normalizeMessage(member, mailboxes), threadMember: true })),
    ...(email.threadMembersIncomplete && { threadMembersIncomplete: true }),
  }
}

/**
 * Entries without an address become empty strings and are not dropped.
 */
function bareAddresses(addresses: MailAddress[] | null | undefined): string[] {
  return (addresses ?? []).map(addressOf)
}

function addressOf(person?: MailAddress): string {
  return sanitizeLine(person?.email ?? '').trim()
}
