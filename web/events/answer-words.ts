/** What a guest has answered, by the names of the mail server. */
export const ANSWER_WORDS: Record<string, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
  delegated: 'Delegated',
  'needs-action': 'Not answered',
}
