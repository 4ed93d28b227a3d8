/*
 * Reads from the session what an account can ask for when it submits mail. Both exported functions
 * go through submissionOf, so a missing account or capability ends in "not supported" and not in
 * an error.
 */
import { isWholeNumber, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { SUBMISSION } from './capabilities.ts'
import type { JmapDiscovery } from './discovery.ts'

interface DeliveryCapabilities {
  /** Whether delivery status notifications (RFC 3461) can be requested. */
  dsn: boolean
  requireTls: boolean
}

export function deliveryCapabilities(session: JmapDiscovery, accountId: string): DeliveryCapabilities {
  const { extensions } = submissionOf(session, accountId)
  // The presence of the key decides. Its value, often an empty list, is ignored.
  return { dsn: Object.hasOwn(extensions, 'DSN'), requireTls: Object.hasOwn(extensions, 'REQUIRETLS') }
}

/** How many seconds in advance messages can be scheduled. 0 if the account doesn't support that. */
export function delayedSendLimit(session: JmapDiscovery, accountId: string): number {
  const { extensions, maxDelayedSend } = submissionOf(session, accountId)
  // Both are needed: 3600 without FUTURERELEASE gives 0, and so does the extension without a whole
  // number of at least 1.
  return Object.hasOwn(extensions, 'FUTURERELEASE') && isWholeNumber(maxDelayedSend, 1) ? maxDelayedSend : 0
}

function submissionOf(session: JmapDiscovery, accountId: string): { extensions: JsonObject; maxDelayedSend: unknown } {
  const capability = session.accountCapabilities[accountId]?.[SUBMISSION]
  const { submissionExtensions, maxDelayedSend } = objectOf(capability)
  return { extensions: objectOf(submissionExtensions), maxDelayedSend }
}
