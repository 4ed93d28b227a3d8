import { createServer, type RequestListener, type Server } from 'node:http'
import type { ProviderSettings } from '../shared/accounts/session.ts'
import { customEntry } from './accounts/other-provider.ts'
import { sessionStore } from './accounts/session-store.ts'
import { Sessions } from './accounts/sessions.ts'
import type { AppContext } from './app-context.ts'
import { type BridgeOptions, createBridge } from './bridge/bridge.ts'
import { storedProfiles } from './bridge/senders/sender-profiles.ts'
import { storedUnfiledMessages } from './bridge/sending/unfiled-messages.ts'
import { type AppConfig, validateConfig } from './config.ts'
import { features } from './features.ts'
import { FileCoordinator } from './files/coordination/file-coordinator.ts'
import { AttemptLimiter } from './http/attempt-limiter.ts'
import { fetchWithLookup } from './http/fetch-with-lookup.ts'
import { configuredLookup, type HostLookup, publicLookup } from './http/host-lookup.ts'
import { IDLE_TIMEOUT_MS } from './http/response.ts'
import { createRequestHandler } from './http/router.ts'
import { Transfers } from './http/transfers.ts'
import { loggingFetcher } from './jmap/logging-fetcher.ts'
import type { Fetcher } from './jmap/protocol.ts'
import { openVault, type Vault } from './vault/vault.ts'

const HEADER_TIMEOUT_MS = 10_000

export interface ApplicationOptions {
  fetcher?: Fetcher
  now?: () => number
  /** The directory with the files of the page. */
  staticDir?: string
  /** The directory of the vault. Without it, sign-ins end with the process. */
  sessionDirectory?: string
  /** The vault's 32-byte key, if the caller stores it. */
  sessionKey?: Buffer
  unsubscribeTransport?: AppContext['unsubscribeTransport']
  feedTransport?: AppContext['feedTransport']
  /** Replaces the value from the configuration, even if it is empty. */
  pushRelayUrl?: string
  /** Replaced in tests, like the next two. */
  bridgeConnect?: BridgeOptions['connect']
  providerLookup?: BridgeOptions['lookup']
  providerDiscovery?: AppContext['providerDiscovery']
  desktopOAuth?: AppContext['desktopOAuth']
}

export interface Application {
  handler: RequestListener
  config: AppConfig
  sessions: Sessions
  close: () => void
}

/** Creates the local API server. Throws an error if the configuration is invalid or the vault can't be opened. */
export function createApplication(input: unknown, options: ApplicationOptions = {}): Application {
  const { now = Date.now, staticDir } = options
  const config = validateConfig(input)
  const vault = vaultFor(options)
  const bridge = createBridge(config, {
    fetcher: loggingFetcher(options.fetcher ?? fetchWithLookup(lookupFor(config)), (origin) =>
      serverName(config, origin),
    ),
    now,
    profiles: vault?.store('bridge-profiles', storedProfiles),
    unfiled: vault?.store('bridge-unfiled', storedUnfiledMessages),
    connect: options.bridgeConnect,
    lookup: options.providerLookup,
  })
  const { fetcher } = bridge
  const resolveCustom = (record: ProviderSettings, username: string) =>
    entryIfAllowed(() => customEntry({ config, bridge }, record, username))
  const store = vault && sessionStore(vault, config, now, resolveCustom)
  const app: AppContext = {
    config,
    now,
    fetcher,
    bridge,
    vault,
    staticDir,
    sessions: new Sessions({
      config,
      now,
      fetcher,
      store,
      release: bridge.release,
      desktop: options.desktopOAuth !== undefined,
    }),
    attempts: new AttemptLimiter(now),
    transfers: new Transfers(),
    fileCoordinator: config.office && new FileCoordinator(now),
    unsubscribeTransport: options.unsubscribeTransport,
    feedTransport: options.feedTransport,
    desktopOAuth: options.desktopOAuth,
    providerDiscovery: { lookup: options.providerLookup, ...options.providerDiscovery },
    pushRelayUrl: options.pushRelayUrl ?? config.pushRelayUrl,
    features: [],
  }
  for (const feature of features) app.features.push(feature(app))
  return { handler: createRequestHandler(app), config, sessions: app.sessions, close: () => close(app) }
}

/** Creates an HTTP server that allows long transfers, but closes stalled connections. */
export function createHttpServer(handler: RequestListener): Server {
  const server = createServer({ connectionsCheckingInterval: 1000 }, (request, response) => {
    // While the server is stopping, connections must not be kept alive, or the new server starts seconds later.
    if (!server.listening) response.setHeader('connection', 'close')
    response.once('close', () => server.listening || server.closeIdleConnections())
    handler(request, response)
  })
  server.requestTimeout = 0
  server.headersTimeout = HEADER_TIMEOUT_MS
  server.timeout = IDLE_TIMEOUT_MS
  return server
}

/** The hosts in the configuration may have names that only exist in the operator's network. */
function lookupFor(config: AppConfig): HostLookup {
  return (name) => {
    const { servers, office } = config
    const configured = [
      ...servers.flatMap(({ allowedOrigins }) => allowedOrigins),
      ...(office ? [office.discoveryUrl] : []),
    ]
    return configured.some((url) => new URL(url).hostname === name) ? configuredLookup(name) : publicLookup(name)
  }
}

function serverName({ servers, office }: AppConfig, origin: string): string {
  if (servers.some(({ allowedOrigins }) => allowedOrigins.includes(origin))) return 'The mail server'
  return office && new URL(office.discoveryUrl).origin === origin ? 'The document editor' : 'The server'
}

function vaultFor({ sessionDirectory, sessionKey }: ApplicationOptions): Vault | undefined {
  return sessionDirectory === undefined ? undefined : openVault(sessionDirectory, sessionKey)
}

/** If the policy no longer allows the settings of a stored sign-in, only that sign-in ends. The server still starts. */
function entryIfAllowed<T>(entry: () => T): T | undefined {
  try {
    return entry()
  } catch {
    return undefined
  }
}

function close({ features, bridge }: AppContext): void {
  for (const feature of features) feature.close?.()
  bridge.close()
}
