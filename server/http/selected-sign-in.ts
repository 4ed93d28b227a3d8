import type { AppContext } from '../app-context.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { Failure } from '../lib/failure.ts'
import type { SelectedSignIn, SignInSession } from '../session-types.ts'
import type { Exchange } from './route.ts'
import { connectionVersion, same } from './tokens.ts'

const SELECTOR = /^(default|[\w-]{22})$/
/** When the page starts, it doesn't know yet which sign-ins exist. */
const INITIAL_PATHS = new Set(['api/session', 'api/connections'])

/** Finds the sign-in that a request is for. */
export function selected({ request, query, path, app }: Exchange): SelectedSignIn {
  const requested = query.get('connectionId')
  if (requested !== null && !SELECTOR.test(requested))
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose a signed-in connection.')
  const signIns = app.sessions.connections(request)
  const signIn =
    signIns.find(({ selector }) => selector === (requested ?? 'default')) ??
    (requested === null && INITIAL_PATHS.has(path) ? signIns[0] : undefined)
  if (!signIn) throw new Failure(401, 'SESSION_EXPIRED', 'Sign in to connect your mailbox.')
  const version = query.get('connectionVersion')
  if (version !== null && !same(version, connectionVersion(signIn.session)))
    throw new Failure(409, 'CONNECTION_CHANGED', 'This connection signed in again. Reopen it from account settings.')
  return signIn
}

/** Creates the access to the mail server of a sign-in, for one request or stream. */
export function createConnection({ sessions, fetcher }: AppContext, session: SignInSession): JmapConnection {
  return new JmapConnection(session.server, session.jmap, () => sessions.authorization(session), fetcher)
}
