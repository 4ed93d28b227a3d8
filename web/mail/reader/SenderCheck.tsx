/*
 * Shows the result of the sender authentication that comes with a message, as a small badge or as
 * a line with a verdict, and lists the single checks on request. All parts read the summary
 * through authenticationOf, which gives null for missing or unusable data, and then nothing is
 * rendered. The badge and its details are separate components, joined by an open state that their
 * parent holds and by an element id derived from the message.
 */
import { useState } from 'react'
import type { AuthenticationSummary } from '../../../shared/mail/authentication.ts'
import type { MailMessage } from '../../api/message.ts'
import { Icon } from '../../ui/Icon.tsx'
import '../../ui/address-list.css'
import './sender-check.css'

/**
 * Becomes a CSS class of the result text. Results that are neither a clear pass nor a clear
 * failure use "other".
 */
type ResultClass = 'pass' | 'fail' | 'other'

/**
 * Both tables are typed with plain string keys because the values come from the message. A lookup
 * can therefore miss, and the details need a fallback.
 */
const AUTH_RESULT_LABELS: {
  methods: Record<string, string>
  results: Record<string, { label: string; className: ResultClass }>
} = {
  methods: { dmarc: 'DMARC', dkim: 'DKIM', spf: 'SPF' },
  results: {
    pass: { label: 'Passed', className: 'pass' },
    fail: { label: 'Failed', className: 'fail' },
    softfail: { label: 'Weak fail', className: 'other' },
    neutral: { label: 'No opinion', className: 'other' },
    none: { label: 'Not set up', className: 'other' },
    temperror: { label: 'Temporary error', className: 'other' },
    permerror: { label: 'Broken record', className: 'fail' },
    policy: { label: 'Policy result', className: 'other' },
  },
}

/**
 * The keys also define which verdicts are accepted. One that is missing here is treated as if the
 * message had no summary.
 */
const VERDICTS = {
  verified: 'Sender verified',
  failed: 'Sender not verified',
  unverified: 'Sender not confirmed',
}

/**
 * Checks the shape while the program runs, since the type alone does not guarantee it. Without the
 * array check, mapping over the checks could throw and break the whole message view.
 */
function authenticationOf({ authentication }: MailMessage): AuthenticationSummary | null {
  return authentication && authentication.verdict in VERDICTS && Array.isArray(authentication.checks)
    ? authentication
    : null
}

/** The id of the element with the details of the check. */
function senderCheckId({ id }: MailMessage): string {
  // Keeps ASCII letters, digits, underscores and hyphens, so an id like "m1/a b" becomes
  // "sender-check-m1ab". A space would split the value of aria-controls into two ids.
  return `sender-check-${id.replace(/[^\w-]/g, '')}`
}

interface SenderVerifiedBadgeProps {
  message: MailMessage
  open: boolean
  onToggle(): void
}

export function SenderVerifiedBadge({ message, open, onToggle }: SenderVerifiedBadgeProps) {
  // Other verdicts have no badge and are shown by SenderAuthenticationBadge alone.
  if (authenticationOf(message)?.verdict !== 'verified') return null
  return (
    <button
      type="button"
      className="sender-badge"
      title="Sender verified"
      aria-label={`Sender verified. ${open ? 'Hide' : 'Show'} checks`}
      aria-expanded={open}
      aria-controls={senderCheckId(message)}
      onClick={onToggle}
    >
      <Icon name="check" />
    </button>
  )
}

interface SenderAuthenticationBadgeProps {
  message: MailMessage
  /** Whether the `SenderVerifiedBadge` is open. Undefined if there is none. */
  badgeOpen?: boolean
}

/**
 * There are two modes. For a verified sender with a badge elsewhere, the parent decides through
 * badgeOpen whether the checks are visible. In all other cases this component shows the verdict
 * and uses its own toggle.
 */
export function SenderAuthenticationBadge({ message, badgeOpen }: SenderAuthenticationBadgeProps) {
  const [open, setOpen] = useState(false)
  const summary = authenticationOf(message)
  if (!summary) return null
  const { verdict } = summary
  // The badge computes the same id from the same message, so its aria-controls points to the
  // details rendered here.
  const id = senderCheckId(message)

  // False means a closed badge and undefined means no badge, so the two must not be treated alike.
  // A verified sender without a badge gets the full line below.
  if (verdict === 'verified' && badgeOpen !== undefined) {
    if (!badgeOpen) return null
    return (
      <div className="sender-check verified badge-checks">
        <Icon name="check" />
        <strong>{VERDICTS.verified}</strong>
        <SenderAuthenticationDetails summary={summary} id={id} />
      </div>
    )
  }
  return (
    <div className={`sender-check ${verdict}`}>
      <Icon name={verdict === 'verified' ? 'check' : 'shield'} />
      <strong>{VERDICTS[verdict]}</strong>
      <button type="button" className="link" aria-expanded={open} aria-controls={id} onClick={() => setOpen(!open)}>
        {open ? 'Hide checks' : 'Show checks'}
      </button>
      {verdict === 'failed' && <p role="note">{warning(message, summary)}</p>}
      {open && <SenderAuthenticationDetails summary={summary} id={id} />}
    </div>
  )
}

/**
 * Shown only for the failed verdict, and without opening the checks.
 */
function warning({ email }: MailMessage, { fromDomain }: AuthenticationSummary): string {
  // Prefers the domain from the summary and otherwise takes what follows the last @ of the
  // address. With the @ at index 4, the text from index 5 on is used. Without one, lastIndexOf
  // gives -1 and the whole address remains, and an empty address ends as "this sender".
  const domain = fromDomain || email.slice(email.lastIndexOf('@') + 1) || 'this sender'
  return `Your mail server could not confirm this came from ${domain}. Be careful with links, attachments and requests for money or passwords.`
}

function SenderAuthenticationDetails({ summary, id }: { summary: AuthenticationSummary; id: string }) {
  // Unknown values stay visible: a method such as "arc" is shown as "ARC", and an unknown result
  // appears as received, with the neutral class.
  const { methods, results } = AUTH_RESULT_LABELS
  return (
    <div id={id} className="sender-check-details">
      <dl>
        {summary.checks.map(({ method, result, domain }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the checks of a message never change
          <div key={index}>
            <dt>{methods[method] ?? String(method).toUpperCase()}</dt>
            <dd>
              <span className={`check-result ${results[result]?.className ?? 'other'}`}>
                {results[result]?.label ?? result}
              </span>
              {domain && <span className="check-domain"> {domain}</span>}
            </dd>
          </div>
        ))}
      </dl>
      <p>Checked by {summary.server} when the message arrived.</p>
    </div>
  )
}
