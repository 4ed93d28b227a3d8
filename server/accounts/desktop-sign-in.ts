/*
 * Signs a user in with OAuth through the system's browser while the page polls for the outcome.
 * Starting stores an attempt under a new ticket and opens the browser; the code that comes back is
 * exchanged for tokens, which wait in the attempt together with the server's JMAP discovery.
 * Finishing turns them into a session, and cancelling drops the attempt. A cookie binds the ticket
 * to the browser that started it, and a timer removes abandoned attempts, which would otherwise
 * block new ones.
 */
import type { AppContext } from '../app-context.ts'
import type { ServerEntry } from '../config-types.ts'
import { connectionCookie, cookie, cookies, setCookie } from '../http/cookies.ts'
import { body, limitSignIns, originCheck } from '../http/guards.ts'
import { type Exchange, type PublicRoute, publicPost } from '../http/route.ts'
import { same, token } from '../http/tokens.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { trustedUrl } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import type { OAuthCredential, SignInSession } from '../session-types.ts'
import { addingConnection } from './adding-connection.ts'
import { serverById } from './configured-server.ts'
import { desktopOAuthServer } from './desktop-registration.ts'
import { exchangeToken, oauthTokens } from './oauth.ts'
import { publicSession } from './public-session.ts'
import type { ParentSignIn } from './sessions.ts'

/**
 * Applies to an unfinished attempt and to its binding cookie alike.
 */
const LIFETIME_SECONDS = 600
/** How long a finished sign-in can be requested again, in case the response never arrived. */
const COMPLETED_LIFETIME_MS = 60_000

interface BrowserSignIn {
  auth: OAuthCredential
  jmap: JmapDiscovery
}

/** The result of a sign-in in the system's browser. */
interface AuthorizationCode {
  registration: { oauth: unknown; endpoints: { token: string }; redirectUri: string }
  code: string
  verifier: string
  signal: AbortSignal
}

/** Opens the mail server's sign-in page in the system's browser. `complete` exchanges the code for tokens. */
export type StartBrowserSignIn = <Value>(
  address: string,
  complete: (result: AuthorizationCode) => Promise<Value>,
) => Promise<{ result: Promise<Value>; cancel: () => void }>

/**
 * An attempt is pending while `ready`, `failed` and `completed` are all unset. The browser's
 * outcome sets `ready` or `failed`, and finishing replaces `ready` with `completed`.
 */
interface Attempt {
  server: ServerEntry
  parent?: ParentSignIn
  /** The ids of the browser's sessions when the attempt started. */
  owners: string
  /** The secret in the cookie of the window that started the attempt. */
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
    // After close(), the last guard answers requests to these routes as expired.
    const guards = [originCheck, body(), () => this.#checkOpen()]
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

  #checkOpen(): void {
    if (this.#closed) throw expired()
  }

  async #begin(exchange: Exchange) {
    const { app, request, body } = exchange
    // Finished attempts must not block a new one. Deleting from a Map while iterating over it is
    // well defined in JavaScript.
    for (const [ticket, { completed, failed }] of this.#attempts) if (completed || failed) this.#remove(ticket)
    const server = serverById(app, body.serverId)
    if (server.kind === 'imap') throw new Failure(400, 'OAUTH_DISABLED', 'This provider signs in with an app password.')
    const parent = addingConnection(exchange, body)
    const choice = { server, parent, owners: ownersOf(exchange), remember: body.remember === true }
    // Comes before the limit on sign-ins, so a reloaded page gets its ticket back without counting
    // as another sign-in.
    const resumed = this.#findResumable(cookies(request).get(bindingCookie(app)), choice)
    if (resumed) return { external: true as const, ticket: resumed, resumed: true as const }
    if (this.#attempts.size > 0)
      throw new Failure(409, 'DESKTOP_OAUTH_PENDING', 'Finish or cancel the current browser sign-in first.')
    limitSignIns(exchange)

    const ticket = token()
    const attempt: Attempt = { ...choice, binding: prepareBinding(exchange) }
    // Stored before the wait below, so that a second request meanwhile finds this attempt and
    // doesn't open another browser sign-in.
    this.#attempts.set(ticket, attempt)
    this.#expireAfter(ticket, attempt, LIFETIME_SECONDS * 1000)
    try {
      const { result, cancel } = await this.#start(server.sessionUrl, (code) => signIn(app, server, code))
      attempt.cancel = cancel
      // The attempt may have expired or been replaced while the browser was starting. #remove()
      // had no `cancel` to call then, so it is called here.
      if (this.#attempts.get(ticket) !== attempt) {
        cancel()
        throw expired()
      }
      // Not awaited, because the user may take minutes. The outcome is only noted for the next
      // call of #finish(), and the second handler also prevents an unhandled rejection.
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

  /** Finds the attempt that a page has started before it was reloaded. Attempts with other choices are canceled. */
  #findResumable(binding: string | undefined, choice: Omit<Attempt, 'binding'>): string | undefined {
    for (const [ticket, attempt] of this.#attempts) {
      if (!same(binding, attempt.binding)) continue
      const { server, parent, owners, remember } = attempt
      const isSame =
        server === choice.server &&
        parent?.id === choice.parent?.id &&
        parent?.selector === choice.parent?.selector &&
        owners === choice.owners &&
        remember === choice.remember
      if (isSame) return ticket
      // The same browser now wants something else, such as another server, so its old attempt
      // makes room. An attempt of another browser stays and leads to the 409 in #begin().
      this.#remove(ticket)
    }
    return undefined
  }

  #finish(exchange: Exchange) {
    const { app, request, response } = exchange
    const [ticket, attempt] = this.#findAttempt(exchange)
    const { completed, ready } = attempt
    // Repeats the answer for a page that missed it. This must precede the comparison of owners,
    // since the new session itself changes them.
    if (completed) {
      if (!isLive(app, completed.session)) throw this.#removeAfter(ticket, expired())
      setCookie(response, completed.cookie)
      setCookie(response, cookie(app.config, bindingCookie(app), '', 0))
      return { session: publicSession(app, completed.session) }
    }
    // A mailbox was added or removed since the start, so the stored parent and choices may no
    // longer fit.
    if (ownersOf(exchange) !== attempt.owners) {
      const changed = 'Your signed-in mailboxes changed. Start sign-in again.'
      throw this.#removeAfter(ticket, new Failure(409, 'CONNECTION_CHANGED', changed))
    }
    if (attempt.failed) {
      const failed = 'Browser sign-in was cancelled or could not finish. Try again.'
      throw this.#removeAfter(ticket, new Failure(401, 'DESKTOP_OAUTH_FAILED', failed))
    }
    // The attempt stays, and the page can ask again with the same ticket.
    if (!ready) return { pending: true as const }

    const { server, parent, remember } = attempt
    // If this fails because the server is full, the page can finish the sign-in later.
    const session = app.sessions.establish(request, response, { server, ...ready, remember, parent })
    // Takes the last Set-Cookie header, before the binding cookie is added to the response.
    // getHeader() returns a text or an array, which flat() evens out.
    attempt.completed = { session, cookie: [response.getHeader('set-cookie')].flat().map(String).at(-1)! }
    // The session has the tokens now, and a repeated request needs only `completed`.
    attempt.ready = undefined
    this.#expireAfter(ticket, attempt, COMPLETED_LIFETIME_MS)
    setCookie(response, cookie(app.config, bindingCookie(app), '', 0))
    return { session: publicSession(app, session) }
  }

  #cancel(exchange: Exchange) {
    const [ticket] = this.#findAttempt(exchange)
    this.#remove(ticket)
    prepareBinding(exchange)
    return { cancelled: true as const }
  }

  /**
   * Finds the attempt for a ticket. Only the window that started it may use it, or one that has the resulting sign-in.
   */
  #findAttempt({ app, request, body }: Exchange): [ticket: string, attempt: Attempt] {
    const ticket = typeof body.ticket === 'string' ? body.ticket : ''
    const attempt = this.#attempts.get(ticket)
    if (!attempt) throw expired()
    // A successful finish clears the binding cookie, so a browser that repeats the request is
    // recognized by its new session. Before completion, this compares with undefined and matches
    // no session.
    const hasSignIn = () =>
      app.sessions.connections(request).some(({ session }) => session === attempt.completed?.session)
    if (!same(cookies(request).get(bindingCookie(app)), attempt.binding) && !hasSignIn())
      throw new Failure(403, 'DESKTOP_OAUTH_BINDING', 'Return to the Tavro window that started this sign-in.')
    return [ticket, attempt]
  }

  #expireAfter(ticket: string, attempt: Attempt, milliseconds: number): void {
    // Without this, the first timer would still run and could remove a completed attempt too
    // early. unref() lets the process exit despite a waiting timer.
    clearTimeout(attempt.timer)
    attempt.timer = setTimeout(() => this.#remove(ticket), milliseconds).unref()
  }

  #removeAfter(ticket: string, failure: Failure): Failure {
    this.#remove(ticket)
    return failure
  }

  /**
   * Also accepts a ticket that is already gone, and does nothing then.
   */
  #remove(ticket: string): void {
    const attempt = this.#attempts.get(ticket)
    this.#attempts.delete(ticket)
    clearTimeout(attempt?.timer)
    attempt?.cancel?.()
  }
}

/** Sets the cookie that ties a sign-in to this browser, or extends an existing one. */
export function prepareBinding({ app, request, response }: Exchange): string {
  const existing = cookies(request).get(bindingCookie(app)) ?? ''
  // A cookie value of another form is replaced, not adopted. Keeping a well-formed one leaves a
  // running attempt of this browser valid.
  const binding = /^[\w-]{43}$/.test(existing) ? existing : token()
  setCookie(response, cookie(app.config, bindingCookie(app), binding, LIFETIME_SECONDS))
  return binding
}

async function signIn(
  app: AppContext,
  entry: ServerEntry,
  { registration, code, verifier, signal }: AuthorizationCode,
): Promise<BrowserSignIn> {
  // Throws for a registration that doesn't fit the configured server, before the code is sent
  // anywhere.
  const server = desktopOAuthServer(entry, registration.oauth)
  const values = {
    grant_type: 'authorization_code',
    code,
    code_verifier: verifier,
    redirect_uri: registration.redirectUri,
  }
  const response = await exchangeToken(server, trustedUrl(entry, registration.endpoints.token), values, app.fetcher)
  // Checked after each wait, so that a sign-in cancelled meanwhile rejects and doesn't deliver
  // tokens.
  signal.throwIfAborted()
  const auth = { ...oauthTokens(response, app.now()), desktopOAuth: server.oauth }
  const jmap = await app.sessions.discover(entry, `Bearer ${auth.access}`)
  signal.throwIfAborted()
  return { auth, jmap }
}

function ownersOf({ app, request }: Exchange): string {
  const ids = app.sessions.connections(request).map(({ id }) => id)
  // Sorted, so that only the set of sessions counts: "b" and "a" give "a,b" in either order, and
  // no sessions give an empty text.
  return ids.sort().join()
}

function isLive({ sessions }: AppContext, session: SignInSession): boolean {
  // Compares the object itself, so a later session doesn't pass for the one that was completed.
  return Iterator.from(sessions.values()).some((other) => other === session)
}

function bindingCookie({ config }: AppContext): string {
  return `${connectionCookie(config)}_native`
}

function expired(): Failure {
  return new Failure(400, 'DESKTOP_OAUTH_EXPIRED', 'This sign-in is no longer available. Start again in Tavro.')
}
