import { isDeepStrictEqual } from 'node:util'
import type { AppContext } from '../app-context.ts'
import { connectionCookie, cookie, setCookie } from '../http/cookies.ts'
import { csrf, originCheck } from '../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../http/route.ts'
import { isSameUser } from '../http/same-user.ts'
import { hasCurrentForm, toStoredDiscovery } from '../jmap/discovery.ts'
import { Failure } from '../lib/failure.ts'
import type { SignInSession } from '../session-types.ts'
import { publicSession } from './public-session.ts'

export const sessionRoutes: Route[] = [
  get('api/session', [], async (exchange) => {
    await refreshDiscovery(exchange)
    return publicSession(exchange.app, exchange.session)
  }),
  get('api/connections', [], ({ app, request }) => ({
    items: app.sessions.connections(request).map(({ session }) => publicSession(app, session)),
  })),
  post('api/logout', [originCheck, csrf('Reload before signing out.')], ({ app, response, signIn }) => {
    app.sessions.forget(signIn.id, 'signed-out')
    setCookie(response, cookie(app.config, connectionCookie(app.config, signIn.selector), '', 0))
    return { signedOut: true }
  }),
]

/** Reads the session resource again if the page requests it, or if it was stored by an earlier version. */
async function refreshDiscovery({ app, session, query }: SignedInExchange): Promise<void> {
  const outdated = !hasCurrentForm(session.jmap)
  if (!outdated && query.get('refresh') !== '1') return
  try {
    const fresh = await app.sessions.discover(session.server, await app.sessions.authorization(session))
    if (isDeepStrictEqual(toStoredDiscovery(session.jmap), toStoredDiscovery(fresh))) return
    const { username, primaryAccountId } = session.jmap
    // The object itself must stay the same, since `perSignIn` values depend on it.
    Object.assign(session.jmap, fresh)
    app.sessions.persist(session)
    if (username && fresh.username && primaryAccountId === fresh.primaryAccountId) keepFiles(app, session, username)
  } catch (error) {
    // The sign-in remains valid while the mail server is unavailable or busy.
    const isTemporary = error instanceof Failure && (error.status >= 500 || error.status === 429)
    if (outdated || !isTemporary) throw error
  }
}

/** Lets a user keep templates, for example, whose name on the mail server has changed from `previousName`. */
function keepFiles({ features, sessions }: AppContext, { server, jmap }: SignInSession, previousName: string): void {
  if (jmap.username.toLowerCase() === previousName.toLowerCase()) return
  for (const store of features.flatMap(({ scopeStores = [] }) => scopeStores))
    for (const id of Object.keys(jmap.accountCapabilities))
      store.move([server.sessionUrl, previousName, id], [server.sessionUrl, jmap.username, id])
  // Pages that are open in other browsers need the files as well.
  const previous = { server, jmap: { ...jmap, username: previousName } }
  for (const other of [...sessions.values()].filter((session) => isSameUser(session, previous))) {
    other.jmap.username = jmap.username
    sessions.persist(other)
  }
}
