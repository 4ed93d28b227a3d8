import type { PublicSession } from '../shared/accounts/session.ts'
import type { StartBrowserSignIn } from './accounts/desktop-sign-in.ts'
import type { Sessions } from './accounts/sessions.ts'
import type { Bridge } from './bridge/bridge.ts'
import type { DiscoveryOptions } from './bridge/discovery/discover-provider.ts'
import type { AppConfig } from './config.ts'
import type { FileCoordinator } from './files/coordination/file-coordinator.ts'
import type { AttemptLimiter } from './http/attempt-limiter.ts'
import type { InternetTransport } from './http/internet-transport.ts'
import type { PublicRoute, Route } from './http/route.ts'
import type { Transfers } from './http/transfers.ts'
import type { Fetcher } from './jmap/protocol.ts'
import type { SignInSession } from './session-types.ts'
import type { ScopeStore } from './vault/scope-files.ts'
import type { Vault } from './vault/vault.ts'

/** What all features share while the application runs. */
export interface AppContext {
  config: AppConfig
  /** The current time in milliseconds. */
  now: () => number
  /** For all requests to mail servers. The bridge handles those for IMAP providers. */
  fetcher: Fetcher
  bridge: Bridge
  /** Undefined if the server has no directory for encrypted files. */
  vault?: Vault
  staticDir?: string
  sessions: Sessions
  attempts: AttemptLimiter
  transfers: Transfers
  /** Undefined if no document editor is configured. */
  fileCoordinator?: FileCoordinator
  /** Replaced in tests, for one-click unsubscribing. */
  unsubscribeTransport?: Partial<InternetTransport>
  /** Replaced in tests, for subscribed calendars. */
  feedTransport?: Partial<InternetTransport>
  /** Only in the desktop app, where users sign in with the system's browser. */
  desktopOAuth?: StartBrowserSignIn
  /** Replaced in tests, for the settings that domains publish about their mail servers. */
  providerDiscovery?: DiscoveryOptions
  /** The URL at which mail servers can reach this server. Push notifications need it. */
  pushRelayUrl?: string
  features: Feature[]
}

/** What a part of Tavro provides. Its function in `features.ts` is called once, and opens its stores in the vault. */
export interface Feature {
  /** For everybody, signed in or not. */
  publicRoutes?: PublicRoute[]
  /** For signed-in users. The router finds the connection. */
  routes?: Route[]
  /** Other sites that the page may show in a frame. */
  framedOrigins?: string[]
  /** What the page gets to know about a connection, for example which controls to show. */
  sessionFacts?: (session: SignInSession) => Partial<PublicSession>
  /** Stores whose files must follow a user who gets another name. */
  scopeStores?: ScopeStore[]
  /** Removes expired data. Called before each request. */
  prune?: () => void
  /** Ends streams and background work when the server stops. */
  close?: () => void
}
