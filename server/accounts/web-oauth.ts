import { createHash } from 'node:crypto'
import type { ServerEntry } from '../config-types.ts'
import { connectionCookie, cookie, cookies, setCookie } from '../http/cookies.ts'
import { body, limitSignIns, originCheck } from '../http/guards.ts'
import { type Exchange, type PublicRoute, publicGet, publicPost } from '../http/route.ts'
import { same, token } from '../http/tokens.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { Failure } from '../lib/failure.ts'
import type { SignInSession } from '../session-types.ts'
import { addingConnection } from './adding-connection.ts'
import { serverById } from './configured-server.ts'
import { exchangeToken, metadata, type OAuthEndpoints, oauthSettings, oauthTokens } from './oauth.ts'
import type { ParentSignIn } from './sessions.ts'

const MAX_PENDING = 10_000
const LIFETIME_SECONDS = 600
const MAX_CODES = 3

interface PendingSignIn {
  server: ServerEntry
  endpoints: OAuthEndpoints
  verifier: string
  /** The secret in the cookie of the browser that started the attempt. */
  binding: string
  parent?: ParentSignIn
  remember: boolean
  /** The codes with which the browser has returned. Each can be used only once. */
  codes: string[]
  /** The sessions that these codes have created. */
  sessions: SignInSession[]
}

/** Sign-ins that continue on the page of the authorization server, by their `state` parameter. */
export class PendingSignIns {
  readonly #now: () => number
  /** If there are too many, the oldest are dropped, so that others can still sign in. */
  readonly #pending = new ExpiringCache<PendingSignIn>({ lifetimeMs: LIFETIME_SECONDS * 1000, maxSize: MAX_PENDING })

  constructor(now: () => number) {
    this.#now = now
  }

  add(attempt: PendingSignIn): string {
    const state = token()
    this.#pending.set(state, attempt, this.#now())
    return state
  }

  /** Returns the pending sign-in to the browser that started it. Can be called only once for each code. */
  take(state: string | null, binding: string | undefined, code: string): PendingSignIn {
    const attempt = this.#pending.get(state ?? '', this.#now())
    if (
      !attempt ||
      !same(binding, attempt.binding) ||
      attempt.codes.includes(code) ||
      attempt.codes.length === MAX_CODES
    )
      throw new Failure(400, 'OAUTH_STATE', 'Sign-in could not be verified. Return to Tavro and try again.')
    attempt.codes.push(code)
    return attempt
  }

  /** Returns the sessions of a sign-in that has already succeeded. */
  sessions(state: string | null): SignInSession[] {
    return this.#pending.get(state ?? '', this.#now())?.sessions ?? []
  }
}

export function webOAuthRoutes(pending: PendingSignIns): PublicRoute[] {
  return [
    publicPost('api/oauth/start', [originCheck, body()], (exchange) => start(exchange, pending)),
    publicGet('api/oauth/callback', [], (exchange) => callback(exchange, pending)),
  ]
}

async function start(exchange: Exchange, pending: PendingSignIns) {
  const { app, response, body } = exchange
  const server = serverById(app, body.serverId)
  limitSignIns(exchange)
  const { clientId, scope } = oauthSettings(server)
  const parent = addingConnection(exchange, body)
  const endpoints = await metadata(server, app.fetcher)
  const [verifier, binding] = [token(), token()]
  const remember = body.remember === true
  const state = pending.add({ server, endpoints, verifier, binding, parent, remember, codes: [], sessions: [] })
  const url = new URL(endpoints.authorization)
  url.search = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri(exchange),
    scope,
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
  }).toString()
  setCookie(response, cookie(app.config, bindingCookie(exchange), binding, LIFETIME_SECONDS))
  return { url: url.href }
}

async function callback(exchange: Exchange, pending: PendingSignIns): Promise<void> {
  const { app, request, response, query } = exchange
  const [state, code] = [query.get('state'), query.get('code') ?? '']
  // Stalwart's page continues as soon as a one-time password is complete. People who then press Enter return twice, also
  // while the first code is still being checked, and the first response may never arrive.
  const created = pending.sessions(state)
  const previous = app.sessions.connections(request).find(({ session }) => created.includes(session))
  if (previous) return openPage(exchange, previous.session)
  const attempt = pending.take(state, cookies(request).get(bindingCookie(exchange)), code)
  const { server, endpoints, verifier, remember, parent } = attempt
  if (query.has('error') || !code)
    throw new Failure(401, 'OAUTH_CANCELLED', 'Sign-in was cancelled or rejected. Return to Tavro to try again.')
  const issuer = query.get('iss')
  if (issuer === null ? endpoints.sendsIssuer : issuer !== oauthSettings(server).issuer)
    throw new Failure(400, 'OAUTH_ISSUER', 'Sign-in issuer did not match.')
  const tokenResponse = await exchangeToken(
    server,
    endpoints.token,
    {
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri(exchange),
    },
    app.fetcher,
  )
  const auth = oauthTokens(tokenResponse, app.now())
  const jmap = await app.sessions.discover(server, `Bearer ${auth.access}`)
  const session = app.sessions.establish(request, response, { server, jmap, auth, remember, parent })
  attempt.sessions.push(session)
  setCookie(response, cookie(app.config, bindingCookie(exchange), '', 0))
  openPage(exchange, session)
}

function openPage({ app, response }: Exchange, { connectionId }: SignInSession): void {
  response.writeHead(303, { location: `${app.config.publicUrl}?connectionId=${connectionId}` }).end()
}

function bindingCookie({ app }: Exchange): string {
  return `${connectionCookie(app.config)}_oauth`
}

function redirectUri({ app }: Exchange): string {
  return `${app.config.publicUrl}api/oauth/callback`
}
