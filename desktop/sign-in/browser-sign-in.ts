/*
 * Signs a user in through the default browser with the OAuth authorization code flow and PKCE. A
 * local server starts first, because the redirect address sent at registration contains its port.
 * Then the client is registered, the sign-in page opens, and the callback brings the code that the
 * caller's `complete` exchanges for the result. Success, failure, cancellation and timeout all end
 * in the same settling step, where the first one wins and stops the server.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { same, token } from '../../server/http/tokens.ts'
import type { Fetcher } from '../../server/jmap/protocol.ts'
import { type DesktopRegistration, registerDesktopOAuth } from './registration.ts'

const SIGN_IN_TIMEOUT_MS = 600_000
const REQUEST_TIMEOUT_MS = 10_000
const CLOSE_DELAY_MS = 100
const MAX_URL_LENGTH = 8192
const MAX_CODE_LENGTH = 4096
/**
 * Has to equal the path that `desktopCallback` in `registration.ts` puts in the redirect address,
 * or the callback gets a 404.
 */
const CALLBACK_PATH = '/desktop/oauth/callback'

/**
 * The address of the callback contains the code and the state, so it must be neither cached nor
 * passed on as a referrer.
 */
const HEADERS = {
  'content-type': 'text/plain; charset=utf-8',
  'cache-control': 'no-store',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
  'content-security-policy': "default-src 'none'; frame-ancestors 'none'; base-uri 'none'",
  connection: 'close',
}

const TIMED_OUT = 'Sign-in timed out. Try again in Tavro.'
const UNAVAILABLE = 'This sign-in is no longer available. Return to Tavro.'

interface BrowserSignInOptions<Value> {
  address: string
  /** Opens an address in the default browser. */
  open(url: string): void
  /** Exchanges the authorization code for the result of the sign-in. */
  complete(answer: {
    registration: DesktopRegistration
    code: string
    verifier: string
    signal: AbortSignal
  }): Promise<Value>
  fetcher: Fetcher
  timeoutMs?: number
}

/**
 * Opens the mail server's sign-in page in the default browser, which is then redirected to a temporary local server.
 * Resolves when the page is open.
 */
export async function browserSignIn<Value>(options: BrowserSignInOptions<Value>) {
  const attempt = new Attempt(options)
  try {
    const url = await attempt.begin()
    options.open(url)
    // If the user is already signed in there, the browser can be back by now.
    if (attempt.isFinished) await attempt.result
    // The promise is wrapped in an object, because an async function that returned it directly
    // would wait for it, and the caller could not cancel.
    return { result: attempt.result, cancel: () => attempt.fail(new Error('Sign-in was cancelled.')) }
  } catch (error) {
    attempt.fail(error)
    throw error
  }
}

class Attempt<Value> {
  readonly #options: BrowserSignInOptions<Value>
  readonly #state = token()
  readonly #verifier = token()
  /**
   * Its signal is handed to the code exchange, and also records that the attempt has ended.
   */
  readonly #endController = new AbortController()
  readonly #outcome = Promise.withResolvers<Value>()
  readonly #server: Server
  #registration?: DesktopRegistration
  #isCodeUsed = false
  #timer?: NodeJS.Timeout

  constructor(options: BrowserSignInOptions<Value>) {
    this.#options = options
    // It can fail before the caller gets it, which must not count as an unhandled rejection.
    this.result.catch(() => {})
    const timeouts = { headersTimeout: REQUEST_TIMEOUT_MS, requestTimeout: REQUEST_TIMEOUT_MS }
    this.#server = createServer(timeouts, async (request, response) => {
      const [status, text] = await this.#handleRequest(request)
      response.writeHead(status, HEADERS).end(text)
    })
  }

  get result(): Promise<Value> {
    return this.#outcome.promise
  }

  get isFinished(): boolean {
    return this.#endController.signal.aborted
  }

  /** Starts the local server, and returns the address of the sign-in page. */
  async begin(): Promise<string> {
    const { address, fetcher, timeoutMs = SIGN_IN_TIMEOUT_MS } = this.#options
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(0, '127.0.0.1', resolve)
    })
    this.#timer = setTimeout(() => this.fail(new Error(TIMED_OUT)), timeoutMs).unref()
    const registration = await registerDesktopOAuth(address, this.#origin, fetcher)
    // Time can run out during registration. The server is closed by then, so the page must not be
    // opened with its port.
    if (this.isFinished) throw new Error(TIMED_OUT)
    // Callbacks are accepted from here on. Earlier ones get a 410.
    this.#registration = registration
    const url = new URL(registration.endpoints.authorization)
    url.search = new URLSearchParams({
      response_type: 'code',
      client_id: registration.oauth.clientId,
      redirect_uri: registration.redirectUri,
      scope: registration.oauth.scope,
      state: this.#state,
      code_challenge: createHash('sha256').update(this.#verifier).digest('base64url'),
      code_challenge_method: 'S256',
    }).toString()
    return url.href
  }

  fail(error: unknown): void {
    this.#settle(() => this.#outcome.reject(error))
  }

  get #origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  async #handleRequest({ method, url = '', headers }: IncomingMessage): Promise<[status: number, text: string]> {
    // Comes first because a closed server has no address, and reading the origin would throw. A
    // connection that is still open can send a request after the close.
    if (!this.#server.listening) return [410, UNAVAILABLE]
    const origin = this.#origin
    if (`http://${headers.host}` !== origin || method !== 'GET' || url.length > MAX_URL_LENGTH)
      return [404, 'Not found.']
    const target = URL.parse(url, origin)
    if (!target) return [400, 'Invalid request.']
    if (target.origin !== origin || target.pathname !== CALLBACK_PATH) return [404, 'Not found.']
    const registration = this.#registration
    if (!registration || this.#isCodeUsed || this.isFinished) return [410, UNAVAILABLE]
    const [state, ...more] = target.searchParams.getAll('state')
    // A wrong or repeated state leaves the attempt open, so a stray request can't end it before
    // the real callback arrives.
    if (more.length > 0 || !same(state, this.#state))
      return [400, 'This sign-in could not be verified. Return to Tavro.']
    // Set before the exchange is awaited, so that a second callback in the meantime gets a 410 and
    // the code isn't exchanged twice.
    this.#isCodeUsed = true
    try {
      const code = readCode(target.searchParams, registration)
      return await this.#complete(registration, code)
    } catch (error) {
      const { message } = error as Error
      this.fail(error)
      return [400, message]
    }
  }

  async #complete(registration: DesktopRegistration, code: string): Promise<[status: number, text: string]> {
    const answer = { registration, code, verifier: this.#verifier, signal: this.#endController.signal }
    const value = await this.#options.complete(answer).catch(() => {
      throw new Error('Sign-in could not finish. Return to Tavro and try again.')
    })
    // The attempt can be cancelled or time out during the exchange. Its promise is already
    // rejected then, and the value is dropped.
    if (this.isFinished) return [410, UNAVAILABLE]
    this.#settle(() => this.#outcome.resolve(value))
    return [200, 'Authorization complete. Return to Tavro to finish signing in.']
  }

  #settle(settle: () => void): void {
    if (this.isFinished) return
    this.#isCodeUsed = true
    clearTimeout(this.#timer)
    this.#endController.abort()
    this.#server.close()
    this.#server.closeIdleConnections()
    // The answer to the browser is written only after settling, so connections in use get a short
    // time to deliver it.
    setTimeout(() => this.#server.closeAllConnections(), CLOSE_DELAY_MS)
    settle()
  }
}

/**
 * Returns the authorization code from the query of the callback. Throws if the sign-in failed or the query is invalid.
 */
function readCode(answer: URLSearchParams, { issuer, requireIssuer }: DesktopRegistration): string {
  if (answer.has('error')) throw new Error('Sign-in was cancelled or rejected. Return to Tavro.')
  const [code = '', ...more] = answer.getAll('code')
  if (more.length > 0 || !code || code.length > MAX_CODE_LENGTH || /[\p{Cc} ]/u.test(code))
    throw new Error('The sign-in response was invalid. Return to Tavro.')
  const issuers = answer.getAll('iss')
  // Without `iss`, the answer passes unless the server announced that it sends one. A single `iss`
  // must match the metadata exactly, including a final slash, and two of them fail even if they
  // are equal.
  const isIssuerValid = issuers.length === 0 ? !requireIssuer : issuers.length === 1 && issuers[0] === issuer
  if (!isIssuerValid) throw new Error('The sign-in issuer did not match. Return to Tavro.')
  return code
}
