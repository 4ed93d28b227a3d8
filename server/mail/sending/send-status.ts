import { asObject, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import type { RefusedRecipient, SendStatus } from '../../../shared/mail/drafts.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { describeRefusedRecipients } from '../../../shared/mail/refused-recipients.ts'
import { NOT_REACHED } from '../../bridge/sending/submissions.ts'
import type { ServerEntry } from '../../config-types.ts'
import { Failure } from '../../lib/failure.ts'
import { storedDelivery, verifyDeliveryEnvelope } from '../drafts/delivery-options.ts'

const STATES = ['pending', 'final', 'canceled']
export const NOT_FILED = 'Submitted, but the server has not moved this copy out of Drafts. Do not send it again.'
/** What servers say that hold mail for a shorter time than they promise. */
const REFUSED_TIME = 'forbiddenMailFrom'
const MENDING_SERVERS =
  'Try again later. If it stays so, sign in to this mailbox again and check the name of its outgoing server.'
/** After so long nothing of an attempt to send can still be on its way. */
const ATTEMPT_TIME = 3 * 3_600_000
const ADDRESS = /[^\s<>"'`,;:()[\]]+@[^\s<>"'`,;:()[\]]+/g

/** A submission that the mail server took and could give to nobody. It sends no notice of that. */
export interface Undeliverable {
  status: 'undeliverable'
  submissionId: string
  refused: RefusedRecipient[]
}

/** How a revision without a submission stands. */
export function unsubmittedStatus(email: JsonObject, now: number): SendStatus {
  const keywords = trueKeys(email.keywords)
  if (keywords.includes(SEND_CANCELED)) return { status: 'canceled' }
  if (!keywords.includes(SEND_PENDING)) return { status: 'not-started' }
  return { status: 'unknown', ...(isAttemptOver(Date.parse(String(email.receivedAt)), now) && { isOver: true }) }
}

/**
 * Whether an attempt to send a revision must have ended. Whoever sends an older one saves it anew before: the attempt is
 * never younger than the revision by much.
 */
export function isAttemptOver(savedAt: number, now: number): boolean {
  return savedAt < now - ATTEMPT_TIME
}

/** How a submission stands that the mail server reports for a revision. */
export function submittedStatus(email: JsonObject, submission: JsonObject, now: number): SendStatus | Undeliverable {
  const { id, undoStatus, sendAt, envelope } = submission
  if (!STATES.includes(String(undoStatus))) throw sendUncertain()
  const [submissionId, canceled] = [String(id), undoStatus === 'canceled']
  const refused = canceled ? [] : refusedRecipients(submission)
  if (undoStatus === 'final' && refused.length > 0 && refused.length === recipientCount(submission))
    return { status: 'undeliverable', submissionId, refused }
  if (!canceled && !verifyDeliveryEnvelope(storedDelivery(email), envelope))
    throw sendUncertain(
      'The server has not confirmed the requested delivery options. Do not send another copy. Check status again later.',
    )
  const waits = undoStatus === 'pending' && Date.parse(String(sendAt)) > now
  const warning = canceled
    ? 'The server canceled this submission. It has not been sent again.'
    : trueKeys(email.keywords).includes('$draft')
      ? NOT_FILED
      : undefined
  return {
    status: canceled ? 'canceled' : waits ? 'scheduled' : 'accepted',
    submissionId,
    sendAt: String(sendAt),
    ...(warning && { warning }),
    ...(refused.length > 0 && { refused }),
  }
}

/** Whom the mail server did not take the message for. One that keeps no `deliveryStatus` has refused nobody. */
function refusedRecipients({ deliveryStatus }: JsonObject): RefusedRecipient[] {
  return Object.entries(asObject(deliveryStatus)).flatMap(([email, status]) => {
    if (!isObject(status) || status.delivered !== 'no') return []
    return { email, reason: typeof status.smtpReply === 'string' ? status.smtpReply : '' }
  })
}

function recipientCount({ deliveryStatus, envelope }: JsonObject): number {
  const named = isObject(envelope) && Array.isArray(envelope.rcptTo) ? envelope.rcptTo.length : 0
  return Math.max(named, isObject(deliveryStatus) ? Object.keys(deliveryStatus).length : 0)
}

/** Why the mail server refused to take a message (RFC 8621, section 7.5). */
export function refusedSubmission(
  error: JsonObject,
  recipients: string[],
  { isScheduled, server }: { isScheduled: boolean; server: Pick<ServerEntry, 'custom'> },
): Failure {
  if (error.description === NOT_REACHED)
    return sendRejected(`${NOT_REACHED} Nothing was sent. ${server.custom ? MENDING_SERVERS : 'Try again later.'}`)
  if (isScheduled && error.type === REFUSED_TIME)
    return new Failure(
      400,
      'INVALID_SEND_TIME',
      'The mail server refused this delivery time. Choose an earlier one: many keep mail for seven days only.',
    )
  // Only the bridge adds what a provider has said.
  if (typeof error.smtpReply === 'string' && error.smtpReply)
    return sendRejected(`The server rejected this message before sending: ${error.smtpReply.replace(/\.$/, '')}.`)
  const explained = refusedRecipients(error)
  const refused = explained.length
    ? explained
    : invalidRecipients(error, recipients).map((email) => ({ email, reason: '' }))
  const whom = refused.length > 0 ? ` because of ${describeRefusedRecipients(refused)}` : ''
  return sendRejected(
    `The server rejected this message before sending${whom}. Check the sender, recipients and account permissions, then retry.`,
  )
}

/** Some servers name those that cannot exist only in what they say about the error. */
function invalidRecipients({ invalidRecipients, description }: JsonObject, recipients: string[]): string[] {
  if (Array.isArray(invalidRecipients)) return invalidRecipients.filter((email) => typeof email === 'string')
  const named = String(description ?? '').match(ADDRESS) ?? []
  const meant = new Set(named.map((address) => address.replace(/\.$/, '').toLowerCase()))
  return recipients.filter((email) => meant.has(email.toLowerCase()))
}

export function notDelivered(refused: RefusedRecipient[]): Failure {
  const whom = refused.length > 0 ? `: ${describeRefusedRecipients(refused)}` : ''
  return sendRejected(`The server did not take this message for anybody${whom}. It is a draft again.`)
}

/** Why a mark that a message needs does not stay on it; the mail server drops it without an error. */
export const TAG_LIMIT =
  'the mail server does not keep the mark that this needs. The account has probably reached its limit of tags: remove tags that no message needs, or ask the operator of the server.'

export function sendRejected(message: string): Failure {
  return new Failure(400, 'SEND_REJECTED', message)
}

export const SEND_UNCERTAIN = [
  409,
  'SEND_UNCERTAIN',
  'Sending could not be confirmed. Check status before doing anything else. This client will not send another copy.',
] as const

export function sendUncertain(message: string = SEND_UNCERTAIN[2]): Failure {
  return new Failure(409, 'SEND_UNCERTAIN', message)
}
