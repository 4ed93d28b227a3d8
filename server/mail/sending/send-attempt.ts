import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { methodOutcome } from '../../jmap/method-call.ts'
import { outcomeOf } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'

/** The call id of all calls about submissions. */
export const SUBMISSION_CALL_ID = 'submission'
/** The creation id of the submission. */
export const CREATION_ID = 'send'
/** Errors that servers return before they process the message. */
const REJECTION_TYPES = [
  'unknownMethod',
  'invalidArguments',
  'forbidden',
  'accountNotFound',
  'accountNotSupportedByMethod',
  'accountReadOnly',
  'requestTooLarge',
]
/**
 * What Cyrus returns if it lost the connection to its outgoing server, which may have accepted the message. Except for
 * the first one, these are the responses with which such servers have asked for the text.
 */
const UNCONFIRMED = /^(System I\/O error$|End data with|Enter (message|mail),|Start mail input|Go ahead)/i

/** The result of the only attempt to submit a revision. */
export type Attempt =
  | { kind: 'submitted'; id: string; isFiled: boolean }
  /** The server rejected the message. */
  | { kind: 'rejected'; error: JsonObject }
  /** The request was not processed at all. */
  | { kind: 'unprocessed' }
  | { kind: 'unknown' }

/** Parses the response to the submission of a message. */
export function parseAttempt(responses: unknown[], accountId: string, emailId: string): Attempt {
  const outcome = methodOutcome(responses, 'EmailSubmission/set', accountId, SUBMISSION_CALL_ID)
  if (outcome.kind === 'error' && REJECTION_TYPES.includes(outcome.type))
    return { kind: 'rejected', error: { type: outcome.type } }
  if (outcome.kind !== 'response') return { kind: 'unknown' }
  const created = outcomeOf(outcome.args, 'created', CREATION_ID)?.value
  if (isObject(created) && isNonEmptyString(created.id))
    return { kind: 'submitted', id: created.id, isFiled: isFiledAsSent(responses, accountId, emailId) }
  const error = outcomeOf(outcome.args, 'notCreated', CREATION_ID)
  const details = objectOf(error?.value)
  if (!error || UNCONFIRMED.test(String(details.description))) return { kind: 'unknown' }
  return { kind: 'rejected', error: details }
}

/** The update of the message after its submission has the same call id, and comes later in the response. */
function isFiledAsSent(responses: unknown[], accountId: string, emailId: string): boolean {
  const updates = responses.filter((response) => Array.isArray(response) && response[0] === 'Email/set')
  const update = methodOutcome(updates, 'Email/set', accountId, SUBMISSION_CALL_ID)
  return update.kind === 'response' && outcomeOf(update.args, 'updated', emailId) !== undefined
}

/** Whether the mail server rejected the whole request or never received it, so that nothing was carried out. */
export function isUnprocessed(error: unknown): boolean {
  if (!(error instanceof Failure)) return false
  const { status, upstreamStatus = 0, isUnreachable = false } = error
  return isUnreachable || status === 401 || status === 429 || (upstreamStatus >= 400 && upstreamStatus < 500)
}
