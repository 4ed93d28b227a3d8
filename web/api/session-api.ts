/*
 * Binds typed request helpers to one session. Each call gets the session's connection id and
 * version in its query, and `post` also passes on the session's CSRF token. `action` is a thin
 * layer over `post`.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import { connectionApi, type Parameters, withParameters } from './request.ts'

/** The routes that send an action for an account. */
export type ActionRoute = {
  /**
   * A route whose body lacks `accountId` or `action` maps to never, which vanishes from the union
   * when the mapped type is indexed below.
   */
  [Route in keyof ApiRequests]: ApiRequests[Route] extends { accountId: string; action: unknown } ? Route : never
}[keyof ApiRequests]

/** Returns functions that call the routes of a sign-in. */
export function sessionApi(session: PublicSession) {
  const connection = connectionApi(session.connectionId, session.connectionVersion)
  const get = <Route extends keyof ApiResponses>(route: Route, parameters: Parameters, signal?: AbortSignal) =>
    connection.api<Route>(withParameters(route, parameters), { signal })
  const post = <Route extends keyof ApiRequests>(
    route: Route,
    body: ApiRequests[Route],
    signal?: AbortSignal,
    timeoutMs?: number,
  ) => connection.post<Route>(route, body, session.csrf, signal, timeoutMs)
  // Takes the route first, so the returned function needs only an account and a payload typed for
  // that route.
  const action = <Route extends ActionRoute>(route: Route) => {
    return (accountId: string, payload: ApiRequests[Route]['action']) =>
      post(route, { accountId, action: payload } as ApiRequests[Route])
  }
  return { connection, get, post, action }
}
