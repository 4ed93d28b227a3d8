/*
 * Builds connections for tests. connectionFor fetches the session from a running development
 * server, and withChanges derives variants from such a connection without signing in again.
 */
import type { MailServer } from '../../mailserver/server.ts'
import type { ServerEntry } from '../config-types.ts'
import { JmapConnection } from './connection.ts'
import { type JmapDiscovery, parseSession } from './discovery.ts'
import { basicAuthorization, type Fetcher, fetchJson } from './protocol.ts'

export interface TestUser {
  login: string
  password: string
}

/** Signs a user in to the development mail server. */
export async function connectionFor(
  mail: MailServer,
  { login, password }: TestUser,
  settings: Partial<ServerEntry> = {},
): Promise<JmapConnection> {
  // The given settings are spread last, so a test can override any of these defaults.
  const entry: ServerEntry = {
    id: 'mail',
    sessionUrl: `${mail.url}/jmap/session`,
    allowedOrigins: [mail.url],
    allowLoopbackHttp: true,
    password: true,
    drafts: true,
    mailActions: true,
    sending: true,
    ...settings,
  }
  // The same header fetches the session and is then returned for every later request, so it
  // doesn't change during a test.
  const authorization = basicAuthorization(login, password)
  const session = parseSession(entry, await fetchJson(entry, entry.sessionUrl, { headers: { authorization } }))
  return new JmapConnection(entry, session, async () => authorization, fetch)
}

/** Copies a connection with other server settings, another session resource or another fetcher. */
export function withChanges(
  { server, session, authorization, fetcher }: JmapConnection,
  change: { settings?: Partial<ServerEntry>; session?: JmapDiscovery; fetcher?: Fetcher },
): JmapConnection {
  // Settings are merged one by one, while a session or fetcher replaces the old one entirely. The
  // given connection stays as it was.
  return new JmapConnection(
    { ...server, ...change.settings },
    change.session ?? session,
    authorization,
    change.fetcher ?? fetcher,
  )
}
