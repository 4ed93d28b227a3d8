import { type JsonObject, object, whole } from '../../shared/lib/json.ts'
import { SUBMISSION } from './capabilities.ts'
import type { JmapDiscovery } from './discovery.ts'

interface DeliveryCapabilities {
  /** Delivery status notifications can be asked for. */
  dsn: boolean
  requireTls: boolean
}

export function deliveryCapabilities(session: JmapDiscovery, accountId: string): DeliveryCapabilities {
  const { extensions } = submission(session, accountId)
  return { dsn: Object.hasOwn(extensions, 'DSN'), requireTls: Object.hasOwn(extensions, 'REQUIRETLS') }
}

/** How many seconds ahead this account can schedule a send; 0 when it cannot. */
export function delayedSendLimit(session: JmapDiscovery, accountId: string): number {
  const { extensions, maxDelayedSend } = submission(session, accountId)
  return Object.hasOwn(extensions, 'FUTURERELEASE') && whole(maxDelayedSend, 1) ? maxDelayedSend : 0
}

function submission(session: JmapDiscovery, accountId: string): { extensions: JsonObject; maxDelayedSend: unknown } {
  const capability = session.accountCapabilities[accountId]?.[SUBMISSION]
  const { submissionExtensions, maxDelayedSend } = object(capability) ? capability : {}
  return { extensions: object(submissionExtensions) ? submissionExtensions : {}, maxDelayedSend }
}
