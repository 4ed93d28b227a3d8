import type { ServerEntry } from '../config-types.ts'
import type { PendingRead } from './batched-reads.ts'
import type { JmapDiscovery } from './discovery.ts'
import type { Fetcher } from './protocol.ts'

/**
 * A signed-in user's access to a mail server while one request of the page is handled. Services get it when they are
 * created.
 */
export class JmapConnection {
  readonly server: ServerEntry
  readonly session: JmapDiscovery
  /**
   * Whether the server is Stalwart, for which Tavro is built first. Check this where Stalwart differs from the
   * standards. `keepsAlertsInEvents` in discovery recognizes it.
   */
  readonly isStalwart: boolean
  /** Returns the current Authorization value. Refreshes an expired token first. */
  readonly authorization: () => Promise<string>
  readonly fetcher: Fetcher
  /** Long work leaves a part of the server's rate limit to other requests of the user. */
  isLongWork = false
  /** Until this is aborted, requests that exceed the server's rate limit are sent again later. Otherwise they fail. */
  retryUntil?: AbortSignal
  /** Calls that will be sent with the next request. */
  readonly pendingReads: PendingRead[] = []

  constructor(server: ServerEntry, session: JmapDiscovery, authorization: () => Promise<string>, fetcher: Fetcher) {
    this.server = server
    this.session = session
    this.isStalwart = session.legacyCalendarAlerts
    this.authorization = authorization
    this.fetcher = fetcher
  }
}
