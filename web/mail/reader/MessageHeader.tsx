/*
 * Renders the top of an opened message: subject, sender, recipients, time, tags and a row of
 * status buttons, plus a list of all addresses when it is expanded. What is expanded is not stored
 * here: the parent passes it in as `expanded`, and each toggle hands a complete new HeaderState to
 * `onExpand`. The `live` flag of the mail state chooses between the real presentation and a
 * simpler one for sample messages. Both presentations take the folder and label from the same
 * hook.
 */
import { type Ref, useMemo } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { receivedText } from '../../api/received-time.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { useSource } from '../../workspace/use-workspace.ts'
import { otherLabels } from '../mailboxes.ts'
import { tagColorStyle } from '../tags/tag-colors.ts'
import { useTagsFor } from '../tags/use-tags.ts'
import { useMail } from '../use-mail.ts'
import { CopyCodeButton } from './CopyCodeButton.tsx'
import { findOneTimeCode, htmlToPlainForCode } from './one-time-code.ts'
import { SenderAvatar } from './SenderCard.tsx'
import { SenderAuthenticationBadge, SenderVerifiedBadge } from './SenderCheck.tsx'
import { UnsubscribeOffer } from './UnsubscribeOffer.tsx'
import { useSentTime } from './use-sent-time.ts'
import '../../ui/address-list.css'
import '../tags/tag-dot.css'
import './message-header.css'

/**
 * `addresses` opens the address list. `checks` is shared by the verified badge and the
 * authentication badge, so that a click on the first one also reaches the second one.
 */
export interface HeaderState {
  addresses: boolean
  checks: boolean
}

interface MessageHeaderProps {
  message: MailMessage
  expanded: HeaderState
  onExpand(expanded: HeaderState): void
  detailsToggle: Ref<HTMLButtonElement>
}

/**
 * Used for the names that are shown and for the number of the others. Both must use the same
 * limit, or recipients would be missing or counted twice.
 */
const MAX_NAMED_RECIPIENTS = 2

export function MessageHeader({ message, expanded, onExpand, detailsToggle }: MessageHeaderProps) {
  const live = useMail((mail) => mail.live)
  const accountId = useMail((mail) => mail.mailAccountId)
  // The search may have to convert a whole HTML body to text, so it is not repeated when the
  // header only expands or collapses.
  const code = useMemo(() => codeOf(message), [message])
  const toggleAddresses = () => onExpand({ ...expanded, addresses: !expanded.addresses })
  // Spread into the recipient summary and the chevron button, so that both switch and announce the
  // same state. The id has to match that of the list in AddressList.
  const toggle = { 'aria-expanded': expanded.addresses, 'aria-controls': 'message-addresses', onClick: toggleAddresses }

  return (
    <header className="reading-hero">
      {live ? <MessageTags message={message} /> : <SampleMeta message={message} />}
      <h2 dir="auto">{message.subject}</h2>
      <div className="sender-line">
        <SenderAvatar message={message} />
        <div className="sender-name">
          <strong>{message.from}</strong>
          {message.email !== message.from && <span>{message.email}</span>}
          <SenderVerifiedBadge
            message={message}
            open={expanded.checks}
            onToggle={() => onExpand({ ...expanded, checks: !expanded.checks })}
          />
        </div>
        <Recipients message={message} {...toggle} />
        <SentTime message={message} />
        <IconButton
          ref={detailsToggle}
          name="chevron-down"
          label="Sender details"
          className="sender-details"
          {...toggle}
        />
      </div>
      {expanded.addresses && <AddressList message={message} />}
      <div className="hero-status">
        {code && <CopyCodeButton code={code} />}
        <SenderAuthenticationBadge key={`check:${message.id}`} message={message} badgeOpen={expanded.checks} />
        <UnsubscribeOffer key={`${accountId}:${message.id}`} message={message} />
      </div>
    </header>
  )
}

/**
 * Takes the first source that is not empty: the plain paragraphs, the text of the HTML, then the
 * preview. For example, the paragraphs "Your code" and "123456" are searched as "Your code
 * 123456". An empty `body` joins to an empty string, which is why `||` moves on to the HTML.
 */
function codeOf({ subject, body, html, preview }: MailMessage) {
  return findOneTimeCode(subject, body.join(' ') || htmlToPlainForCode(html ?? '') || preview)
}

interface RecipientsProps {
  message: MailMessage
  'aria-expanded': boolean
  onClick(): void
}

/**
 * The rest object also carries the `aria-controls` of the header to the button, although
 * RecipientsProps does not list it.
 */
function Recipients({ message: { recipients }, ...toggle }: RecipientsProps) {
  const live = useMail((mail) => mail.live)
  const listedRecipients = recipients.slice(0, MAX_NAMED_RECIPIENTS).join(', ') || 'undisclosed recipients'
  // Live mail with the recipients a, b, c, d and e reads "to a, b +3". With two or fewer, the
  // count is 0 and the suffix is left out. Sample mail reads "to me" without a count.
  const remainingCount = live ? Math.max(0, recipients.length - MAX_NAMED_RECIPIENTS) : 0
  const summary = `to ${live ? listedRecipients : 'me'}${remainingCount ? ` +${remainingCount}` : ''}`
  return (
    <button
      type="button"
      className="recipients recipient-summary"
      aria-label={`${toggle['aria-expanded'] ? 'Hide' : 'Show'} message recipients: ${summary}`}
      {...toggle}
    >
      {summary}
    </button>
  )
}

function SentTime({ message }: { message: MailMessage }) {
  const live = useMail((mail) => mail.live)
  // Only live mail shows the location, but hooks have to run in the same order on each render, so
  // this stays above the early return.
  const location = useLocation(message)
  const { day, time } = useSentTime(message)
  if (!live) return <time className="sent-time">{day === 'Today' ? `Today, ${time}` : time}</time>
  return (
    <time className="sent-time" dateTime={message.receivedAt}>
      <bdi>
        {day}, {time}
      </bdi>
      <small>
        <bdi>{location.folder}</bdi> · {location.label}
      </small>
    </time>
  )
}

/** The folder of a message and its account, or the most relevant label. */
function useLocation(message: MailMessage) {
  const folderName = useMail((mail) => mail.messageFolderName)
  const labels = useMail((mail) => mail.messageLabels)
  const accountName = useSource().accountName
  const folder = folderName(message)
  // The account of origin comes first, then the first other label, then the name of the current
  // account. Without other labels, `[0]` is undefined and `??` moves on.
  return { folder, label: message.origin?.name ?? otherLabels(folder, labels(message))[0] ?? accountName }
}

function MessageTags({ message }: { message: MailMessage }) {
  const tags = useTagsFor()(message)
  const edit = useMail((mail) => mail.editTags)
  // Has to stay below the hooks. It avoids an empty group that a screen reader would announce.
  if (!tags.length) return null
  return (
    <div role="group" aria-label="Message tags" className="reading-meta">
      {tags.map(({ keyword, name, color }) => (
        <button
          key={keyword}
          type="button"
          className="mail-tag-chip"
          style={tagColorStyle(color) as object}
          onClick={() => edit(message.id)}
        >
          <i className="tag-dot" />
          {name}
        </button>
      ))}
    </div>
  )
}

function SampleMeta({ message }: { message: MailMessage }) {
  const { folder, label } = useLocation(message)
  return (
    <>
      <p className="reading-meta">
        {folder} · {label} · {message.thread ? '3 messages' : '1 message'}
      </p>
      <MessageTags message={message} />
    </>
  )
}

function AddressList({ message }: { message: MailMessage }) {
  const { from, email, addresses, recipients } = message
  const rows = [
    ['From', addresses.from.join(', ') || `${from} <${email}>`],
    ['To', addresses.to.join(', ') || recipients.join(', ') || 'Undisclosed recipients'],
    ['Cc', addresses.cc.join(', ')],
    ['Bcc', addresses.bcc.join(', ')],
    ['Reply to', addresses.replyTo.join(', ')],
    ['Date', receivedText(message)],
  ]
  return (
    <dl id="message-addresses" aria-label="Message addresses">
      {rows.map(
        ([name, value]) =>
          value && (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  )
}
