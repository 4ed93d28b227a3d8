import type { InvitationResult, InvitationStatus } from '../../shared/calendar/calendar-mail.ts'

/** The labels of participation statuses (RFC 8984, section 4.4.6). */
export const RESPONSE_LABELS: Record<string, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
  delegated: 'Delegated',
  'needs-action': 'Not answered',
}

/** Returns the confirmation after the user has responded. */
export function responseOutcome(status: InvitationStatus, result: InvitationResult): string {
  const label = RESPONSE_LABELS[status]!
  return 'unchanged' in result
    ? `Your response is already ${label.toLowerCase()}.`
    : `${label}. Your calendar server will notify the organizer.`
}
