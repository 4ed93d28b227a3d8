/*
 * Answers the window's JSON requests for reading and changing the desktop settings. A table built
 * once per instance maps a method and a name to a handler; `handle` looks the handler up, checks
 * the origin of requests that aren't GET, reads the body and turns the result or the error into
 * JSON. Handlers share one state object and read its settings anew on each call, because
 * `changeSettings` replaces them. Choosing a server or provider saves it first and then returns
 * the address of the next page.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { readBody } from '../../server/http/body.ts'
import { json } from '../../server/http/response.ts'
import { Failure } from '../../server/lib/failure.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { connection, providerChoice, providerChoices } from '../policy.ts'
import type { DesktopRuntimeOptions } from './runtime.ts'
import type { Settings } from './settings-file.ts'

export interface DesktopState {
  settings: Settings
  rememberAvailable: boolean
  /** Whether the user has chosen a mail server or provider. */
  readonly isConfigured: boolean
  /**
   * Saves the settings and adds new mail servers to the running server. Returns whether any saved sign-ins use them.
   */
  changeSettings(settings: Settings): Promise<boolean>
}

type Handler = (body: JsonObject) => unknown

/** The routes below "/desktop/", through which the pages in the window use the application. */
export class DesktopRoutes {
  readonly #origin: string
  readonly #table: Record<string, Handler>

  constructor(origin: string, state: DesktopState, hooks: DesktopRuntimeOptions) {
    this.#origin = origin
    this.#table = createHandlers(state, hooks)
  }

  /** Handles a request to `/desktop/${name}`. */
  async handle(request: IncomingMessage, response: ServerResponse, name: string): Promise<void> {
    const { method = '', headers } = request
    response.setHeader('cache-control', 'no-store')
    try {
      // The method is part of the key, so `GET configure` finds nothing and gets 404, although
      // `POST configure` exists.
      const handler = this.#table[`${method} ${name}`]
      if (!handler) throw new Failure(404, 'NOT_FOUND', 'Not found.')
      // The header with the secret only proves that a request comes from the window. Another site could be open in a
      // frame.
      if (method !== 'GET' && headers.origin !== this.#origin)
        throw new Failure(403, 'INVALID_ORIGIN', 'Reload this page before trying again.')
      // A request without a body, such as `POST show`, gives the handler an empty object, so
      // destructured fields are undefined and the handler's own checks decide.
      const hasBody = method !== 'GET' && headers['content-length'] !== '0' && headers['content-length'] !== undefined
      const result = await handler(hasBody ? await readBody(request) : {})
      json(response, 200, result ?? {})
    } catch (error) {
      // Plain errors have no status, so the messages that `connection` throws for a mistyped
      // address reach the page with 400.
      const { status = 400, message } = error as Partial<Failure> & Error
      json(response, status, { message })
    }
  }
}

function createHandlers(state: DesktopState, hooks: DesktopRuntimeOptions): Record<string, Handler> {
  const { appSettings, windowControls } = hooks
  return {
    'GET settings': () => ({
      address: state.settings.server?.sessionUrl ?? '',
      servers: state.settings.servers.map(({ label, sessionUrl }) => ({ label, address: sessionUrl })),
      providers: providerChoices(),
      started: state.isConfigured,
      rememberAvailable: state.rememberAvailable,
    }),
    'POST configure': ({ address, provider }) =>
      provider === undefined ? addServer(state, address) : chooseProvider(state, provider),
    'GET app': () => appSettings.read(),
    async 'POST app'({ closeToTray }) {
      if (typeof closeToTray !== 'boolean') throw new Failure(400, 'INVALID_BODY', 'Invalid request.')
      await appSettings.setCloseToTray(closeToTray)
    },
    'POST action'({ action }) {
      if (action !== 'updates' && action !== 'permissions' && action !== 'restart')
        throw new Failure(400, 'INVALID_BODY', 'Invalid request.')
      appSettings.run(action)
    },
    'POST show': () => hooks.showWindow(),
    ...(windowControls && {
      'GET window': () => windowControls.state(),
      async 'POST window'({ action }) {
        await windowControls.act(action)
        // Read after the action, so that the reply describes the window as it is then.
        return windowControls.state()
      },
    }),
  }
}

async function addServer(state: DesktopState, address: unknown) {
  const server = connection(address)
  // The id is derived from the address, so entering the same one again replaces its entry and
  // moves it to the end instead of adding a duplicate.
  const others = state.settings.servers.filter(({ id }) => id !== server.id)
  const { sessionUrl } = server
  const isSignedIn = await state.changeSettings({
    ...state.settings,
    server: { sessionUrl },
    servers: [...others, server],
  })
  return { next: isSignedIn ? '/?connect=1' : `/?connect=1&provider=${server.id}` }
}

async function chooseProvider(state: DesktopState, provider: unknown) {
  const choice = providerChoice(provider)
  if (!choice) throw new Failure(400, 'UNKNOWN_PROVIDER', 'Choose a provider from the list.')
  // Only the id is saved; `servers` stays as it is, and the provider alone makes the state count
  // as configured.
  await state.changeSettings({ ...state.settings, provider: choice.id })
  return { next: choice.next }
}
