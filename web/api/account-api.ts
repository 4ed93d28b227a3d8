/*
 * Binds the request functions of a session to one mail account, so that callers name only a route
 * and its parameters. Reading goes through `path` and `get`, changes through `action` and `post`.
 * `post` is handed on as it is, so its callers supply the account themselves.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import { type ApiPath, type Parameters, withParameters } from './request.ts'
import { type ActionRoute, sessionApi } from './session-api.ts'

/** Returns functions that call the routes of one mail account. */
export function accountApi(session: PublicSession, accountId: string) {
  const { connection, post } = sessionApi(session)
  // The account comes first in the spread, so an `accountId` in `parameters` would replace it.
  const path = <Route extends keyof ApiResponses>(route: Route, parameters: Parameters = {}): ApiPath<Route> =>
    withParameters(route, { accountId, ...parameters })
  const get = <Route extends keyof ApiResponses>(
    route: Route,
    parameters: Parameters = {},
    signal?: AbortSignal,
    timeoutMs?: number,
  ) => connection.api<Route>(path(route, parameters), { signal, timeoutMs })
  const action = <Route extends ActionRoute>(route: Route) => {
    return (payload: ApiRequests[Route]['action']) => post(route, { accountId, action: payload } as ApiRequests[Route])
  }
  const read = <Route extends keyof ApiResponses>(route: Route) => {
    return (signal?: AbortSignal) => get(route, {}, signal)
  }
  return { connection, path, get, post, action, read }
}
