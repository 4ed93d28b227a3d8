/*
 * Tests a message against search criteria in memory: every criterion that is set must hold, and
 * text is compared by `contains`.
 */
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'

/** Whether a message meets every criterion that is set. */
export function matchesSearchCriteria(message: MailMessage, criteria: SearchCriteria): boolean {
  const { from, to, subject, mailboxId, keyword, after, before, unread, starred, attachments } = criteria
  // `after` is inclusive and `before` exclusive. A date that can't be parsed becomes NaN, which
  // fails either comparison.
  const received = Date.parse(message.receivedAt)
  return (
    contains(`${message.from} ${message.email}`, from) &&
    contains([...message.addresses.to, ...message.recipients].join(' '), to) &&
    contains(message.subject, subject) &&
    (!mailboxId || message.mailboxIds[mailboxId] === true) &&
    (!keyword || message.keywords[keyword] === true) &&
    (!after || received >= Date.parse(after)) &&
    (!before || received < Date.parse(before)) &&
    (!unread || message.unread) &&
    (!starred || message.star) &&
    (!attachments || message.hasAttachment || message.files.length > 0)
  )
}

/**
 * Ignores case and outer spaces of the search. A missing or blank search becomes '', which every
 * text includes.
 */
function contains(text: string, search = ''): boolean {
  return text.toLowerCase().includes(search.trim().toLowerCase())
}
