/*
 * Validates what can be checked about a message before its submission, and builds the JMAP objects
 * for it. The result of `holdUntil` goes into `sendPlan` as the time until which the server holds
 * the message; without it, the envelope has no such parameter. `sendPlan` combines the stored
 * draft with the writing options of the account, and throws a `Failure` rather than return an
 * incomplete plan. Nothing is sent or saved here.
 */
import { isNonEmptyString, type JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import type { DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import type { ServerEntry } from '../../config-types.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { delayedSendLimit } from '../../jmap/submission-limits.ts'
import { Failure } from '../../lib/failure.ts'
import { deliveryEnvelope } from '../drafts/delivery-options.ts'
import { isRecipient } from '../drafts/draft-input.ts'
import { draftIdentity, type StoredDraft } from '../drafts/stored-draft.ts'

const UTC_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{3})?Z$/
/** The length of "2030-01-31T09:00:00". */
const SECONDS_LENGTH = 19
/**
 * A time exactly this far ahead is still accepted.
 */
const MIN_DELAY_MS = 60_000

interface SendingAccount {
  server: ServerEntry
  session: JmapDiscovery
  accountId: string
}

/** Validates the time of a scheduled message and returns it in the format for mail servers (RFC 4865). */
export function holdUntil(sendAt: unknown, { session, accountId }: SendingAccount, now: number): string {
  const limit = delayedSendLimit(session, accountId)
  if (!limit) throw new Failure(403, 'SCHEDULING_UNAVAILABLE', 'This connection does not support scheduled sending.')
  // Only times in UTC with a final "Z" pass, because the result is cut from the text: an offset
  // such as "+02:00" would be lost.
  const time = isNonEmptyString(sendAt) && UTC_TIME.test(sendAt) ? Date.parse(sendAt) : Number.NaN
  // "2030-02-30T10:00:00Z" is parsed as March 2, whose ISO text doesn't start with these
  // characters, so it is rejected.
  const utcTime = String(sendAt).slice(0, SECONDS_LENGTH)
  // `Date.parse` converts invalid days to the following ones.
  const isValid = !Number.isNaN(time) && new Date(time).toISOString().startsWith(utcTime)
  // The limit is in seconds, the times are in milliseconds.
  if (!isValid || time < now + MIN_DELAY_MS || time > now + limit * 1000)
    throw new Failure(
      400,
      'INVALID_SEND_TIME',
      'Choose a time at least one minute ahead and within the server scheduling limit.',
    )
  return `${utcTime}Z`
}

/** Returns the submission of a draft, and the patch that moves the message to the Sent folder afterwards. */
export function sendPlan(
  draft: StoredDraft,
  options: WritingOptions,
  account: SendingAccount,
  holdUntilTime?: string,
): { submission: JsonObject; filing: JsonObject } {
  const { session, accountId } = account
  const parameters = deliveryEnvelope(session, accountId, draft.deliveryOptions)
  const mail = { ...parameters.mail, ...(holdUntilTime && { HOLDUNTIL: holdUntilTime }) }
  const identity = draftIdentity(options, draft)
  // The filing patch takes the message out of this folder and clears `$draft`, which needs these
  // rights.
  const folder = options.draftMailboxes.find(
    ({ id, rights }) =>
      draft.mailboxIds.includes(id) && rights?.mayReadItems && rights.mayRemoveItems && rights.maySetKeywords,
  )
  const [author] = draft.from
  // The patch removes a single folder, so a draft in two folders would stay in one of them after
  // sending.
  if (!identity || !author || !folder || !options.sentMailbox || draft.mailboxIds.length > 1)
    throw new Failure(
      403,
      'SEND_PERMISSION',
      'Sending needs an editable Drafts folder, an available sender and a writable Sent folder.',
    )
  const recipients = checkRecipients(draft, options, account)
  return {
    submission: {
      emailId: draft.id,
      identityId: identity.id,
      envelope: {
        mailFrom: withParameters(author.email, mail),
        rcptTo: recipients.map((email) => withParameters(email, parameters.recipient)),
      },
    },
    filing: {
      [`mailboxIds/${escapePointer(folder.id)}`]: null,
      [`mailboxIds/${escapePointer(options.sentMailbox.id)}`]: true,
      'keywords/$draft': null,
    },
  }
}

/** Whether the submission has to be read to see if the server supports the options. */
export function needsConfirmation({ notifications, requireTls }: DeliveryOptions): boolean {
  return requireTls || notifications !== 'default'
}

function checkRecipients(
  { to, cc, bcc }: StoredDraft,
  { maxRecipients }: WritingOptions,
  { server }: SendingAccount,
): string[] {
  // Addresses in several fields get one copy. The comparison is case-sensitive, and the limit
  // applies to what remains.
  const recipients = [...new Set([...to, ...cc, ...bcc].map(({ email }) => email))]
  if (recipients.length === 0 || recipients.length > maxRecipients || !recipients.every(isRecipient))
    throw new Failure(400, 'INVALID_RECIPIENTS', 'Add valid recipients within the server limit before sending.')
  // Without a list, there is no restriction; an empty list blocks every recipient. Entries must be
  // in lower case to match.
  const allowed = server.sendRecipientAllowlist
  if (allowed && !recipients.every((email) => allowed.includes(email.toLowerCase())))
    throw new Failure(
      403,
      'RECIPIENT_RESTRICTED',
      'This test connection can send only to its configured disposable recipients.',
    )
  return recipients
}

/**
 * Leaves out `parameters` if there are none, instead of adding an empty object.
 */
function withParameters(email: string, parameters: JsonObject): JsonObject {
  return { email, ...(Object.keys(parameters).length > 0 && { parameters }) }
}
