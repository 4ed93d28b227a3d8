import { isDeepStrictEqual } from 'node:util'
import { connectionCookie, formatCookie, setCookie } from '../http/cookies.ts'
import { csrf, originCheck } from '../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../http/route.ts'
import { hasCurrentForm, toStoredDiscovery } from '../jmap/discovery.ts'
import { Failure } from '../lib/failure.ts'
import { publicSession } from './public-session.ts'

export const sessionRoutes: Route[] = [
  get('api/session', [], async (exchange) => {
    await refreshDiscovery(exchange)
    return publicSession(exchange.app, exchange.session)
  }),
  get('api/connections', [], ({ app, request }) => ({
    items: app.sessions.connections(request).map(({ session }) => publicSession(app, session)),
  })),
  post('api/logout', [originCheck, csrf('Reload before signing out.')], ({ app, response, connection }) => {
    app.sessions.forget(connection.id, 'signed-out')
    setCookie(response, formatCookie(app.config, connectionCookie(app.config, connection.selector), '', 0))
    return { signedOut: true }
  }),
]

/** Reads the mail server's session resource again when asked, or when an older version saved this one. */
async function refreshDiscovery({ app, session, query }: SignedInExchange): Promise<void> {
  const outdated = !hasCurrentForm(session.jmap)
  if (!outdated && query.get('refresh') !== '1') return
  try {
    const fresh = await app.sessions.discover(session.server, await app.sessions.authorization(session))
    if (isDeepStrictEqual(toStoredDiscovery(session.jmap), toStoredDiscovery(fresh))) return
    // Into the same object: services key caches on it.
    Object.assign(session.jmap, fresh)
    app.sessions.persist(session)
  } catch (error) {
    // An outage of the mail server, or one that takes no more for now, does not end a sign-in that is still good.
    const passes = error instanceof Failure && (error.status >= 500 || error.status === 429)
    if (outdated || !passes) throw error
  }
}
