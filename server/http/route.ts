import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Answers, Requests } from '../../shared/answers.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { AppContext } from '../app-context.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import type { SelectedConnection, SignInSession } from '../session-types.ts'
import type { Transfer } from './transfers.ts'

/** One request on its way to a reply, with what the application keeps between requests. */
export interface Exchange<Body = JsonObject> {
  request: IncomingMessage
  response: ServerResponse
  query: URLSearchParams
  /** The path below the base, without a leading "/". */
  path: string
  app: AppContext
  /** The JSON object that the `body` guard has read; empty before. */
  body: Body
}

/** A request of a signed-in connection. */
export interface SignedInExchange<Body = JsonObject> extends Exchange<Body> {
  connection: SelectedConnection
  session: SignInSession
  /** The way to the connection's mail server, for which services are made. */
  mailServer: JmapConnection
  /** The place of its file, once a gate has let that in. */
  transfer?: Transfer
}

/** Checks or prepares a request; throws to refuse it. A function that it gives back runs when the route ends, however it ends. */
export type Guard<E extends Exchange = Exchange> = (exchange: E) => unknown

/** Gives the JSON of a 200 reply, or nothing when it replies itself, as with a file. */
type Handler<E, Answer> = (exchange: E) => [Answer] extends [undefined] ? Promise<void> : Answer | Promise<Answer>

export interface Route<E extends Exchange = SignedInExchange> {
  /** With "any", the route answers also those that it does not know. */
  method: 'GET' | 'POST' | 'PUT' | 'DELETE' | 'any'
  /** The exact path below the base, or with a final "*" everything that begins so. */
  path: string
  /** In the order in which they answer. */
  guards: Guard<E>[]
  handler(exchange: E): unknown
}

export type PublicRoute = Route<Exchange>

/** What a request should hold, before anybody has checked it. */
type Unchecked<T> = { [Field in keyof T]?: unknown }
type Sent<Name> = Name extends keyof Requests ? Unchecked<Requests[Name]> : JsonObject

export function read<Name extends keyof Answers>(
  path: `api/${Name}`,
  guards: Guard<SignedInExchange>[],
  handler: Handler<SignedInExchange, Answers[Name]>,
): Route {
  return { method: 'GET', path, guards, handler }
}

export function write<Name extends keyof Answers>(
  path: `api/${Name}`,
  guards: Guard<SignedInExchange>[],
  handler: Handler<SignedInExchange<Sent<Name>>, Answers[Name]>,
): Route {
  return { method: 'POST', path, guards, handler }
}

export function publicRead<Name extends keyof Answers>(
  path: `api/${Name}`,
  guards: Guard[],
  handler: Handler<Exchange, Answers[Name]>,
): PublicRoute {
  return { method: 'GET', path, guards, handler }
}

export function publicWrite<Name extends keyof Answers>(
  path: `api/${Name}`,
  guards: Guard[],
  handler: Handler<Exchange<Sent<Name>>, Answers[Name]>,
): PublicRoute {
  return { method: 'POST', path, guards, handler }
}
