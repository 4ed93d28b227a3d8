import type { SendStatus } from '../../../shared/drafts.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/json.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail-tags.ts'
import { Failure } from '../../jmap/failure.ts'
import { storedDelivery, verifyDeliveryEnvelope } from '../drafts/delivery-options.ts'

const STATES = ['pending', 'final', 'canceled']

/** How a revision without a submission stands. */
export function unsubmittedStatus(email: JsonObject): SendStatus {
  const keywords = trueKeys(email.keywords)
  if (keywords.includes(SEND_CANCELED)) return { status: 'canceled' }
  return { status: keywords.includes(SEND_PENDING) ? 'unknown' : 'not-started' }
}

/** How a submission stands that the mail server reports for a revision. */
export function submittedStatus(email: JsonObject, submission: JsonObject, now: number): SendStatus {
  const { id, undoStatus, sendAt, envelope } = submission
  if (!STATES.includes(String(undoStatus))) throw sendUncertain()
  const canceled = undoStatus === 'canceled'
  if (!canceled && !verifyDeliveryEnvelope(storedDelivery(email), envelope))
    throw sendUncertain(
      'The server has not confirmed the requested delivery options. Do not send another copy. Check status again later.',
    )
  const waits = undoStatus === 'pending' && Date.parse(String(sendAt)) > now
  const warning = canceled
    ? 'The server canceled this submission. It has not been sent again.'
    : deliveryWarning(email, submission)
  return {
    status: canceled ? 'canceled' : waits ? 'scheduled' : 'accepted',
    submissionId: String(id),
    sendAt: String(sendAt),
    ...(warning && { warning }),
  }
}

function deliveryWarning(email: JsonObject, { deliveryStatus }: JsonObject): string | undefined {
  const recipients = object(deliveryStatus) ? Object.values(deliveryStatus) : []
  if (recipients.some((recipient) => object(recipient) && recipient.delivered === 'no'))
    return 'The server reports delivery failures. Check the returned delivery notice.'
  if (trueKeys(email.keywords).includes('$draft'))
    return 'Submitted, but the server has not moved this copy out of Drafts. Do not send it again.'
  return undefined
}

export const SEND_UNCERTAIN = [
  409,
  'SEND_UNCERTAIN',
  'Sending could not be confirmed. Check status before doing anything else. This client will not send another copy.',
] as const

export function sendUncertain(message: string = SEND_UNCERTAIN[2]): Failure {
  return new Failure(409, 'SEND_UNCERTAIN', message)
}
