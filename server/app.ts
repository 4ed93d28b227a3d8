import { createServer, type RequestListener, type Server } from 'node:http'
import { HeldIds } from './accounts/held-ids.ts'
import { customEntry } from './accounts/other-provider.ts'
import { Sessions } from './accounts/sessions.ts'
import { PendingSignIns } from './accounts/web-oauth.ts'
import type { AppContext } from './app-context.ts'
import { createBridge } from './bridge/bridge.ts'
import { type AppConfig, validateConfig } from './config.ts'
import { Attempts } from './http/attempts.ts'
import { IDLE_TIMEOUT } from './http/reply.ts'
import { createHandler } from './http/router.ts'
import { Transfers } from './http/transfers.ts'
import type { Fetcher } from './jmap/protocol.ts'
import { sessionStore } from './vault/session-store.ts'

const HEADER_TIMEOUT = 10_000

export interface ApplicationOptions {
  fetcher?: Fetcher
  now?: () => number
  /** The directory of the page's files. */
  staticDir?: string
  /** Where sign-ins are remembered; without it they end with the process. */
  sessionDirectory?: string
  /** The vault's 32-byte key, when somebody else keeps it. */
  sessionKey?: Buffer
  unsubscribeTransport?: AppContext['unsubscribeTransport']
}

export interface Application {
  handler: RequestListener
  config: AppConfig
  close: () => void
}

/** Builds the local API server; a configuration or a vault that cannot be used stops it with a plain error. */
export function createApplication(input: unknown, options: ApplicationOptions = {}): Application {
  const { now = Date.now, staticDir } = options
  const config = validateConfig(input)
  const bridge = createBridge(config, { fetcher: options.fetcher ?? fetch })
  const { fetcher } = bridge
  const vault = sessionStore(options.sessionDirectory, config, now, options.sessionKey, (record, username) =>
    savedEntry(() => customEntry({ config, bridge }, record, username)),
  )
  const app: AppContext = {
    config,
    now,
    fetcher,
    bridge,
    vault,
    staticDir,
    sessions: new Sessions({ config, now, fetcher, vault }),
    pending: new PendingSignIns(now),
    registering: new HeldIds(),
    attempts: new Attempts(now),
    transfers: new Transfers(),
    draftLocks: new Set(),
    unsubscribeTransport: options.unsubscribeTransport,
  }
  return { handler: createHandler(app, () => prune(app)), config, close: () => close(app) }
}

/** An HTTP server that waits for long transfers but not for clients that stall. */
export function createHttpServer(handler: RequestListener): Server {
  const server = createServer({ connectionsCheckingInterval: 1000 }, (request, response) => {
    // A busy connection that is kept alive would hold up a server that is stopping.
    if (!server.listening) response.setHeader('connection', 'close')
    handler(request, response)
  })
  server.requestTimeout = 0
  server.headersTimeout = HEADER_TIMEOUT
  server.timeout = IDLE_TIMEOUT
  return server
}

/** Saved settings that the current policy refuses end that one sign-in, not the start of the server. */
function savedEntry<T>(entry: () => T): T | undefined {
  try {
    return entry()
  } catch {
    return undefined
  }
}

function prune(app: AppContext): void {
  app.sessions.prune()
  app.pending.prune()
  app.attempts.prune()
  const configured = app.config.servers.filter(({ kind }) => kind === 'imap').length
  if (app.bridge.registered() <= configured) return
  const used = new Set(Array.from(app.sessions.values(), ({ server }) => server.id))
  app.bridge.retain((id) => used.has(id) || app.registering.has(id))
}

function close(app: AppContext): void {
  app.sessions.close()
  app.pending.clear()
  app.attempts.clear()
}
