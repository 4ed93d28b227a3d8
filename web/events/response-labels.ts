import type { InvitationResult, InvitationStatus } from '../../shared/calendar/calendar-mail.ts'

/** What a guest has answered, by the names of the mail server. */
export const RESPONSE_LABELS: Record<string, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
  delegated: 'Delegated',
  'needs-action': 'Not answered',
}

/** What became of an answer that the user gave. */
export function responseOutcome(status: InvitationStatus, result: InvitationResult): string {
  const answer = RESPONSE_LABELS[status]!
  return 'unchanged' in result
    ? `Your response is already ${answer.toLowerCase()}.`
    : `${answer}. Your calendar server will notify the organizer.`
}
