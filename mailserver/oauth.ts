/*
 * Answers the requests of an OAuth sign-in with authorization codes and keeps its state in memory,
 * so a restart forgets clients, codes and tokens. The login page turns a correct password into a
 * code, and the token endpoint exchanges that code for an access token and a refresh token. Both
 * login requests go through the same query check first, because the later steps read the query
 * without checking it again. Expiry is tested against the store's clock at lookup.
 */
import { createHash, randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { isObject } from '../shared/lib/json.ts'
import type { Faults } from './faults.ts'
import { json, type Reply, readBody, redirect, reply } from './http.ts'
import type { Account } from './store/account.ts'
import type { Store } from './store/store.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const SCOPES = [
  'openid',
  'offline_access',
  ...['mail', 'contacts', 'calendars'].map((name) => `urn:ietf:params:oauth:scope:${name}`),
]

interface Grant {
  user: Account
  clientId: string
  scope: string
  expiresAt: number
}

/**
 * A grant that waits to be redeemed. The token request must repeat the same redirect address, and
 * its verifier must fit the challenge. A null challenge means that the sign-in sent none, and then
 * no verifier is needed.
 */
interface Code extends Grant {
  redirectUri: string
  challenge: string | null
}

/** Signs users in with OAuth: metadata, client registration, the sign-in page and the tokens. */
export class OAuth {
  /**
   * Base address for the metadata and the `iss` parameter. It must be assigned before requests are
   * answered, or the endpoints would be announced as bare paths such as `/login`.
   */
  url = ''
  readonly #store: Store
  readonly #faults: Faults
  /**
   * Redirect addresses by client id. A client that never registered has no entry, yet it can sign
   * in if its id lacks the `swc1.` prefix.
   */
  readonly #clients = new Map<string, string[]>()
  readonly #codes = new Map<string, Code>()
  readonly #accessTokens = new Map<string, Grant>()
  readonly #refreshTokens = new Map<string, Grant>()

  constructor(store: Store, faults: Faults) {
    this.#store = store
    this.#faults = faults
  }

  /** Handles requests for its own paths. Returns undefined for others. */
  async handle(request: IncomingMessage, url: URL): Promise<Reply | undefined> {
    const route = `${request.method} ${url.pathname}`
    switch (route) {
      case 'GET /.well-known/oauth-authorization-server':
      case 'GET /.well-known/openid-configuration':
        return publicJson(this.#serverMetadata())
      case 'GET /.well-known/oauth-protected-resource':
        return publicJson({
          resource: this.url,
          authorization_servers: [this.url],
          scopes_supported: SCOPES,
          bearer_methods_supported: ['header'],
        })
      case 'POST /auth/register':
        return this.#register(await readText(request))
      case 'GET /login':
        return this.#authorizationError(url.searchParams) ?? signInPage('')
      case 'POST /login':
        return this.#authorizationError(url.searchParams) ?? this.#signIn(url.searchParams, await readForm(request))
      case 'POST /auth/token': {
        const parameters = await readForm(request)
        return await this.#faults.around(['token'], () => this.#token(parameters))
      }
      default:
        return undefined
    }
  }

  /** Returns the user of an access token while it is valid. */
  tokenOwner(token: string): Account | undefined {
    return this.#findValid(this.#accessTokens, token)?.user
  }

  #serverMetadata() {
    return {
      issuer: this.url,
      authorization_endpoint: `${this.url}/login`,
      token_endpoint: `${this.url}/auth/token`,
      registration_endpoint: `${this.url}/auth/register`,
      scopes_supported: SCOPES,
      response_types_supported: ['code'],
      grant_types_supported: ['authorization_code', 'refresh_token'],
      token_endpoint_auth_methods_supported: ['none', 'client_secret_post', 'client_secret_basic'],
      code_challenge_methods_supported: ['S256'],
      authorization_response_iss_parameter_supported: true,
    }
  }

  #register(body: string): Reply {
    // A body that is not JSON becomes undefined here and ends in the same
    // `invalid_client_metadata` reply as JSON that is not an object.
    const metadata = parseJson(body)
    const uris = isObject(metadata) ? metadata.redirect_uris : undefined
    if (!isObject(metadata) || !Array.isArray(uris) || uris.length === 0) return errorReply('invalid_client_metadata')
    if (!uris.every(isRedirectUri)) return errorReply('invalid_redirect_uri')
    const method = metadata.token_endpoint_auth_method ?? 'none'
    if (method !== 'none') return errorReply('invalid_client_metadata')
    const clientId = `swc1.${createSecret()}`
    this.#clients.set(clientId, uris)
    // The later keys win over the spread, so a `client_id` sent in the body cannot replace the new
    // one.
    return json(201, { ...metadata, token_endpoint_auth_method: method, client_id: clientId })
  }

  /** Returns the reply to an invalid authorization request. It redirects only to an address that the client may use. */
  #authorizationError(query: URLSearchParams): Reply | undefined {
    const clientId = query.get('client_id') ?? ''
    const redirectUri = query.get('redirect_uri') ?? ''
    const registered = this.#clients.get(clientId)
    // A registered client is held to its own list. Others may use any address that has an
    // acceptable form.
    const isAllowed = registered
      ? registered.some((uri) => isSameRedirect(uri, redirectUri))
      : isRedirectUri(redirectUri)
    // Answered directly and not by a redirect, since the address is not established as one that
    // the client may use. Ids with the `swc1.` prefix come from `#register`, so one without an
    // entry is refused, for example after a restart.
    if (clientId === '' || (clientId.startsWith('swc1.') && !registered) || !isAllowed) {
      return reply(400, 'Unknown application.', { 'content-type': 'text/plain; charset=utf-8' })
    }
    const usesChallenge = query.get('code_challenge_method') === 'S256' && query.has('code_challenge')
    if (query.get('response_type') !== 'code')
      return this.#redirectToClient(query, { error: 'unsupported_response_type' })
    // Registered clients must send an S256 challenge. For others it is optional.
    if (registered && !usesChallenge) return this.#redirectToClient(query, { error: 'invalid_request' })
    return undefined
  }

  /**
   * Must run after `#authorizationError` has returned undefined. That check guarantees that
   * `client_id` and `redirect_uri` are present, which the assertions below rely on.
   */
  #signIn(query: URLSearchParams, form: URLSearchParams): Reply {
    const user = this.#store.findByLogin(form.get('login') ?? '')
    // For an unknown login the left side is undefined, while a missing password field gives null.
    // These are not strictly equal, so an unknown login fails in either case and `user!` below
    // holds.
    if (user?.password !== form.get('password')) return signInPage('Wrong address or password.')
    const code = createSecret()
    this.#codes.set(code, {
      user: user!,
      clientId: query.get('client_id')!,
      redirectUri: query.get('redirect_uri')!,
      challenge: query.get('code_challenge'),
      scope: query.get('scope') ?? SCOPES.join(' '),
      expiresAt: this.#store.clock.now() + 10 * MINUTE,
    })
    return this.#redirectToClient(query, { code })
  }

  #redirectToClient(query: URLSearchParams, parameters: Record<string, string>): Reply {
    const target = new URL(query.get('redirect_uri')!)
    const state = query.get('state')
    for (const [name, value] of Object.entries({
      ...parameters,
      ...(state === null ? {} : { state }),
      iss: this.url,
    })) {
      // `set` keeps the other query parameters of the redirect address and replaces one of the
      // same name instead of adding a second.
      target.searchParams.set(name, value)
    }
    return redirect(302, target.href)
  }

  #token(parameters: URLSearchParams): Reply {
    const grantType = parameters.get('grant_type')
    if (grantType === 'authorization_code') return this.#redeem(parameters)
    if (grantType === 'refresh_token') return this.#refresh(parameters)
    return errorReply('unsupported_grant_type')
  }

  #redeem(parameters: URLSearchParams): Reply {
    const codeText = parameters.get('code') ?? ''
    const code = this.#findValid(this.#codes, codeText)
    // Deleted before the checks below, so a code is good for one attempt. A wrong client id or
    // verifier uses it up as well.
    this.#codes.delete(codeText)
    if (!code) return errorReply('access_denied')
    const isSameClient = code.clientId === parameters.get('client_id')
    if (!isSameClient || code.redirectUri !== parameters.get('redirect_uri')) return errorReply('invalid_client')
    const verifierHash = createHash('sha256').update(parameters.get('code_verifier') ?? '')
    // An S256 challenge is the SHA-256 hash of the verifier in base64url, so the hash is compared
    // in that encoding.
    if (code.challenge !== null && verifierHash.digest('base64url') !== code.challenge)
      return errorReply('invalid_grant')
    return this.#issueTokens(code, this.#createRefreshToken(code))
  }

  #refresh(parameters: URLSearchParams): Reply {
    const token = parameters.get('refresh_token') ?? ''
    const grant = this.#findValid(this.#refreshTokens, token)
    const { refreshTokens } = this.#faults.switches
    if (!grant || refreshTokens === 'refused') return errorReply('invalid_grant')
    // Comes before the deletion below, so a request with another client's id does not use up the
    // token.
    if (grant.clientId !== parameters.get('client_id')) return errorReply('invalid_client')
    if (refreshTokens === 'rotated') this.#refreshTokens.delete(token)
    // A token lasts 30 days. Used on day 10 it has 20 days left, and the reply brings no new one.
    // From day 26 on at most 4 are left, and the reply carries a fresh token. Unless tokens are
    // rotated, the old one stays valid until its own expiry.
    const expiresSoon = grant.expiresAt - this.#store.clock.now() <= 4 * DAY
    return this.#issueTokens(
      grant,
      refreshTokens === 'rotated' || expiresSoon ? this.#createRefreshToken(grant) : undefined,
    )
  }

  /**
   * Also receives a `Code` from `#redeem`. Picking the fields keeps its redirect address and
   * challenge out of the stored grant. The 30 days count from now, not from the sign-in.
   */
  #createRefreshToken({ user, clientId, scope }: Grant): string {
    const token = createSecret()
    this.#refreshTokens.set(token, { user, clientId, scope, expiresAt: this.#store.clock.now() + 30 * DAY })
    return token
  }

  /**
   * Without a refresh token the key is left out of the response, and the client goes on using the
   * one it has.
   */
  #issueTokens({ user, clientId, scope }: Grant, refreshToken: string | undefined): Reply {
    const token = createSecret()
    const seconds = this.#faults.switches.accessTokenSeconds
    this.#accessTokens.set(token, { user, clientId, scope, expiresAt: this.#store.clock.now() + seconds * 1000 })
    const response = { access_token: token, token_type: 'bearer', expires_in: seconds, scope }
    return json(200, refreshToken ? { ...response, refresh_token: refreshToken } : response, {
      'cache-control': 'no-store',
    })
  }

  /**
   * An entry that expires exactly now already counts as expired. Expired entries are passed over,
   * not removed.
   */
  #findValid<Entry extends { expiresAt: number }>(
    entries: ReadonlyMap<string, Entry>,
    token: string,
  ): Entry | undefined {
    const entry = entries.get(token)
    return entry && entry.expiresAt > this.#store.clock.now() ? entry : undefined
  }
}

const createSecret = () => randomBytes(24).toString('base64url')
const publicJson = (value: unknown) => json(200, value, { 'access-control-allow-origin': '*' })
const errorReply = (error: string) => json(400, { error })

async function readText(request: IncomingMessage): Promise<string> {
  return (await readBody(request, 100_000, 'maxSizeRequest')).toString()
}

async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  return new URLSearchParams(await readText(request))
}

function parseJson(body: string): unknown {
  try {
    return JSON.parse(body)
  } catch {
    return undefined
  }
}

const LOOPBACK = ['127.0.0.1', '[::1]']

/** Whether a browser may be redirected to an address: an HTTPS page, a loopback IP address or an app's own scheme. */
function isRedirectUri(uri: unknown): uri is string {
  // The text itself is searched for `#`, because a bare one at the end leaves `URL.hash` empty.
  if (typeof uri !== 'string' || !URL.canParse(uri) || uri.includes('#')) return false
  const { protocol, hostname } = new URL(uri)
  if (protocol === 'http:') return LOOPBACK.includes(hostname)
  // An app's scheme needs a dot, as in `com.example.app:`. Schemes such as `javascript:` and
  // `data:` have none and fail.
  return protocol === 'https:' || /^[a-z][a-z0-9-]*(\.[a-z0-9-]+)+:$/.test(protocol)
}

/** Whether an address is the registered one. On loopback addresses the port may differ (RFC 8252, section 7.3). */
function isSameRedirect(registered: string, requested: string): boolean {
  if (registered === requested) return true
  if (!isRedirectUri(requested) || !LOOPBACK.includes(new URL(registered).hostname)) return false
  const withoutPort = (uri: string) => Object.assign(new URL(uri), { port: '' }).href
  return new URL(registered).protocol === 'http:' && withoutPort(registered) === withoutPort(requested)
}

/**
 * The form has no `action`, so the browser posts to the current address and the authorization
 * query reaches `POST /login` unchanged. `error` goes into the HTML as it is, so it must be fixed
 * text, as it is in both callers.
 */
function signInPage(error: string): Reply {
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in to your mail server</title>
<style>
  body { font: 1rem system-ui; max-width: 20rem; margin: 15vh auto; padding: 0 1rem }
  label, input, button { display: block; width: 100%; box-sizing: border-box; font: inherit }
  input, button { padding: .5rem; margin: .25rem 0 1rem }
</style>
<h1>Sign in</h1>
<form method="post">
  ${error && `<p role="alert">${error}</p>`}
  <label>Mail address <input name="login" autocomplete="username" required autofocus></label>
  <label>Password <input name="password" type="password" autocomplete="current-password" required></label>
  <button>Sign in</button>
</form>
</html>`
  return reply(error ? 401 : 200, html, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
}
