import type { IncomingMessage, ServerResponse } from 'node:http'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { AppContext } from '../app-context.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import type { SelectedSignIn, SignInSession } from '../session-types.ts'
import type { Transfer } from './transfers.ts'

/** A request and its response, with everything that guards and handlers need. */
export interface Exchange<Body = JsonObject> {
  request: IncomingMessage
  response: ServerResponse
  query: URLSearchParams
  /** Relative to the base path of the application, without a leading "/". */
  path: string
  app: AppContext
  /** The JSON of the request, once the `body` guard has read it. */
  body: Body
}

/** A request of a signed-in user. */
export interface SignedInExchange<Body = JsonObject> extends Exchange<Body> {
  /** The browser's sign-in. */
  signIn: SelectedSignIn
  session: SignInSession
  /** For services that use the mail server. */
  connection: JmapConnection
  /** Set by the guards for file transfers. */
  transfer?: Transfer
}

/**
 * Checks or prepares a request before the handler is called. It throws to reject the request, and may return a function
 * to call when the response is complete or has failed.
 */
export type Guard<E extends Exchange = Exchange> = (exchange: E) => unknown

/** Returns the JSON for the response. Handlers that send a file or a stream themselves return undefined. */
type Handler<E, Answer> = (exchange: E) => [Answer] extends [undefined] ? Promise<void> : Answer | Promise<Answer>

export interface Route<E extends Exchange = SignedInExchange> {
  /** "any" is for routes that handle all methods themselves, unsupported ones included. */
  method: 'GET' | 'POST' | 'PUT' | 'DELETE' | 'any'
  /** Relative to the base path. With "*" at the end, it matches all paths that start like this. */
  path: string
  /** In the order in which they run. */
  guards: Guard<E>[]
  handler(exchange: E): unknown
}

export type PublicRoute = Route<Exchange>

/** The expected fields of a request, whose values haven't been checked yet. */
type Unchecked<T> = { [Field in keyof T]?: unknown }
type Sent<Name> = Name extends keyof ApiRequests ? Unchecked<ApiRequests[Name]> : JsonObject

export function get<Name extends keyof ApiResponses>(
  path: `api/${Name}`,
  guards: Guard<SignedInExchange>[],
  handler: Handler<SignedInExchange, ApiResponses[Name]>,
): Route {
  return { method: 'GET', path, guards, handler }
}

export function post<Name extends keyof ApiResponses>(
  path: `api/${Name}`,
  guards: Guard<SignedInExchange>[],
  handler: Handler<SignedInExchange<Sent<Name>>, ApiResponses[Name]>,
): Route {
  return { method: 'POST', path, guards, handler }
}

export function publicGet<Name extends keyof ApiResponses>(
  path: `api/${Name}`,
  guards: Guard[],
  handler: Handler<Exchange, ApiResponses[Name]>,
): PublicRoute {
  return { method: 'GET', path, guards, handler }
}

export function publicPost<Name extends keyof ApiResponses>(
  path: `api/${Name}`,
  guards: Guard[],
  handler: Handler<Exchange<Sent<Name>>, ApiResponses[Name]>,
): PublicRoute {
  return { method: 'POST', path, guards, handler }
}
