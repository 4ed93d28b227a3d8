import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import type { RefusedRecipient, SendStatus } from '../../../shared/mail/drafts.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { describeRefusedRecipients } from '../../../shared/mail/refused-recipients.ts'
import { NOT_REACHED } from '../../bridge/sending/submissions.ts'
import type { ServerEntry } from '../../config-types.ts'
import { Failure } from '../../lib/failure.ts'
import { storedDelivery, verifyDeliveryEnvelope } from '../drafts/delivery-options.ts'

const STATES = ['pending', 'final', 'canceled']
export const NOT_FILED = 'Submitted, but the server has not moved this copy out of Drafts. Do not send it again.'
/** The error of servers that hold messages for a shorter time than they report. */
const REJECTED_TIME_TYPE = 'forbiddenMailFrom'
export const SERVER_BUSY = 'The mail server is not accepting messages at the moment. Nothing was sent. Try again later.'
/** Errors whose description is meant for the user. Cyrus 3.6 returns the second one if Postfix rejects a message. */
const REASON_TYPES = ['forbiddenToSend', 'smtpProtocolError']
const CUSTOM_SERVER_ADVICE =
  'Try again later. If the problem persists, sign in to this mailbox again and check the name of its outgoing server.'
/** After this time, an attempt to send has certainly ended. */
const MAX_ATTEMPT_MS = 3 * 3_600_000
const ADDRESS = /[^\s<>"'`,;:()[\]]+@[^\s<>"'`,;:()[\]]+/g

/**
 * A submission that the mail server accepted but couldn't deliver to any recipient. It sends no other notification
 * about that.
 */
export interface Undeliverable {
  status: 'undeliverable'
  submissionId: string
  refused: RefusedRecipient[]
}

/** Returns the status of a revision without a submission. */
export function unsubmittedStatus(email: JsonObject, now: number): SendStatus {
  const keywords = trueKeys(email.keywords)
  if (keywords.includes(SEND_CANCELED)) return { status: 'canceled' }
  if (!keywords.includes(SEND_PENDING)) return { status: 'not-started' }
  return { status: 'unknown', ...(isAttemptOver(Date.parse(String(email.receivedAt)), now) && { isOver: true }) }
}

/**
 * Whether an attempt to send a revision has certainly ended. It started soon after the revision was saved, since older
 * revisions are saved again before they are sent.
 */
export function isAttemptOver(savedAt: number, now: number): boolean {
  return savedAt < now - MAX_ATTEMPT_MS
}

/** Returns the status of a revision with a submission. */
export function submittedStatus(email: JsonObject, submission: JsonObject, now: number): SendStatus | Undeliverable {
  const { id, undoStatus, sendAt, envelope } = submission
  if (!STATES.includes(String(undoStatus))) throw sendUncertain()
  const [submissionId, isCanceled] = [String(id), undoStatus === 'canceled']
  const refused = isCanceled ? [] : refusedRecipients(submission)
  if (undoStatus === 'final' && refused.length > 0 && refused.length === recipientCount(submission))
    return { status: 'undeliverable', submissionId, refused }
  if (!isCanceled && !verifyDeliveryEnvelope(storedDelivery(email), envelope))
    throw sendUncertain(
      'The server has not confirmed the requested delivery options. Do not send another copy. Check status again later.',
    )
  const isWaiting = undoStatus === 'pending' && Date.parse(String(sendAt)) > now
  const warning = isCanceled
    ? 'The server canceled this submission. It has not been sent again.'
    : trueKeys(email.keywords).includes('$draft')
      ? NOT_FILED
      : undefined
  return {
    status: isCanceled ? 'canceled' : isWaiting ? 'scheduled' : 'accepted',
    submissionId,
    sendAt: String(sendAt),
    ...(warning && { warning }),
    ...(refused.length > 0 && { refused }),
  }
}

/** Returns the rejected recipients. If the server doesn't support `deliveryStatus`, there are none. */
function refusedRecipients({ deliveryStatus }: JsonObject): RefusedRecipient[] {
  return Object.entries(objectOf(deliveryStatus)).flatMap(([email, status]) => {
    if (!isObject(status) || status.delivered !== 'no') return []
    return { email, reason: typeof status.smtpReply === 'string' ? status.smtpReply : '' }
  })
}

function recipientCount({ deliveryStatus, envelope }: JsonObject): number {
  const envelopeCount = isObject(envelope) && Array.isArray(envelope.rcptTo) ? envelope.rcptTo.length : 0
  return Math.max(envelopeCount, isObject(deliveryStatus) ? Object.keys(deliveryStatus).length : 0)
}

/** Explains why the mail server rejected a message (RFC 8621, section 7.5). */
export function submissionRejected(
  error: JsonObject,
  recipients: string[],
  { isScheduled, server }: { isScheduled: boolean; server: Pick<ServerEntry, 'id' | 'custom'> },
): Failure {
  if (error.description === NOT_REACHED)
    return sendRejected(`${NOT_REACHED} Nothing was sent. ${server.custom ? CUSTOM_SERVER_ADVICE : 'Try again later.'}`)
  // At Cyrus, for example, Postfix doesn't respond.
  if (error.type === 'serverFail') {
    const failure = sendRejected(SERVER_BUSY)
    failure.logMessage = `Server "${server.id}" cannot send messages at the moment. Its own log has the reason.`
    return failure
  }
  if (isScheduled && error.type === REJECTED_TIME_TYPE)
    return new Failure(
      400,
      'INVALID_SEND_TIME',
      'The mail server rejected this delivery time. Choose an earlier one. Many servers only hold mail for seven days.',
    )
  if (error.type === 'tooLarge') return sendRejected(tooLargeMessage(error))
  // Only the bridge adds `smtpReply`, which is the response of the provider.
  const reason = error.smtpReply || (REASON_TYPES.includes(String(error.type)) && error.description)
  if (typeof reason === 'string' && reason)
    return sendRejected(`The server rejected this message before sending: ${reason.replace(/\.$/, '')}.`)
  const statusRecipients = refusedRecipients(error)
  const refused = statusRecipients.length
    ? statusRecipients
    : invalidRecipients(error, recipients).map((email) => ({ email, reason: '' }))
  const cause = refused.length > 0 ? ` because of ${describeRefusedRecipients(refused)}` : ''
  return sendRejected(
    `The server rejected this message before sending${cause}. Check the sender, recipients and account permissions, then retry.`,
  )
}

/** Files take up a third more space in a message. */
function tooLargeMessage({ maxSize }: JsonObject): string {
  const megabytes = Math.floor((Number(maxSize) * 0.73) / 1_048_576)
  const limit = megabytes > 0 ? `, which only sends files of up to ${megabytes} MB in total` : ''
  return `This message is too large for the mail server${limit}. Remove some files, or send them in several messages.`
}

/** Some servers only mention the invalid addresses in the description of the error. */
function invalidRecipients({ invalidRecipients, description }: JsonObject, recipients: string[]): string[] {
  if (Array.isArray(invalidRecipients)) return invalidRecipients.filter((email) => typeof email === 'string')
  const mentioned = String(description ?? '').match(ADDRESS) ?? []
  const invalidAddresses = new Set(mentioned.map((address) => address.replace(/\.$/, '').toLowerCase()))
  return recipients.filter((email) => invalidAddresses.has(email.toLowerCase()))
}

export function notDelivered(refused: RefusedRecipient[]): Failure {
  const details = refused.length > 0 ? `: ${describeRefusedRecipients(refused)}` : ''
  return sendRejected(`The server rejected this message for all recipients${details}. It is a draft again.`)
}

/** Shown if the mail server doesn't save a keyword that Tavro needs. It returns no error then. */
export const TAG_LIMIT =
  'the mail server did not save a tag that is needed for this. The account has probably reached its limit of tags. Remove tags that you no longer need, or ask the administrator of the server.'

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
