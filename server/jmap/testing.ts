import type { MailServer } from '../../mailserver/server.ts'
import type { ServerEntry } from '../config-types.ts'
import type { ServiceArguments } from './connection.ts'
import { parseSession } from './discovery.ts'
import { basicAuthorization, fetchJson } from './protocol.ts'

export interface TestUser {
  login: string
  password: string
}

/** What a service of a user of the development mail server is constructed with. */
export async function serviceFor(
  mail: MailServer,
  { login, password }: TestUser,
  settings: Partial<ServerEntry> = {},
): Promise<ServiceArguments> {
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
  const authorization = basicAuthorization(login, password)
  const session = parseSession(entry, await fetchJson(entry, entry.sessionUrl, { headers: { authorization } }))
  return [entry, session, async () => authorization, fetch]
}
