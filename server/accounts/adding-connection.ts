import type { JsonObject } from '../../shared/lib/json.ts'
import type { Exchange } from '../http/route.ts'
import { selected } from '../http/selected-sign-in.ts'
import { same } from '../http/tokens.ts'
import { Failure } from '../lib/failure.ts'
import type { ParentSignIn } from './sessions.ts'

/**
 * Returns the sign-in to which the user adds another one, or undefined if they don't add one. That needs the CSRF token
 * of the existing sign-in.
 */
export function addingConnection(exchange: Exchange, data: JsonObject): ParentSignIn | undefined {
  if (data.addConnection !== true) return undefined
  const { id, selector, session } = selected(exchange)
  if (!same(exchange.request.headers['x-tavro-csrf'], session.csrf))
    throw new Failure(403, 'INVALID_CSRF', 'Reload before adding a connection.')
  return { id, selector }
}
