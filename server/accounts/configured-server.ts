/*
 * Finds a configured mail server by strict comparison, so an id of another type fails like an
 * unknown one.
 */
import type { AppContext } from '../app-context.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'

export function serverById(app: AppContext, id: unknown): ServerEntry {
  const server = app.config.servers.find((entry) => entry.id === id)
  if (!server) throw new Failure(400, 'UNKNOWN_SERVER', 'Choose a configured mail server.')
  return server
}
