import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { CORE } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import { fetchJson, REQUEST_TIMEOUT_MS, type RequestLimits } from './protocol.ts'
import { queueRequest } from './request-queue.ts'

/** For requests with several calls. The page gives up after 25 seconds. */
const BATCH_TIMEOUT_MS = 24_000

export interface MethodCall extends RequestLimits {
  method: string
  accountId: string
  args?: JsonObject
  /** The capabilities in addition to the core. */
  using: string[]
  callId: string
}

export type MethodOutcome =
  | { kind: 'response'; args: JsonObject }
  | { kind: 'error'; type: string }
  /** The response is missing, or belongs to another method or account. */
  | { kind: 'unexpected' }

/** Sends a request with one or more method calls. Returns the server's `methodResponses`. */
export async function postMethods(
  connection: JmapConnection,
  using: string[],
  methodCalls: [string, JsonObject, string][],
  { limit, timeout = methodCalls.length > 1 ? BATCH_TIMEOUT_MS : REQUEST_TIMEOUT_MS }: RequestLimits = {},
): Promise<unknown[]> {
  const { server, session, fetcher } = connection
  const response = await queueRequest(connection, (authorization) =>
    fetchJson(
      server,
      session.apiUrl,
      {
        method: 'POST',
        headers: { authorization, 'content-type': 'application/json' },
        body: JSON.stringify({ using: [CORE, ...using], methodCalls }),
      },
      fetcher,
      { limit, timeout },
    ),
  )
  return isObject(response) && Array.isArray(response.methodResponses) ? response.methodResponses : []
}

/** Calls one method. Throws only if the request fails. The errors of the method itself are returned. */
export async function callMethod(connection: JmapConnection, call: MethodCall): Promise<MethodOutcome> {
  const { method, accountId, args, using, callId, limit, timeout } = call
  const responses = await postMethods(connection, using, [[method, { ...args, accountId }, callId]], { limit, timeout })
  return methodOutcome(responses, method, accountId, callId)
}

/** Finds the outcome of a call in the `methodResponses`. If there are several with its id, the first one counts. */
export function methodOutcome(responses: unknown[], method: string, accountId: string, callId: string): MethodOutcome {
  const invocation = responses.find((response) => Array.isArray(response) && response[2] === callId)
  if (!Array.isArray(invocation)) return { kind: 'unexpected' }
  const [name, args] = invocation
  if (name === method && isObject(args) && args.accountId === accountId) return { kind: 'response', args }
  if (name === 'error' && isObject(args)) return { kind: 'error', type: String(args.type) }
  return { kind: 'unexpected' }
}
