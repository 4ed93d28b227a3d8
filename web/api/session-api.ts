import type { PublicSession } from '../../shared/accounts/session.ts'
import type { Answers, Requests } from '../../shared/answers.ts'
import { connectionApi, type Parameters, withParameters } from './request.ts'

/** The routes that do something to an account. */
export type ActionRoute = {
  [Route in keyof Requests]: Requests[Route] extends { accountId: string; action: unknown } ? Route : never
}[keyof Requests]

/** How the groups of a sign-in's routes are called. */
export function sessionApi(session: PublicSession) {
  const connection = connectionApi(session.connectionId, session.connectionVersion)
  const get = <Route extends keyof Answers>(route: Route, parameters: Parameters, signal?: AbortSignal) =>
    connection.api<Route>(withParameters(route, parameters), { signal })
  const post = <Route extends keyof Requests>(
    route: Route,
    body: Requests[Route],
    signal?: AbortSignal,
    timeoutMs?: number,
  ) => connection.post<Route>(route, body, session.csrf, signal, timeoutMs)
  const action = <Route extends ActionRoute>(route: Route) => {
    return (accountId: string, wanted: Requests[Route]['action']) =>
      post(route, { accountId, action: wanted } as Requests[Route])
  }
  return { connection, get, post, action }
}
