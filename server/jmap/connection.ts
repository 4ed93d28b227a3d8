import type { ServerEntry } from '../config-types.ts'
import type { JmapDiscovery } from './discovery.ts'
import type { Reading } from './joint-reads.ts'
import type { Fetcher } from './protocol.ts'

/** A signed-in user's way to a mail server, for the time of one request of the page. Services are made for it. */
export class JmapConnection {
  readonly server: ServerEntry
  readonly session: JmapDiscovery
  /** Gives the Authorization value of this moment, with its token refreshed when needed. */
  readonly authorization: () => Promise<string>
  readonly fetcher: Fetcher
  /** It leaves room for what the user does beside it. */
  isLongWork = false
  /** Long work waits, until this fires, while the mail server takes no more requests; without it they fail. */
  patience?: AbortSignal
  /** Reading calls that leave with the next request. */
  readonly readings: Reading[] = []

  constructor(server: ServerEntry, session: JmapDiscovery, authorization: () => Promise<string>, fetcher: Fetcher) {
    this.server = server
    this.session = session
    this.authorization = authorization
    this.fetcher = fetcher
  }
}
