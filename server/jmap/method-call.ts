import { type JsonObject, object } from '../../shared/lib/json.ts'
import { CORE } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import { type ByteLimits, fetchJson, REQUEST_TIMEOUT } from './protocol.ts'
import { inServerTurn } from './server-turns.ts'

/** Several calls may take longer than one, but nobody waits for more than 25 seconds. */
const LONG_REQUEST = 24_000

/** Its limits are for an answer that is not worth the usual wait, or larger than usual. */
export interface MethodCall extends ByteLimits {
  method: string
  accountId: string
  args?: JsonObject
  /** The capabilities beside the core. */
  using: string[]
  /** Names the caller, so that an answer to something else is never taken for its own. */
  callId: string
}

export type MethodOutcome =
  | { kind: 'answer'; args: JsonObject }
  | { kind: 'error'; type: string }
  /** No answer to this call: another method, another account, or nothing. */
  | { kind: 'foreign' }

/** Posts a request of one or more method calls and gives the server's `methodResponses`. */
export async function postMethods(
  connection: JmapConnection,
  using: string[],
  methodCalls: [string, JsonObject, string][],
  { limit, timeout = methodCalls.length > 1 ? LONG_REQUEST : REQUEST_TIMEOUT }: ByteLimits = {},
): Promise<unknown[]> {
  const { server, session, fetcher } = connection
  const reply = await inServerTurn(connection, (authorization) =>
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
  return object(reply) && Array.isArray(reply.methodResponses) ? reply.methodResponses : []
}

/** One method call. What goes wrong on the way is thrown; what the server answered is told apart. */
export async function callMethod(connection: JmapConnection, call: MethodCall): Promise<MethodOutcome> {
  const { method, accountId, args, using, callId, limit, timeout } = call
  const responses = await postMethods(connection, using, [[method, { ...args, accountId }, callId]], { limit, timeout })
  return methodOutcome(responses, method, accountId, callId)
}

/** What the responses say to one call: the first response with its call id counts. */
export function methodOutcome(responses: unknown[], method: string, accountId: string, callId: string): MethodOutcome {
  const entry = responses.find((response) => Array.isArray(response) && response[2] === callId)
  if (!Array.isArray(entry)) return { kind: 'foreign' }
  const [name, args] = entry
  if (name === method && object(args) && args.accountId === accountId) return { kind: 'answer', args }
  if (name === 'error' && object(args)) return { kind: 'error', type: String(args.type) }
  return { kind: 'foreign' }
}
