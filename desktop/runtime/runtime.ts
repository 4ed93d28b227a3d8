import { existsSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type ApplicationOptions, createApplication, createHttpServer } from '../../server/app.ts'
import { validateConfig } from '../../server/config.ts'
import { same, token } from '../../server/http/tokens.ts'
import { MAIL_PROVIDERS } from '../policy.ts'
import { browserSignIn } from '../sign-in/browser-sign-in.ts'
import { VAULT_DIRECTORY } from '../vault-key.ts'
import { DesktopRoutes, type DesktopState } from './desktop-routes.ts'
import { readSettings, type Settings, writeSettings } from './settings-file.ts'

/**
 * The page's origin. Local storage and cookies belong to the origin, so it has to be the same at every start, while the
 * port differs. The window's browser maps it to the current port.
 */
export const ORIGIN = 'http://localhost'
export const CAPABILITY_HEADER = 'x-tavro-desktop'

/** How long unfinished requests can delay quitting. */
const SHUTDOWN_TIMEOUT_MS = 10_000
const IDLE_CHECK_INTERVAL_MS = 50

export interface DesktopRuntimeOptions {
  /** The profile directory. */
  directory: string
  /** The key for saved sign-ins. Undefined if the system has no key store: sign-ins then end with the application. */
  sessionKey?: Buffer
  staticDir: string
  fetcher?: ApplicationOptions['fetcher']
  bridgeConnect?: ApplicationOptions['bridgeConnect']
  openBrowser(url: string): void
  showWindow(): void
  /** Only on Windows, where the page draws the title bar. */
  windowControls?: {
    state(): Promise<{ maximized: boolean }>
    act(action: unknown): Promise<void>
  }
  appSettings: {
    read(): Promise<{ version: string; closeToTray: boolean; hasTray: boolean; platform: string }>
    setCloseToTray(value: boolean): Promise<void>
    run(action: 'updates' | 'permissions' | 'restart'): void
  }
}

export interface DesktopRuntime {
  origin: string
  port: number
  /** The secret that the window sends with each request. It is never stored. */
  capability: string
  readonly configured: boolean
  close(): Promise<void>
}

/** Starts the local server, which accepts only requests from the application's window. */
export async function startDesktop(options: DesktopRuntimeOptions): Promise<DesktopRuntime> {
  const { directory, sessionKey, staticDir, fetcher = fetch, bridgeConnect, openBrowser } = options
  const settings = await readSettings(directory)
  const application = createApplication(createConfig(settings), {
    staticDir,
    fetcher: options.fetcher,
    bridgeConnect,
    ...(sessionKey && { sessionKey, sessionDirectory: join(directory, VAULT_DIRECTORY) }),
    desktopOAuth: (address, complete) => browserSignIn({ address, complete, open: openBrowser, fetcher }),
  })
  const state: DesktopState = {
    settings,
    rememberAvailable: sessionKey !== undefined,
    get isConfigured() {
      // Providers aren't listed in `servers`. Sign-ins are still there if the settings were damaged.
      const { servers, provider } = state.settings
      return servers.length > 0 || provider !== undefined || [...application.sessions.values()].length > 0
    },
    async changeSettings(settings) {
      await writeSettings(directory, settings)
      state.settings = settings
      // The running server gets the new entries, since a restart would end the sign-ins that aren't saved.
      const { servers } = application.config
      const all = validateConfig(createConfig(settings)).servers
      servers.push(...all.filter((server) => !servers.some(({ id }) => id === server.id)))
      return application.sessions.loadRemembered()
    },
  }
  const capability = token()
  const routes = new DesktopRoutes(ORIGIN, state, options)
  const server = createHttpServer((request, response) => {
    if (!same(request.headers[CAPABILITY_HEADER], capability)) return void response.writeHead(403).end()
    const [, name] = /^\/desktop\/([a-z]+)(?:\?|$)/.exec(request.url ?? '') ?? []
    if (name && name !== 'setup') return void routes.handle(request, response, name)
    if (name) request.url = '/desktop/setup.html'
    // The setup page loads its scripts and styles from below its own path, but they are stored with those of the main
    // page.
    else request.url = request.url?.replace(/^\/desktop\//, '/')
    return application.handler(request, response)
  })
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve))
  return {
    origin: ORIGIN,
    port: (server.address() as AddressInfo).port,
    capability,
    get configured() {
      return state.isConfigured
    },
    async close() {
      application.close()
      const closed = new Promise((resolve) => server.close(resolve))
      // The browser keeps connections open for some seconds after the last response.
      const interval = setInterval(() => server.closeIdleConnections(), IDLE_CHECK_INTERVAL_MS)
      const timeout = setTimeout(() => server.closeAllConnections(), SHUTDOWN_TIMEOUT_MS)
      await closed
      clearInterval(interval)
      clearTimeout(timeout)
    },
  }
}

function createConfig({ servers }: Settings): object {
  return { publicUrl: `${ORIGIN}/`, development: true, servers, mailProviders: MAIL_PROVIDERS }
}

/** Returns the directory of the built page. */
export function findBuiltPage(root: string): string {
  const directory = join(root, 'web/dist')
  if (!existsSync(join(directory, 'index.html'))) throw new Error('The page is missing. Run "npm run build" first.')
  return directory
}
