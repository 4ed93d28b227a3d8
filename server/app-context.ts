import type { HeldIds } from './accounts/held-ids.ts'
import type { Sessions } from './accounts/sessions.ts'
import type { PendingSignIns } from './accounts/web-oauth.ts'
import type { Bridge } from './bridge/bridge.ts'
import type { AppConfig } from './config.ts'
import type { Attempts } from './http/attempts.ts'
import type { Transfers } from './http/transfers.ts'
import type { Fetcher } from './jmap/protocol.ts'
import type { UnsubscribeTransport } from './mail/reading/unsubscribe.ts'
import type { SessionVault } from './vault/session-store.ts'

/** What lives as long as the application and is shared by its requests. */
export interface AppContext {
  config: AppConfig
  /** The clock, in milliseconds. */
  now: () => number
  /** The way to every mail server; the bridge answers for IMAP providers. */
  fetcher: Fetcher
  bridge: Bridge
  /** Absent when the server was given no directory to keep secrets in. */
  vault?: SessionVault
  staticDir?: string
  sessions: Sessions
  pending: PendingSignIns
  /** "Other mail provider" entries whose sign-in is in flight. */
  registering: HeldIds
  attempts: Attempts
  transfers: Transfers
  /** The accounts in which a draft is being saved, as `draftLock` names them. */
  draftLocks: Set<string>
  /** Other ways out for one-click unsubscribing. */
  unsubscribeTransport?: Partial<UnsubscribeTransport>
}
