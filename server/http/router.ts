/*
 * Turns each request into one response, tried in this order: health check, redirect to the base
 * path, public route, static file, route for a signed-in user. The route tables, page policy and
 * start versions are computed once, when the handler is created. A matched route runs its guards,
 * then its handler, then the functions that the guards returned. Errors thrown on the way end in
 * one place, which writes the error response and, for a 401 from a selected sign-in, also signs
 * that browser out.
 */
import type { RequestListener, ServerResponse } from 'node:http'
import type { AppContext } from '../app-context.ts'
import { runForUser, waitForUserTurn } from '../lib/concurrency.ts'
import { Failure } from '../lib/failure.ts'
import type { SelectedSignIn } from '../session-types.ts'
import { connectionCookie, cookie, setCookie } from './cookies.ts'
import { logError } from './log-error.ts'
import { json, sendError } from './response.ts'
import type { Exchange, Route } from './route.ts'
import { pagePolicy, setSecurityHeaders } from './security-headers.ts'
import { createConnection, selected } from './selected-sign-in.ts'
import { notFound, pageVersion, serveStatic } from './static-files.ts'
import { token } from './tokens.ts'

/** Returns the function that handles all requests. */
export function createRequestHandler(app: AppContext): RequestListener {
  const publicRoutes = app.features.flatMap((feature) => feature.publicRoutes ?? [])
  const routes = app.features.flatMap((feature) => feature.routes ?? [])
  const policy = pagePolicy(app.features.flatMap((feature) => feature.framedOrigins ?? []))
  // The page version is read here, before any request, so that a later change of the files on disk
  // can be noticed.
  const started: StartVersions = { id: token(), page: pageVersion(app.staticDir) }
  return async (request, response) => {
    setSecurityHeaders(response, policy, app.config.secure)
    // Declared outside the try block for the catch below. It stays undefined until a sign-in was
    // found, so a 401 from the lookup itself signs nobody out.
    let signIn: SelectedSignIn | undefined
    try {
      prune(app)
      const url = URL.parse(request.url ?? '/', app.config.origin)
      if (!url) throw notFound()
      // Many monitoring services send HEAD.
      if (url.pathname === '/healthz' && ['GET', 'HEAD'].includes(request.method!))
        return json(response, 200, health(app))
      // People leave out the slash at the end of an address. Only nginx adds it by itself.
      if (`${url.pathname}/` === app.config.base)
        return void response.writeHead(302, { location: app.config.publicUrl }).end()
      if (!url.pathname.startsWith(app.config.base)) throw notFound()
      // With the base "/mail/", "/mail/api/session" becomes "api/session", the form in which
      // routes declare their paths.
      const path = url.pathname.slice(app.config.base.length)
      if (path.startsWith('api/')) setVersionHeaders(response, app, started)
      const exchange: Exchange = { request, response, query: url.searchParams, path, app, body: {} }
      const open = findRoute(publicRoutes, exchange)
      // The await matters: a promise returned without it would reject outside this try block, and
      // the client would get no error response.
      if (open) return await runRoute(open, exchange)
      if (!path.startsWith('api/')) return serveStatic(exchange)
      signIn = selected(exchange)
      await runSignedIn(routes, exchange, signIn)
    } catch (error) {
      sendFailure(app, response, error, signIn)
    }
  }
}

interface StartVersions {
  id: string
  /** The version of the page when the server started. It works with this version of the server. */
  page: string | undefined
}

/** Sets headers by which an open page recognizes that the server was updated or restarted. */
function setVersionHeaders(response: ServerResponse, { staticDir }: AppContext, started: StartVersions): void {
  response.setHeader('x-tavro-start', started.id)
  // Read again for each API request. If the server started with page A and the disk now has B, the
  // headers name B as the page and A as the fitting one.
  const version = pageVersion(staticDir)
  if (version) response.setHeader('x-tavro-page', version)
  if (started.page && started.page !== version) response.setHeader('x-tavro-fitting-page', started.page)
}

function prune({ features }: AppContext): void {
  for (const feature of features) feature.prune?.()
}

function health({ config }: AppContext) {
  const offers = (feature: 'mailActions' | 'drafts') => config.servers.some((server) => server[feature] === true)
  // The modes are ranked: a single server with mail actions decides the result, even if others
  // only offer drafts.
  const mode = offers('mailActions') ? 'organization-preview' : offers('drafts') ? 'draft-preview' : 'read-only'
  return { status: 'ok', mode }
}

async function runSignedIn(routes: Route[], exchange: Exchange, signIn: SelectedSignIn): Promise<void> {
  const { app, request } = exchange
  const route = findRoute(routes, exchange)
  // Compares paths literally, so a route ending in "*" doesn't count. A GET for a path that only
  // has a POST route gets 405, a GET for an unknown path 404, and any other method without a route
  // 405.
  const isKnown = routes.some(({ path }) => path === exchange.path)
  if (!route && (isKnown || request.method !== 'GET'))
    throw new Failure(405, 'READ_ONLY', 'This build only reads mail.')
  if (!route) throw notFound()
  const { session } = signIn
  const signedIn = { ...exchange, signIn, session, connection: createConnection(app, session) }
  await runForUser(session, async () => {
    // Comes before the guards, so a request that is still waiting holds nothing that a guard would
    // have to release.
    await waitForUserTurn()
    await runRoute(route, signedIn)
  })
}

function findRoute<E extends Exchange>(table: Route<E>[], { request, path }: Exchange): Route<E> | undefined {
  return table.find(
    (route) =>
      (route.method === 'any' || route.method === request.method) &&
      (route.path.endsWith('*') ? path.startsWith(route.path.slice(0, -1)) : path === route.path),
  )
}

async function runRoute<E extends Exchange>(route: Route<E>, exchange: E): Promise<void> {
  const releases: (() => void)[] = []
  try {
    for (const guard of route.guards) {
      // Guards run one after the other, since later ones may need what earlier ones put on the
      // exchange. If one throws, only those before it are released, so it must clean up after
      // itself.
      const release = await guard(exchange)
      if (typeof release === 'function') releases.push(release as () => void)
    }
    const value = await route.handler(exchange)
    // Undefined means that the handler has sent the response itself. Null would still be sent as
    // JSON.
    if (value !== undefined) json(exchange.response, 200, value)
  } finally {
    // Last in, first out, also after a failure. A release function must not throw, as the
    // remaining ones would be skipped.
    for (const release of releases.reverse()) release()
  }
}

function sendFailure(app: AppContext, response: ServerResponse, error: unknown, signIn?: SelectedSignIn): void {
  logError(error)
  // Close the connection, so that an incomplete download doesn't look complete.
  if (response.headersSent) return void response.destroy()
  // Unexpected errors reach the client only as a general message. Their details stay in the log.
  let failure =
    error instanceof Failure ? error : new Failure(500, 'INTERNAL_ERROR', 'The request could not be completed.')
  if (failure.code === 'RANGE_NOT_SATISFIABLE' && failure.size !== undefined)
    response.setHeader('content-range', `bytes */${failure.size}`)
  if (failure.retryAfter !== undefined) response.setHeader('retry-after', failure.retryAfter)
  // If the sign-in can't be removed, the client gets 503 instead of 401, because the sign-in may
  // still be stored.
  if (failure.status === 401 && signIn && !signOut(app, response, signIn))
    failure = new Failure(503, 'SESSION_STORAGE', 'Sign-in storage is unavailable. Try again shortly.')
  void sendError(response, failure.status, { code: failure.code, message: failure.message })
}

/** Removes a sign-in that the mail server no longer accepts. Returns false if that can't be saved. */
function signOut(app: AppContext, response: ServerResponse, { id, selector }: SelectedSignIn): boolean {
  // Has to be asked before the removal. If the sign-in was already gone, the cookie is left alone.
  const existed = app.sessions.get(id) !== undefined
  try {
    app.sessions.forget(id, 'refused')
  } catch {
    return false
  }
  if (existed) setCookie(response, cookie(app.config, connectionCookie(app.config, selector), '', 0))
  return true
}
