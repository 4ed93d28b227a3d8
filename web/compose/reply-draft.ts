import { MAX_ATTACHMENTS } from '../../shared/lib/attachment-limit.ts'
import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { SIGNATURE_IMAGE_COUNT } from '../../shared/mail/signature-images.ts'
import type { ForwardAttachment, MailMessage } from '../api/message.ts'
import { NO_SUBJECT } from '../api/normalize-message.ts'
import { isInSentFolder, isSentMessage } from '../workspace/is-sent-message.ts'
import type { ReplyRequest } from '../workspace/workspace-commands.ts'
import type { ComposerDraft } from './composer-draft.ts'
import { forwardedHeader, isMissingFiles, originalText, quotation, truncate } from './original-text.ts'
import { joined, possibleAlias, recipients, replyIdentity } from './reply-addresses.ts'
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
const MAX_MESSAGE_ID_LENGTH = 998
const MAX_REFERENCES = 100

const PICTURES_OMITTED = `Some pictures of the original text are left out, because a message can have ${MAX_ATTACHMENTS} files.`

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
  const { text, shortened } = originalText(message, forward)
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
      body: forward ? `\n\n${forwardedHeader(message)}\n${text}` : `\n\n${quotation(message, text)}`,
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
  const { text, shortened } = originalText(message, true)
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

function replySubject(originalSubject: string, forward: boolean): string {
  // Encoded subjects can contain line breaks, which the server rejects.
  const subject = originalSubject.replace(/[\r\n]+/g, ' ')
  // In French, there is a space before the colon.
  const prefix = forward ? /^\s*fwd?\s*:/i : /^\s*re\s*:/i
  return truncate(prefix.test(subject) ? subject : `${forward ? 'Fwd' : 'Re'}: ${subject}`, MAX_SUBJECT_LENGTH)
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
