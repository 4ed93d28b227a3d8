import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { domainOf, validAddress, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import type { MailMessage } from '../api/message.ts'
import { NO_SUBJECT } from '../api/normalize-message.ts'
import { bearableText } from '../safe-html/bearable-text.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import type { Answer } from '../workspace/hand-overs.ts'
import type { ComposerDraft } from './composer-draft.ts'
import { matchesIdentityAddress } from './sender.ts'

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
  /** The message came to this address of the user's domain, which is no sender yet. */
  suggestedSender?: string
  /** Empty when there is nothing to say. */
  warning: string
}

const LONGEST_SUBJECT = 998
const LONGEST_QUOTE = 40_000
const LONGEST_MESSAGE_ID = 998
const MOST_REFERENCES = 100

const SHORTENED = '[Original message shortened. Open the original for the full text.]'
const FILES_MISSING = '[Original attachments could not be loaded.]'

/** What a reply or a forwarded message starts from. */
export function buildReplyDraft({ mode, message }: Answer, { identities }: WritingOptions): ReplyDraft {
  if (mode === 'copy') return copiedDraft(message, identities)
  const forward = mode === 'forward'
  const { addresses } = message
  const identity = answeringIdentity(identities, message)
  const fromEmail = wildcardIdentity(identity)
    ? [addresses.to, addresses.cc, addresses.from].flat().find((address) => matchesIdentityAddress(identity, address))
    : undefined
  const own = [...identities.map(({ email }) => email), fromEmail ?? '']
  const { text, shortened } = quotedText(message, forward)
  const filesMissing = forward && lacksFiles(message)
  const suggestedSender = forward ? undefined : unknownAlias(identities, addresses)

  return {
    draft: {
      attachments: forward ? message.forwardAttachments : [],
      identityId: identity.id,
      ...(fromEmail && { fromEmail }),
      replyTo: joined(identity.replyTo.map(({ email }) => email)),
      bcc: joined(identity.bcc.map(({ email }) => email)),
      ...recipients(mode, addresses, own),
      subject: answeredSubject(message.subject, forward),
      body: forward ? `\n\n${forwardedBlock(message)}\n${text}` : `\n\n${quoted(message, text)}`,
      ...(forward ? { inReplyTo: [], references: [] } : thread(message)),
    },
    ...(suggestedSender && { suggestedSender }),
    warning: [
      filesMissing &&
        'Attachments could not be loaded for this forward. Reopen the original message before forwarding.',
      shortened && 'The quoted original is shortened.',
    ]
      .filter(Boolean)
      .join(' '),
  }
}

/** Some text and its files are all that drafts of other programs have in common with ours, so theirs is left as it is. */
function copiedDraft(message: MailMessage, identities: SenderIdentity[]): ReplyDraft {
  const { addresses, subject, inReplyTo, references } = message
  const { from, to, cc, bcc, replyTo } = addresses
  const identity = answeringIdentity(identities, { ...message, addresses: { ...addresses, to: [], cc: [] } })
  const { text, shortened } = quotedText(message, true)
  return {
    draft: {
      attachments: message.forwardAttachments,
      identityId: identity.id,
      ...(wildcardIdentity(identity) && { fromEmail: from[0] }),
      ...{
        to: joined(to),
        cc: joined(cc),
        bcc: joined([...new Set([...bcc, ...identity.bcc.map(({ email }) => email)])]),
        replyTo: joined(replyTo),
      },
      subject: subject === NO_SUBJECT ? '' : cut(subject.replace(/[\r\n]+/g, ' '), LONGEST_SUBJECT),
      body: text,
      ...{ inReplyTo: messageIdsOf(inReplyTo), references: messageIdsOf(references) },
    },
    warning: [
      'This is a copy of a draft that another program has made. That one stays until you delete it.',
      lacksFiles(message) && 'Its attachments could not be loaded.',
      shortened && 'Its text is shortened.',
    ]
      .filter(Boolean)
      .join(' '),
  }
}

/** The sender that the message was sent to, else the one that wrote it. */
function answeringIdentity(identities: SenderIdentity[], { addresses }: MailMessage): SenderIdentity {
  const plain = identities.filter((identity) => !wildcardIdentity(identity))
  const matching = (candidates: SenderIdentity[], list: string[]) =>
    candidates.find((identity) => list.some((address) => matchesIdentityAddress(identity, address)))
  for (const list of [addresses.to, addresses.cc, addresses.from]) {
    const identity = matching(plain, list) ?? matching(identities, list)
    if (identity) return identity
  }
  // Drafts need a sender: without any, the composer does not open.
  return plain[0] ?? identities[0]!
}

function unknownAlias(identities: SenderIdentity[], { from, to, cc }: MailMessage['addresses']): string | undefined {
  const received = [...to, ...cc]
  const isKnown = (address: string) => identities.some((identity) => matchesIdentityAddress(identity, address))
  // What the user wrote went to others.
  if ([...from, ...received].some(isKnown)) return undefined
  const domains = new Set(
    identities.filter((identity) => !wildcardIdentity(identity)).map(({ email }) => domainOf(email)),
  )
  return received.find(
    (address) => validAddress(address) && !wildcardIdentity({ email: address }) && domains.has(domainOf(address)),
  )
}

function recipients(mode: Answer['mode'], addresses: MailMessage['addresses'], own: string[]) {
  if (mode === 'forward') return { to: '', cc: '' }
  const placed = new Set(['', ...own.map(comparable)])
  const place = (list: string[]) =>
    list.filter((address) => !placed.has(comparable(address)) && placed.add(comparable(address)))

  const writers = addresses.replyTo.length ? addresses.replyTo : addresses.from
  if (mode === 'reply-all') return { to: joined(place([...writers, ...addresses.to])), cc: joined(place(addresses.cc)) }
  const to = place(writers)
  // An answer to one's own message goes on to those whom it was for.
  return { to: joined(to.length ? to : place(addresses.to)), cc: '' }
}

function answeredSubject(given: string, forward: boolean): string {
  // Encoded subjects can hold line breaks; no draft could be saved with them.
  const subject = given.replace(/[\r\n]+/g, ' ')
  const answered = forward ? /^\s*fwd?:/i : /^\s*re:/i
  return cut(answered.test(subject) ? subject : `${forward ? 'Fwd' : 'Re'}: ${subject}`, LONGEST_SUBJECT)
}

function quotedText(message: MailMessage, forward: boolean): { text: string; shortened: boolean } {
  const written = writtenText(message)
  const whole = forward && lacksFiles(message) ? `${written}\n${FILES_MISSING}` : written
  const shortened = message.truncated || whole.length > LONGEST_QUOTE
  const text = cut(whole, LONGEST_QUOTE).trim()
  return { text: shortened ? `${text}\n${SHORTENED}` : text, shortened }
}

/** Some programs leave the plain text empty, or say there only that the message is a formatted one. */
function writtenText({ body, html }: MailMessage): string {
  const plain = body.join('\n\n')
  const formatted = html ? bearableText(htmlToPlainText(html)) : ''
  const [there, wanted] = [wordsOf(plain), wordsOf(formatted)]
  const isOther = there.intersection(wanted).size < wanted.size / 2
  // What is shown as a picture can stand in the plain text alone.
  return isOther && (wanted.size > there.size || /\bHTML\b/i.test(plain)) ? formatted : plain
}

/** Not those of addresses. Chinese and other scripts write words without spaces: there each letter counts. */
function wordsOf(text: string): Set<string> {
  return new Set(text.replace(/https?:\S+/g, '').match(/\p{Lo}|[^\s\p{P}\p{S}\p{Lo}]+/gu))
}

function lacksFiles({ hasAttachment, files, forwardAttachments }: MailMessage): boolean {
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

function thread({ messageIds, references, inReplyTo }: MailMessage) {
  const own = messageIdsOf(messageIds)
  return { inReplyTo: own, references: messageIdsOf([...(references.length ? references : inReplyTo), ...own]) }
}

/** Mail servers refuse a draft with an id that is not of the letters and signs of ASCII. */
function messageIdsOf(ids: string[]): string[] {
  const sound = ids.filter((id) => id.length <= LONGEST_MESSAGE_ID && /^[!-;=?-~]+@[!-;=?-~]+$/.test(id))
  return [...new Set(sound)].slice(-MOST_REFERENCES)
}

/** A cut inside a character would leave half of it, which cannot be sent. */
function cut(text: string, length: number): string {
  return text.length > length ? text.slice(0, length).replace(/\p{Surrogate}$/u, '') : text
}

function comparable(address: string): string {
  return address.trim().toLowerCase()
}

function joined(addresses: string[]): string {
  return addresses.join(', ')
}
