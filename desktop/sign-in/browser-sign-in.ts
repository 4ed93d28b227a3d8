import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { isSameSecret, createToken } from '../../server/http/tokens.ts'
import type { Fetcher } from '../../server/jmap/protocol.ts'
import { type DesktopRegistration, registerDesktopOAuth } from './registration.ts'

const LIFE = 600_000
const LISTENER_TIMEOUT = 10_000
const LAST_ANSWERS = 100
const LONGEST_TARGET = 8192
const LONGEST_CODE = 4096
const CALLBACK = '/desktop/oauth/callback'

const HEADERS = {
  'content-type': 'text/plain; charset=utf-8',
  'cache-control': 'no-store',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
  'content-security-policy': "default-src 'none'; frame-ancestors 'none'; base-uri 'none'",
  connection: 'close',
}

const TIMED_OUT = 'Sign-in timed out. Try again in Tavro.'
const GONE = 'This sign-in is no longer available. Return to Tavro.'

interface BrowserSignInOptions<Value> {
  address: string
  /** Opens an address in the system's browser. */
  open(url: string): void
  /** Turns the code into what the attempt gives. */
  complete(answer: {
    registration: DesktopRegistration
    code: string
    verifier: string
    signal: AbortSignal
  }): Promise<Value>
  fetcher: Fetcher
  timeoutMs?: number
}

/** Signs in on the mail server's own page in the system's browser, which comes back to a listener on this computer. */
export async function browserSignIn<Value>(options: BrowserSignInOptions<Value>) {
  const attempt = new Attempt(options)
  try {
    const url = await attempt.begin()
    options.open(url)
    // A sign-in that the browser remembers can be done before this is.
    if (attempt.finished) await attempt.result
    return { result: attempt.result, cancel: () => attempt.fail(new Error('Sign-in was cancelled.')) }
  } catch (error) {
    attempt.fail(error)
    throw error
  }
}

class Attempt<Value> {
  readonly #options: BrowserSignInOptions<Value>
  readonly #state = createToken()
  readonly #verifier = createToken()
  readonly #ended = new AbortController()
  readonly #outcome = Promise.withResolvers<Value>()
  readonly #server: Server
  #registration?: DesktopRegistration
  #consumed = false
  #timer?: NodeJS.Timeout

  constructor(options: BrowserSignInOptions<Value>) {
    this.#options = options
    // Nobody has it in hand before the browser was opened.
    this.result.catch(() => {})
    const timeouts = { headersTimeout: LISTENER_TIMEOUT, requestTimeout: LISTENER_TIMEOUT }
    this.#server = createServer(timeouts, async (request, response) => {
      const [status, text] = await this.#answer(request)
      response.writeHead(status, HEADERS).end(text)
    })
  }

  get result(): Promise<Value> {
    return this.#outcome.promise
  }

  get finished(): boolean {
    return this.#ended.signal.aborted
  }

  /** Gives the address of the sign-in page. */
  async begin(): Promise<string> {
    const { address, fetcher, timeoutMs = LIFE } = this.#options
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(0, '127.0.0.1', resolve)
    })
    this.#timer = setTimeout(() => this.fail(new Error(TIMED_OUT)), timeoutMs).unref()
    const registration = await registerDesktopOAuth(address, this.#origin, fetcher)
    if (this.finished) throw new Error(TIMED_OUT)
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

  async #answer({ method, url = '', headers }: IncomingMessage): Promise<[status: number, text: string]> {
    if (!this.#server.listening) return [410, GONE]
    const origin = this.#origin
    if (`http://${headers.host}` !== origin || method !== 'GET' || url.length > LONGEST_TARGET)
      return [404, 'Not found.']
    const target = URL.parse(url, origin)
    if (!target) return [400, 'Invalid request.']
    if (target.origin !== origin || target.pathname !== CALLBACK) return [404, 'Not found.']
    const registration = this.#registration
    if (!registration || this.#consumed || this.finished) return [410, GONE]
    const [state, ...more] = target.searchParams.getAll('state')
    if (more.length > 0 || !isSameSecret(state, this.#state))
      return [400, 'This sign-in could not be verified. Return to Tavro.']
    this.#consumed = true
    try {
      const code = codeIn(target.searchParams, registration)
      return await this.#complete(registration, code)
    } catch (error) {
      const { message } = error as Error
      this.fail(error)
      return [400, message]
    }
  }

  async #complete(registration: DesktopRegistration, code: string): Promise<[status: number, text: string]> {
    const answer = { registration, code, verifier: this.#verifier, signal: this.#ended.signal }
    const value = await this.#options.complete(answer).catch(() => {
      throw new Error('Sign-in could not finish. Return to Tavro and try again.')
    })
    if (this.finished) return [410, GONE]
    this.#settle(() => this.#outcome.resolve(value))
    return [200, 'Authorization complete. Return to Tavro to finish signing in.']
  }

  #settle(tell: () => void): void {
    if (this.finished) return
    this.#consumed = true
    clearTimeout(this.#timer)
    this.#ended.abort()
    this.#server.close()
    this.#server.closeIdleConnections()
    setTimeout(() => this.#server.closeAllConnections(), LAST_ANSWERS)
    tell()
  }
}

/** What the browser has brought, if it is what this attempt waits for. */
function codeIn(answer: URLSearchParams, { issuer, requireIssuer }: DesktopRegistration): string {
  if (answer.has('error')) throw new Error('Sign-in was cancelled or rejected. Return to Tavro.')
  const [code = '', ...more] = answer.getAll('code')
  if (more.length > 0 || !code || code.length > LONGEST_CODE || /[\p{Cc} ]/u.test(code))
    throw new Error('The sign-in response was invalid. Return to Tavro.')
  const issuers = answer.getAll('iss')
  const isNamedRightly = issuers.length === 0 ? !requireIssuer : issuers.length === 1 && issuers[0] === issuer
  if (!isNamedRightly) throw new Error('The sign-in issuer did not match. Return to Tavro.')
  return code
}
