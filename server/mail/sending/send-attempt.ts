import { asObject, isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { methodOutcome } from '../../jmap/method-call.ts'
import { outcomeOf } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'

/** The call id of everything that is asked about submissions. */
export const SUBMISSION_CALL = 'submission'
/** Names the submission in the request that creates it. */
export const SEND = 'send'
/** Errors that a server gives before it looks at what is to be sent. */
const REFUSALS = [
  'unknownMethod',
  'invalidArguments',
  'forbidden',
  'accountNotFound',
  'accountNotSupportedByMethod',
  'accountReadOnly',
  'requestTooLarge',
]

/** What became of the one attempt to submit a reserved revision. */
export type Attempt =
  | { kind: 'submitted'; id: string; filed: boolean }
  /** The server will not send the message. */
  | { kind: 'rejected'; error: JsonObject }
  /** The request was turned away before anything happened. */
  | { kind: 'turned away' }
  | { kind: 'unknown' }

/** Reads the answer to the submission of a message. */
export function attempted(responses: unknown[], accountId: string, emailId: string): Attempt {
  const outcome = methodOutcome(responses, 'EmailSubmission/set', accountId, SUBMISSION_CALL)
  if (outcome.kind === 'error' && REFUSALS.includes(outcome.type))
    return { kind: 'rejected', error: { type: outcome.type } }
  if (outcome.kind !== 'response') return { kind: 'unknown' }
  const created = outcomeOf(outcome.args, 'created', SEND)?.value
  if (isObject(created) && isNonEmptyString(created.id))
    return { kind: 'submitted', id: created.id, filed: filedAsSent(responses, accountId, emailId) }
  const refusal = outcomeOf(outcome.args, 'notCreated', SEND)
  if (!refusal) return { kind: 'unknown' }
  return { kind: 'rejected', error: asObject(refusal.value) }
}

/** The update that follows a submission is answered under the same call id, after it. */
function filedAsSent(responses: unknown[], accountId: string, emailId: string): boolean {
  const updates = responses.filter((response) => Array.isArray(response) && response[0] === 'Email/set')
  const update = methodOutcome(updates, 'Email/set', accountId, SUBMISSION_CALL)
  return update.kind === 'response' && outcomeOf(update.args, 'updated', emailId) !== undefined
}

/** Whether the mail server refused the whole request or never got it, so that nothing in it was done. */
export function turnedAway(error: unknown): boolean {
  if (!(error instanceof Failure)) return false
  const { status, upstreamStatus = 0, isUnreachable: unreached = false } = error
  return unreached || status === 401 || status === 429 || (upstreamStatus >= 400 && upstreamStatus < 500)
}
