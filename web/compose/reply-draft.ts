import { MAX_ATTACHMENTS } from '../../shared/lib/attachment-limit.ts'
import { truncateToBytes } from '../../shared/lib/plain-text.ts'
import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { domainOf, isEmailAddress, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { SIGNATURE_IMAGE_COUNT } from '../../shared/mail/signature-images.ts'
import type { ForwardAttachment, MailMessage } from '../api/message.ts'
import { NO_SUBJECT } from '../api/normalize-message.ts'
import { CROSSED_OUT } from '../safe-html/crossed-out-text.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import { sanitizeText } from '../safe-html/sanitize-text.ts'
import { isInSentFolder, isSentMessage } from '../workspace/is-sent-message.ts'
import type { ReplyRequest } from '../workspace/workspace-commands.ts'
import type { ComposerDraft } from './composer-draft.ts'
import { matchesIdentityAddress } from './sender.ts'
import { hasSignatureImages } from './signatures/signature-html.ts'

type ReplyFields =
  | 'attachments'
  | 'replyTo'
  | 'identityId'
  | 'fromEmail'
  | 'bcc'
  | 'to'
  | 'cc'
  | 'subject'
  | 'body'
  | 'inReplyTo'
  | 'references'

interface ReplyDraft {
  draft: Pick<ComposerDraft, ReplyFields>
  /** An address of the user's domain that the message was sent to, but that isn't a sender yet. */
  suggestedSender?: string
  /** Shown in the composer, or empty. */
  warning: string
}

const MAX_SUBJECT_LENGTH = 998
const MAX_QUOTE_LENGTH = 40_000
/**
 * More than in a reply, since the recipients don't have the original. Leaves room in the draft, which can have 256 KB,
 * for formatting and for what the user writes.
 */
const MAX_FORWARDED_BYTES = 120_000
const MAX_MESSAGE_ID_LENGTH = 998
const MAX_REFERENCES = 100

const SHORTENED = '[Original message shortened. Open the original for the full text.]'
const PICTURES_OMITTED = `Some pictures of the original text are left out, because a message can have ${MAX_ATTACHMENTS} files.`
const FILES_MISSING = '[Original attachments could not be loaded.]'

/** Builds the draft of a reply or a forwarded message. */
export function buildReplyDraft({ mode, message }: ReplyRequest, options: WritingOptions): ReplyDraft {
  const { identities } = options
  if (mode === 'copy') return copyDraft(message, identities)
  const forward = mode === 'forward'
  // In a sent message, Reply-To is for its recipients. The user's web form also sends in their name, but names a customer.
  const hasOwnReplyTo = isInSentFolder(message, options.sentMailbox)
  const addresses = hasOwnReplyTo ? { ...message.addresses, replyTo: [] } : message.addresses
  const identity = replyIdentity(identities, message)
  const fromEmail = wildcardIdentity(identity)
    ? [addresses.to, addresses.cc, addresses.from].flat().find((address) => matchesIdentityAddress(identity, address))
    : undefined
  // The other members of a group expect the reply, too.
  const ownIdentities = identities.filter((each) => !each.isGroup || each === identity)
  const ownAddresses = [
    ...ownIdentities.map(({ email }) => email),
    fromEmail ?? '',
    ...(isSentMessage(message, options) ? addresses.from : []),
  ]
  const { text, shortened } = quotedText(message, forward)
  const files = forward ? forwardedFiles(message, identity) : []
  const hasMissingFiles = forward && isMissingFiles(message)
  const suggestedSender = forward ? undefined : possibleAlias(identities, addresses)

  return {
    draft: {
      attachments: files,
      identityId: identity.id,
      ...(fromEmail && { fromEmail }),
      replyTo: joined(identity.replyTo.map(({ email }) => email)),
      ...recipients(mode, addresses, ownAddresses, identity),
      subject: replySubject(message.subject, forward),
      body: forward ? `\n\n${forwardedBlock(message)}\n${text}` : `\n\n${quoted(message, text)}`,
      ...(forward ? { inReplyTo: [], references: [] } : threadHeaders(message)),
    },
    ...(suggestedSender && { suggestedSender }),
    warning: [
      hasMissingFiles &&
        'Attachments could not be loaded for this forward. Reopen the original message before forwarding.',
      shortened && 'The quoted original is shortened.',
      forward && files.length < message.forwardAttachments.length && PICTURES_OMITTED,
    ]
      .filter(Boolean)
      .join(' '),
  }
}

/** Copies a draft of another program or a colleague. The copy has no formatting, so the original is left unchanged. */
function copyDraft(message: MailMessage, identities: SenderIdentity[]): ReplyDraft {
  const { addresses, subject, inReplyTo, references } = message
  const { from, to, cc, bcc, replyTo } = addresses
  const identity = replyIdentity(identities, { ...message, addresses: { ...addresses, to: [], cc: [] } })
  const { text, shortened } = quotedText(message, true)
  const files = forwardedFiles(message, identity)
  return {
    draft: {
      attachments: files,
      identityId: identity.id,
      ...(wildcardIdentity(identity) && { fromEmail: from[0] }),
      to: joined(to),
      cc: joined(cc),
      bcc: joined([...new Set([...bcc, ...identity.bcc.map(({ email }) => email)])]),
      replyTo: joined(replyTo),
      subject: subject === NO_SUBJECT ? '' : truncate(subject.replace(/[\r\n]+/g, ' '), MAX_SUBJECT_LENGTH),
      body: text,
      inReplyTo: messageIdsOf(inReplyTo),
      references: messageIdsOf(references),
    },
    warning: [
      'This is a copy of the draft. The original stays in its folder until you delete it.',
      isMissingFiles(message) && 'The attachments could not be loaded.',
      shortened && 'The text is shortened.',
      files.length < message.forwardAttachments.length && PICTURES_OMITTED,
    ]
      .filter(Boolean)
      .join(' '),
  }
}

/**
 * The sender to reply from: the one that the message was sent to or, for the user's own messages, sent from. Only
 * messages that don't name the user are answered in the name of a group.
 */
function replyIdentity(identities: SenderIdentity[], { addresses }: MailMessage): SenderIdentity {
  const personal = identities.filter(({ isGroup }) => !isGroup)
  for (const candidates of [personal, identities]) {
    const fixed = candidates.filter((identity) => !wildcardIdentity(identity))
    for (const list of [addresses.to, addresses.cc, addresses.from]) {
      const isAddressed = (identity: SenderIdentity) =>
        list.some((address) => matchesIdentityAddress(identity, address))
      const identity = fixed.find(isAddressed) ?? candidates.find(isAddressed)
      if (identity) return identity
    }
  }
  // There is always one: without senders, the composer doesn't open.
  return identities.find((identity) => !wildcardIdentity(identity)) ?? identities[0]!
}

function possibleAlias(identities: SenderIdentity[], { from, to, cc }: MailMessage['addresses']): string | undefined {
  // Many people write to themselves, with everybody else in Bcc.
  const writers = new Set(from.map(normalized))
  const received = [...to, ...cc].filter((address) => !writers.has(normalized(address)))
  const isKnown = (address: string) => identities.some((identity) => matchesIdentityAddress(identity, address))
  // A known sender has received the message or, if it is in `from`, the recipients are other people.
  if ([...from, ...received].some(isKnown)) return undefined
  const domains = new Set(
    identities.filter((identity) => !wildcardIdentity(identity)).map(({ email }) => domainOf(email)),
  )
  return received.find(
    (address) => isEmailAddress(address) && !wildcardIdentity({ email: address }) && domains.has(domainOf(address)),
  )
}

function recipients(
  mode: ReplyRequest['mode'],
  addresses: MailMessage['addresses'],
  ownAddresses: string[],
  identity: SenderIdentity,
) {
  const automaticBcc = identity.bcc.map(({ email }) => email)
  if (mode === 'forward') return { to: '', cc: '', bcc: joined(automaticBcc) }
  // Other mailboxes that are signed in stay recipients. They can belong to somebody else who uses the same tablet.
  const used = new Set(['', ...ownAddresses.map(normalized)])
  const unused = (list: string[]) =>
    list.filter((address) => !used.has(normalized(address)) && used.add(normalized(address)))

  const writers = addresses.replyTo.length ? addresses.replyTo : addresses.from
  const to = unused(writers)
  // A reply to the user's own message goes to its recipients.
  if (mode === 'reply-all' || to.length === 0) to.push(...unused(addresses.to))
  const cc = mode === 'reply-all' ? unused(addresses.cc) : []
  const hasOthers = to.length + cc.length > 0
  // A message to all parents of a class, for example, is only sent to Bcc. "Reply all" reaches the same people.
  const hidden =
    mode === 'reply-all' && !hasOthers ? unused(addresses.bcc.filter((each) => !automaticBcc.includes(each))) : []
  const isNoteToSelf = !hasOthers && hidden.length === 0
  return { to: joined(isNoteToSelf ? writers : to), cc: joined(cc), bcc: joined([...hidden, ...automaticBcc]) }
}

function replySubject(originalSubject: string, forward: boolean): string {
  // Encoded subjects can contain line breaks, which the server rejects.
  const subject = originalSubject.replace(/[\r\n]+/g, ' ')
  // In French, there is a space before the colon.
  const prefix = forward ? /^\s*fwd?\s*:/i : /^\s*re\s*:/i
  return truncate(prefix.test(subject) ? subject : `${forward ? 'Fwd' : 'Re'}: ${subject}`, MAX_SUBJECT_LENGTH)
}

function quotedText(message: MailMessage, forward: boolean): { text: string; shortened: boolean } {
  const body = bodyText(message)
  const original = forward && isMissingFiles(message) ? `${body}\n${FILES_MISSING}` : body
  const quote = forward ? truncateToBytes(original, MAX_FORWARDED_BYTES) : truncate(original, MAX_QUOTE_LENGTH)
  const shortened = message.truncated || quote.length < original.length
  const text = quote.trim()
  return { text: shortened ? `${text}\n${SHORTENED}` : text, shortened }
}

/** Matches cells that extend into the next row. */
const MERGED_CELL = /\srowspan\s*=\s*["']?(?![01]\b)\d/i
/** Matches an empty cell between others. There is none next to the logo of a signature, which is also a merged cell. */
const GAP = /\S\t\t/

/**
 * Returns the plain text, or the text of the HTML part if the plain one has different words: some programs leave it
 * empty, or only write there that the message needs an HTML viewer. Most don't mark there what is crossed out, and leave
 * no gap where a merged cell continues, so that the next cells are in the wrong column.
 */
function bodyText({ body, html }: MailMessage): string {
  const plain = body.join('\n\n')
  const formatted = html ? sanitizeText(htmlToPlainText(html)) : ''
  if (formatted.includes(CROSSED_OUT) && !plain.includes(CROSSED_OUT)) return formatted
  const [plainWords, htmlWords] = [wordsOf(plain), wordsOf(formatted)]
  const commonWords = plainWords.intersection(htmlWords).size
  if (html && MERGED_CELL.test(html) && GAP.test(formatted) && commonWords > plainWords.size / 2) return formatted
  const differs = commonWords < htmlWords.size / 2
  // If the HTML part shows its text as an image, only the plain text has it.
  return differs && (htmlWords.size > plainWords.size || /\bHTML\b/i.test(plain)) ? formatted : plain
}

/**
 * The different words of a text, without URLs. Chinese and other scripts don't separate words with spaces, so each
 * character counts.
 */
function wordsOf(text: string): Set<string> {
  return new Set(text.replace(/https?:\S+/g, '').match(/\p{Lo}|[^\s\p{P}\p{S}\p{Lo}]+/gu))
}

/**
 * The files of the original. Conversations collect the logos of all signatures, so surplus pictures of the text are
 * left out, but never attached files.
 */
function forwardedFiles(
  { forwardAttachments, inlineImages }: MailMessage,
  { htmlSignature }: SenderIdentity,
): ForwardAttachment[] {
  const pictures = forwardAttachments.filter(({ partId }) => inlineImages.some((image) => image.partId === partId))
  const room = MAX_ATTACHMENTS - (hasSignatureImages(htmlSignature) ? SIGNATURE_IMAGE_COUNT : 0)
  const surplus = pictures.slice(Math.max(0, room - (forwardAttachments.length - pictures.length)))
  return forwardAttachments.filter((file) => !surplus.includes(file))
}

function isMissingFiles({ hasAttachment, files, forwardAttachments }: MailMessage): boolean {
  return (hasAttachment || files.length > 0) && forwardAttachments.length === 0
}

function forwardedBlock({ from, email, day, time, subject, addresses }: MailMessage): string {
  const lines = [
    '---------- Forwarded message ----------',
    `From: ${from} <${email}>`,
    `Date: ${day} ${time}`,
    `Subject: ${subject}`,
    `To: ${joined(addresses.to)}`,
  ]
  if (addresses.cc.length) lines.push(`Cc: ${joined(addresses.cc)}`)
  return lines.join('\n')
}

function quoted({ from, email, day, time }: MailMessage, text: string): string {
  return `On ${day} at ${time}, ${from} <${email}> wrote:\n> ${text.replaceAll('\n', '\n> ')}`
}

function threadHeaders({ messageIds, references, inReplyTo }: MailMessage) {
  const ownIds = messageIdsOf(messageIds)
  return { inReplyTo: ownIds, references: messageIdsOf([...(references.length ? references : inReplyTo), ...ownIds]) }
}

/**
 * Keeps valid message ids. Mail servers reject drafts with an id that contains anything but printable ASCII characters.
 */
function messageIdsOf(ids: string[]): string[] {
  const valid = ids.filter((id) => id.length <= MAX_MESSAGE_ID_LENGTH && /^[!-;=?-~]+@[!-;=?-~]+$/.test(id))
  return [...new Set(valid)].slice(-MAX_REFERENCES)
}

/** Truncates the text without leaving half a surrogate pair, which can't be sent. */
function truncate(text: string, length: number): string {
  return text.length > length ? text.slice(0, length).replace(/\p{Surrogate}$/u, '') : text
}

function normalized(address: string): string {
  return address.trim().toLowerCase()
}

function joined(addresses: string[]): string {
  return addresses.join(', ')
}
