import type { AppContext } from '../app-context.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { Failure } from '../lib/failure.ts'
import type { SelectedConnection, SignInSession } from '../session-types.ts'
import type { Exchange } from './route.ts'
import { connectionVersion, same } from './tokens.ts'

const SELECTOR = /^(default|[\w-]{22})$/
/** When the page starts, it doesn't know yet which connections exist. */
const INITIAL_PATHS = new Set(['api/session', 'api/connections'])

/** Finds the signed-in connection that a request is for. */
export function selected({ request, query, path, app }: Exchange): SelectedConnection {
  const requested = query.get('connectionId')
  if (requested !== null && !SELECTOR.test(requested))
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose a signed-in connection.')
  const connections = app.sessions.connections(request)
  const connection =
    connections.find(({ selector }) => selector === (requested ?? 'default')) ??
    (requested === null && INITIAL_PATHS.has(path) ? connections[0] : undefined)
  if (!connection) throw new Failure(401, 'SESSION_EXPIRED', 'Sign in to connect your mailbox.')
  const version = query.get('connectionVersion')
  if (version !== null && !same(version, connectionVersion(connection.session)))
    throw new Failure(409, 'CONNECTION_CHANGED', 'This connection signed in again. Reopen it from account settings.')
  return connection
}

/** Creates the access to the mail server of a sign-in, for one request or stream. */
export function mailServerFor({ sessions, fetcher }: AppContext, session: SignInSession): JmapConnection {
  return new JmapConnection(session.server, session.jmap, () => sessions.authorization(session), fetcher)
}
