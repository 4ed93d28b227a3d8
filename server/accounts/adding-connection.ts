import type { JsonObject } from '../../shared/lib/json.ts'
import type { Exchange } from '../http/route.ts'
import { selected } from '../http/select-connection.ts'
import { same } from '../http/tokens.ts'
import { Failure } from '../lib/failure.ts'
import type { ParentConnection } from './sessions.ts'

/**
 * Returns the connection to which a sign-in adds another one, or undefined if it doesn't add one. That needs the CSRF
 * token of the existing connection.
 */
export function addingConnection(exchange: Exchange, data: JsonObject): ParentConnection | undefined {
  if (data.addConnection !== true) return undefined
  const { id, selector, session } = selected(exchange)
  if (!same(exchange.request.headers['x-tavro-csrf'], session.csrf))
    throw new Failure(403, 'INVALID_CSRF', 'Reload before adding a connection.')
  return { id, selector }
}
