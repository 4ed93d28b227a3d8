import type { PublicSession } from '../../shared/accounts/session.ts'
import type { Answers, Requests } from '../../shared/answers.ts'
import { type ApiPath, type Parameters, withParameters } from './request.ts'
import { type ActionRoute, sessionApi } from './session-api.ts'

/** How the routes of one mail account are called. */
export function accountApi(session: PublicSession, accountId: string) {
  const { connection, post } = sessionApi(session)
  const path = <Route extends keyof Answers>(route: Route, parameters: Parameters = {}): ApiPath<Route> =>
    withParameters(route, { accountId, ...parameters })
  const get = <Route extends keyof Answers>(
    route: Route,
    parameters: Parameters = {},
    signal?: AbortSignal,
    timeoutMs?: number,
  ) => connection.api<Route>(path(route, parameters), { signal, timeoutMs })
  const action = <Route extends ActionRoute>(route: Route) => {
    return (wanted: Requests[Route]['action']) => post(route, { accountId, action: wanted } as Requests[Route])
  }
  const read = <Route extends keyof Answers>(route: Route) => {
    return (signal?: AbortSignal) => get(route, {}, signal)
  }
  return { connection, path, get, post, action, read }
}
