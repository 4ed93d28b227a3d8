import type { ReadRules } from '../../jmap/read-call.ts'

const PERMISSION = [403, 'PERMISSION_DENIED', 'This account does not permit that read operation.'] as const

/** The errors that users see if mail can't be read. */
export const readFailures: Omit<ReadRules, 'methods'> = {
  readOnly: [405, 'READ_ONLY', 'This build only reads mail.'],
  errors: {
    cannotCalculateChanges: [409, 'CHANGES_EXPIRED', 'Mail update history expired.'],
    forbidden: PERMISSION,
    accountReadOnly: PERMISSION,
    // The response of Cyrus once an account is no longer shared with the user.
    accountNotFound: PERMISSION,
  },
  failed: [502, 'METHOD_FAILED', 'The mail server could not complete this read operation.'],
}
