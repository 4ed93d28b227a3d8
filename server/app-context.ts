import type { PublicSession } from '../shared/accounts/session.ts'
import type { StartBrowserSignIn } from './accounts/desktop-sign-in.ts'
import type { Sessions } from './accounts/sessions.ts'
import type { Bridge } from './bridge/bridge.ts'
import type { DiscoveryOptions } from './bridge/discovery/discover-provider.ts'
import type { AppConfig } from './config.ts'
import type { FileTurns } from './files/turns/file-turns.ts'
import type { AttemptLimiter } from './http/attempt-limiter.ts'
import type { InternetTransport } from './http/internet-transport.ts'
import type { PublicRoute, Route } from './http/route.ts'
import type { Transfers } from './http/transfers.ts'
import type { Fetcher } from './jmap/protocol.ts'
import type { SignInSession } from './session-types.ts'
import type { Vault } from './vault/vault.ts'

/** What lives as long as the application and is shared by its features. What only one of them needs, it makes itself. */
export interface AppContext {
  config: AppConfig
  /** The clock, in milliseconds. */
  now: () => number
  /** The way to every mail server; the bridge answers for IMAP providers. */
  fetcher: Fetcher
  bridge: Bridge
  /** Absent when the server was given no directory to keep secrets in. */
  vault?: Vault
  staticDir?: string
  sessions: Sessions
  attempts: AttemptLimiter
  transfers: Transfers
  /** Present where documents have an editor. */
  fileTurns?: FileTurns
  /** Other ways out for one-click unsubscribing. */
  unsubscribeTransport?: Partial<InternetTransport>
  /** The same for subscribed calendars. */
  feedTransport?: Partial<InternetTransport>
  /** Present in the desktop application, which signs in through the system's browser. */
  desktopOAuth?: StartBrowserSignIn
  /** Other ways to what a domain publishes of its mail servers. */
  providerDiscovery?: DiscoveryOptions
  /** Where mail servers reach this server; without it, nobody is told of new mail by push. */
  pushRelayUrl?: string
  features: Feature[]
}

/** What a part of Tavro hands in. Its function in `features.ts` makes it once, and opens its stores in the vault. */
export interface Feature {
  /** Open to anybody; they decide for themselves whom they serve. */
  publicRoutes?: PublicRoute[]
  /** Each works on the signed-in connection that the request names. */
  routes?: Route[]
  /** Other sites that the page shows in a frame. */
  framedOrigins?: string[]
  /** What the page learns of a connection: above all, which of the feature's controls to show. */
  sessionFacts?: (session: SignInSession) => Partial<PublicSession>
  /** Drops what has run out; called before each request. */
  prune?: () => void
  /** Ends what does not end with a request. */
  close?: () => void
}
