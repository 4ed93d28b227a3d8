import { existsSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type ApplicationOptions, createApplication, createHttpServer } from '../../server/app.ts'
import { validateConfig } from '../../server/config.ts'
import { isSameSecret, createToken } from '../../server/http/tokens.ts'
import { MAIL_PROVIDERS } from '../policy.ts'
import { browserSignIn } from '../sign-in/browser-sign-in.ts'
import { VAULT } from '../vault-key.ts'
import { DesktopRoutes, type DesktopState } from './desktop-routes.ts'
import { readSettings, type Settings, writeSettings } from './settings-file.ts'

/**
 * What pages store belongs to their address, so that is the same at every start: the window's browser is told which port
 * it means this time.
 */
export const ORIGIN = 'http://localhost'
export const CAPABILITY = 'x-tavro-desktop'

/** How long what is still being written may hold up the end. */
const LAST_REQUESTS = 10_000
const LOOK_AGAIN = 50

export interface DesktopRuntimeOptions {
  /** The profile. */
  directory: string
  /** Absent where the system keeps no secrets: sign-ins then end with the application. */
  sessionKey?: Buffer
  staticDir: string
  fetcher?: ApplicationOptions['fetcher']
  bridgeConnect?: ApplicationOptions['bridgeConnect']
  openBrowser(url: string): void
  showWindow(): void
  /** Only where the window has no frame of the system's. */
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
  /** The secret that proves the window. It is written nowhere. */
  capability: string
  readonly configured: boolean
  close(): Promise<void>
}

/** Starts the local server of the application, for its own window alone. */
export async function startDesktop(options: DesktopRuntimeOptions): Promise<DesktopRuntime> {
  const { directory, sessionKey, staticDir, fetcher = fetch, bridgeConnect: bridgeConnect, openBrowser } = options
  const settings = await readSettings(directory)
  const application = createApplication(configuration(settings), {
    staticDir,
    fetcher: options.fetcher,
    bridgeConnect: bridgeConnect,
    ...(sessionKey && { sessionKey, sessionDirectory: join(directory, VAULT) }),
    desktopOAuth: (address, complete) => browserSignIn({ address, complete, open: openBrowser, fetcher }),
  })
  const state: DesktopState = {
    settings,
    rememberAvailable: sessionKey !== undefined,
    get isConfigured() {
      // Whoever uses a provider has no server of one's own, and sign-ins outlast damaged settings.
      const { servers, provider } = state.settings
      return servers.length > 0 || provider !== undefined || [...application.sessions.values()].length > 0
    },
    async change(settings) {
      await writeSettings(directory, settings)
      state.settings = settings
      // The same application goes on, so that nobody's sign-in ends, remembered or not.
      const { servers } = application.config
      const all = validateConfig(configuration(settings)).servers
      servers.push(...all.filter((server) => !servers.some(({ id }) => id === server.id)))
      return application.sessions.loadRemembered()
    },
  }
  const capability = createToken()
  const routes = new DesktopRoutes(ORIGIN, state, options)
  const server = createHttpServer((request, response) => {
    if (!isSameSecret(request.headers[CAPABILITY], capability)) return void response.writeHead(403).end()
    const [, name] = /^\/desktop\/([a-z]+)(?:\?|$)/.exec(request.url ?? '') ?? []
    if (name && name !== 'setup') return void routes.answer(request, response, name)
    if (name) request.url = '/desktop/setup.html'
    // What the first screen shows beside itself lies beside the page.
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
      // The window keeps its connections for seconds after their last answer.
      const idle = setInterval(() => server.closeIdleConnections(), LOOK_AGAIN)
      const late = setTimeout(() => server.closeAllConnections(), LAST_REQUESTS)
      await closed
      clearInterval(idle)
      clearTimeout(late)
    },
  }
}

function configuration({ servers }: Settings): object {
  return { publicUrl: `${ORIGIN}/`, development: true, servers, mailProviders: MAIL_PROVIDERS }
}

/** Where the page was built to. */
export function builtPage(root: string): string {
  const directory = join(root, 'web/dist')
  if (!existsSync(join(directory, 'index.html'))) throw new Error('The page is missing. Run "npm run build" first.')
  return directory
}
