import type { InvitationResult, InvitationStatus } from '../../shared/calendar/calendar-mail.ts'

/** What a guest has answered, by the names of the mail server. */
export const ANSWER_WORDS: Record<string, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
  delegated: 'Delegated',
  'needs-action': 'Not answered',
}

/** What became of an answer that the user gave. */
export function answerOutcome(status: InvitationStatus, result: InvitationResult): string {
  const answer = ANSWER_WORDS[status]!
  return 'unchanged' in result
    ? `Your response is already ${answer.toLowerCase()}.`
    : `${answer}. Your calendar server will notify the organizer.`
}
