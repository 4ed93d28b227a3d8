import type { AppContext } from '../app-context.ts'
import type { ServerEntry } from '../config-types.ts'
import { connectionCookie, formatCookie, parseCookies, setCookie } from '../http/cookies.ts'
import { body, limitSignIns, originCheck } from '../http/guards.ts'
import { type Exchange, type PublicRoute, publicPost } from '../http/route.ts'
import { createToken, isSameSecret } from '../http/tokens.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { trustedUrl } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import type { OAuthCredential, SignInSession } from '../session-types.ts'
import { addingConnection } from './adding-connection.ts'
import { serverById } from './configured-server.ts'
import { desktopOAuthServer } from './desktop-registration.ts'
import { exchange as exchangeToken, oauthTokens } from './oauth.ts'
import { publicSession } from './public-session.ts'
import type { ParentConnection } from './sessions.ts'

const LIFE_SECONDS = 600
/** So long a finish that is asked for again, because its answer was lost, gets the same one. */
const COMPLETED_MS = 60_000

interface BrowserSignIn {
  auth: OAuthCredential
  jmap: JmapDiscovery
}

/** What has come back from the system's browser. */
interface AuthorizationCode {
  registration: { oauth: unknown; endpoints: { token: string }; redirectUri: string }
  code: string
  verifier: string
  signal: AbortSignal
}

/** Opens the mail server's sign-in page in the system's browser. */
export type StartBrowserSignIn = <Value>(
  address: string,
  complete: (answer: AuthorizationCode) => Promise<Value>,
) => Promise<{ result: Promise<Value>; cancel: () => void }>

interface Attempt {
  server: ServerEntry
  parent?: ParentConnection
  /** Who was signed in here when it began. */
  owners: string
  /** Ties it to the window that began it. */
  binding: string
  remember: boolean
  timer?: NodeJS.Timeout
  cancel?: () => void
  ready?: BrowserSignIn
  failed?: true
  completed?: { session: SignInSession; cookie: string }
}

/** Sign-ins through the system's browser, one at a time. */
export class DesktopSignIns {
  readonly #start: StartBrowserSignIn
  readonly #attempts = new Map<string, Attempt>()
  #closed = false

  constructor(start: StartBrowserSignIn) {
    this.#start = start
  }

  routes(): PublicRoute[] {
    const guards = [originCheck, body(), () => this.#isOpen()]
    return [
      publicPost('api/oauth/start', guards, (exchange) => this.#begin(exchange)),
      publicPost('api/oauth/finish', guards, (exchange) => this.#finish(exchange)),
      publicPost('api/oauth/cancel', guards, (exchange) => this.#cancel(exchange)),
    ]
  }

  close(): void {
    this.#closed = true
    for (const ticket of this.#attempts.keys()) this.#remove(ticket)
  }

  #isOpen(): void {
    if (this.#closed) throw expired()
  }

  async #begin(exchange: Exchange) {
    const { app, request, body } = exchange
    for (const [ticket, { completed, failed }] of this.#attempts) if (completed || failed) this.#remove(ticket)
    const server = serverById(app, body.serverId)
    if (server.kind === 'imap') throw new Failure(400, 'OAUTH_DISABLED', 'This provider signs in with an app password.')
    const parent = addingConnection(exchange, body)
    const wanted = { server, parent, owners: ownersOf(exchange), remember: body.remember === true }
    const resumed = this.#resumed(parseCookies(request).get(bindingCookie(app)), wanted)
    if (resumed) return { external: true as const, ticket: resumed, resumed: true as const }
    if (this.#attempts.size > 0)
      throw new Failure(409, 'DESKTOP_OAUTH_PENDING', 'Finish or cancel the current browser sign-in first.')
    limitSignIns(exchange)

    const ticket = createToken()
    const attempt: Attempt = { ...wanted, binding: prepareBinding(exchange) }
    this.#attempts.set(ticket, attempt)
    this.#endAfter(ticket, attempt, LIFE_SECONDS * 1000)
    try {
      const { result, cancel } = await this.#start(server.sessionUrl, (answer) => signIn(app, server, answer))
      attempt.cancel = cancel
      if (this.#attempts.get(ticket) !== attempt) {
        cancel()
        throw expired()
      }
      result.then(
        (ready) => {
          attempt.ready = ready
        },
        () => {
          attempt.failed = true
        },
      )
    } catch (error) {
      this.#remove(ticket)
      throw error
    }
    return { external: true as const, ticket }
  }

  /** A page that was loaded again goes on with what it began. One that chose otherwise has given that up. */
  #resumed(binding: string | undefined, wanted: Omit<Attempt, 'binding'>): string | undefined {
    for (const [ticket, attempt] of this.#attempts) {
      if (!isSameSecret(binding, attempt.binding)) continue
      const { server, parent, owners, remember } = attempt
      const isSame =
        server === wanted.server &&
        parent?.id === wanted.parent?.id &&
        parent?.selector === wanted.parent?.selector &&
        owners === wanted.owners &&
        remember === wanted.remember
      if (isSame) return ticket
      this.#remove(ticket)
    }
    return undefined
  }

  #finish(exchange: Exchange) {
    const { app, request, response } = exchange
    const [ticket, attempt] = this.#owned(exchange)
    const { completed, ready } = attempt
    if (completed) {
      if (!isLive(app, completed.session)) throw this.#ended(ticket, expired())
      setCookie(response, completed.cookie)
      setCookie(response, formatCookie(app.config, bindingCookie(app), '', 0))
      return { session: publicSession(app, completed.session) }
    }
    if (ownersOf(exchange) !== attempt.owners) {
      const changed = 'Your signed-in mailboxes changed. Start sign-in again.'
      throw this.#ended(ticket, new Failure(409, 'CONNECTION_CHANGED', changed))
    }
    if (attempt.failed) {
      const failed = 'Browser sign-in was cancelled or could not finish. Try again.'
      throw this.#ended(ticket, new Failure(401, 'DESKTOP_OAUTH_FAILED', failed))
    }
    if (!ready) return { pending: true as const }

    const { server, parent, remember } = attempt
    // Refused now, it can still be had once there is room.
    const session = app.sessions.establish(request, response, { server, ...ready, remember, parent })
    attempt.completed = { session, cookie: [response.getHeader('set-cookie')].flat().map(String).at(-1)! }
    attempt.ready = undefined
    this.#endAfter(ticket, attempt, COMPLETED_MS)
    setCookie(response, formatCookie(app.config, bindingCookie(app), '', 0))
    return { session: publicSession(app, session) }
  }

  #cancel(exchange: Exchange) {
    const [ticket] = this.#owned(exchange)
    this.#remove(ticket)
    prepareBinding(exchange)
    return { cancelled: true as const }
  }

  /** The attempt that a page names, when it is the one that began it or has the sign-in that came of it. */
  #owned({ app, request, body }: Exchange): [ticket: string, attempt: Attempt] {
    const ticket = typeof body.ticket === 'string' ? body.ticket : ''
    const attempt = this.#attempts.get(ticket)
    if (!attempt) throw expired()
    const hasSignIn = () =>
      app.sessions.connections(request).some(({ session }) => session === attempt.completed?.session)
    if (!isSameSecret(parseCookies(request).get(bindingCookie(app)), attempt.binding) && !hasSignIn())
      throw new Failure(403, 'DESKTOP_OAUTH_BINDING', 'Return to the Tavro window that started this sign-in.')
    return [ticket, attempt]
  }

  #endAfter(ticket: string, attempt: Attempt, milliseconds: number): void {
    clearTimeout(attempt.timer)
    attempt.timer = setTimeout(() => this.#remove(ticket), milliseconds).unref()
  }

  #ended(ticket: string, failure: Failure): Failure {
    this.#remove(ticket)
    return failure
  }

  #remove(ticket: string): void {
    const attempt = this.#attempts.get(ticket)
    this.#attempts.delete(ticket)
    clearTimeout(attempt?.timer)
    attempt?.cancel?.()
  }
}

/** Gives the browser what ties a sign-in to it, or leaves it what it has. */
export function prepareBinding({ app, request, response }: Exchange): string {
  const sent = parseCookies(request).get(bindingCookie(app)) ?? ''
  const binding = /^[\w-]{43}$/.test(sent) ? sent : createToken()
  setCookie(response, formatCookie(app.config, bindingCookie(app), binding, LIFE_SECONDS))
  return binding
}

async function signIn(
  app: AppContext,
  entry: ServerEntry,
  { registration, code, verifier, signal }: AuthorizationCode,
): Promise<BrowserSignIn> {
  const server = desktopOAuthServer(entry, registration.oauth)
  const values = {
    grant_type: 'authorization_code',
    code,
    code_verifier: verifier,
    redirect_uri: registration.redirectUri,
  }
  const answer = await exchangeToken(server, trustedUrl(entry, registration.endpoints.token), values, app.fetcher)
  signal.throwIfAborted()
  const auth = { ...oauthTokens(answer, app.now()), desktopOAuth: server.oauth }
  const jmap = await app.sessions.discover(entry, `Bearer ${auth.access}`)
  signal.throwIfAborted()
  return { auth, jmap }
}

function ownersOf({ app, request }: Exchange): string {
  const ids = app.sessions.connections(request).map(({ id }) => id)
  return ids.sort().join()
}

function isLive({ sessions }: AppContext, session: SignInSession): boolean {
  return Iterator.from(sessions.values()).some((one) => one === session)
}

function bindingCookie({ config }: AppContext): string {
  return `${connectionCookie(config)}_native`
}

function expired(): Failure {
  return new Failure(400, 'DESKTOP_OAUTH_EXPIRED', 'This sign-in is no longer available. Start again in Tavro.')
}
