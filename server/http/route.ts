import type { IncomingMessage, ServerResponse } from 'node:http'
import type { JsonObject } from '../../shared/json.ts'
import type { SignInSession } from '../accounts/session-types.ts'
import type { AppContext } from '../app-context.ts'
import type { ServiceArguments } from '../jmap/connection.ts'

/** One request on its way to a reply, with what the application keeps between requests. */
export interface Exchange {
  request: IncomingMessage
  response: ServerResponse
  query: URLSearchParams
  /** The path below the base, without a leading "/". */
  path: string
  app: AppContext
  /** The JSON object that the `body` guard has read; empty before. */
  body: JsonObject
}

/** A request of a signed-in connection. */
export interface SignedInExchange extends Exchange {
  connection: SelectedConnection
  session: SignInSession
  service: ServiceArguments
}

export interface SelectedConnection {
  /** The session id from the cookie. */
  id: string
  /** "default", or the 22 characters that name an added connection. */
  selector: string
  session: SignInSession
}

/** Checks or prepares a request; throws to refuse it. A function that it gives back runs when the route ends, however it ends. */
export type Guard<E extends Exchange = Exchange> = (exchange: E) => unknown

/** Gives the JSON of a 200 reply, or nothing when it has replied itself. */
export type Handler<E extends Exchange> = (exchange: E) => unknown

export interface Route<E extends Exchange = SignedInExchange> {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** The exact path below the base, or with a final "*" everything that begins so. */
  path: string
  /** In the order in which they answer. */
  guards: Guard<E>[]
  handler: Handler<E>
}

export type PublicRoute = Route<Exchange>

export function read(path: string, guards: Guard<SignedInExchange>[], handler: Handler<SignedInExchange>): Route {
  return { method: 'GET', path, guards, handler }
}

export function write(path: string, guards: Guard<SignedInExchange>[], handler: Handler<SignedInExchange>): Route {
  return { method: 'POST', path, guards, handler }
}
