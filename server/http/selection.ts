import type { AppContext } from '../app-context.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { Failure } from '../lib/failure.ts'
import type { SelectedConnection, SignInSession } from '../session-types.ts'
import type { Exchange } from './route.ts'
import { connectionVersion, same } from './tokens.ts'

const SELECTOR = /^(default|[\w-]{22})$/
/** A page that has just started does not know yet which connections there are. */
const FIRST_READS = new Set(['api/session', 'api/connections'])

/** The connection that a request works on. */
export function selected({ request, query, path, app }: Exchange): SelectedConnection {
  const wanted = query.get('connectionId')
  if (wanted !== null && !SELECTOR.test(wanted))
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose a signed-in connection.')
  const live = app.sessions.connections(request)
  const connection =
    live.find(({ selector }) => selector === (wanted ?? 'default')) ??
    (wanted === null && FIRST_READS.has(path) ? live[0] : undefined)
  if (!connection) throw new Failure(401, 'SESSION_EXPIRED', 'Sign in to connect your mailbox.')
  const version = query.get('connectionVersion')
  if (version !== null && !same(version, connectionVersion(connection.session)))
    throw new Failure(409, 'CONNECTION_CHANGED', 'This connection signed in again. Reopen it from account settings.')
  return connection
}

/** The way to the mail server of a connection, for one request or stream. */
export function mailServerOf({ sessions, fetcher }: AppContext, session: SignInSession): JmapConnection {
  return new JmapConnection(session.server, session.jmap, () => sessions.authorization(session), fetcher)
}
