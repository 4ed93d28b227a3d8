import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'

export const eventChanged = () =>
  new Failure(409, 'EVENT_CHANGED', 'This event changed elsewhere. Reload it before saving. Your edits are kept here.')

export const eventUncertain = () =>
  new Failure(
    409,
    'EVENT_UNCERTAIN',
    'The change could not be verified. Reload the event to check its status before changing it again.',
  )

/**
 * Whether a write was rejected because of its uid. Then the new event already exists: an earlier request has created
 * it, but its response got lost or the mail server doesn't find the event yet.
 */
export function isUidRejected({ properties }: JsonObject): boolean {
  return Array.isArray(properties) && properties.includes('uid')
}

/**
 * Whether a write was rejected because the mail server can't send the reply of a guest. That happens after another
 * guest has replied to a single occurrence on a phone and the organizer has changed the series on another. The
 * occurrence then lacks all other guests, and Stalwart rejects their replies to any occurrence.
 */
export function isReplyRejected({ properties }: JsonObject): boolean {
  return Array.isArray(properties) && properties.includes('participants')
}

/** Thrown if the mail server can't send the reply of a guest. Then Tavro sends it, so that users never see this error. */
export const replyRejected = () => new Failure(409, 'REPLY_REJECTED', 'The mail server cannot send this reply.')

/** The errors for failed writes of events. */
export const EVENT_WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: eventUncertain,
  rejected(error) {
    if (isUidRejected(error)) return eventUncertain()
    // Stalwart names the guest: "No supported scheduling method for calendar address mailto:ben@example."
    const [, guest] = /mailto:(.+)\.$/.exec(shortText(error.description)) ?? []
    return new Failure(
      error.type === 'forbidden' ? 403 : 400,
      'EVENT_REJECTED',
      error.type === 'noSupportedScheduleMethods' && guest
        ? `The server cannot send an invitation to ${guest}. Check this email address. Your edits are kept here.`
        : 'The server rejected this event change. Check its fields and calendar permissions. Your edits are kept here.',
    )
  },
}
