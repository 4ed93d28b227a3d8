import type { ServerEntry } from '../config-types.ts'
import { findAccessibleAccounts } from '../jmap/accessible-accounts.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { isCyrus, type JmapDiscovery, parseSession } from '../jmap/discovery.ts'
import { type Fetcher, fetchJson } from '../jmap/protocol.ts'
import type { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { completeFolders } from './complete-folders.ts'

/** Errors that occur if a configured address is wrong. */
const WRONG_URL_CODES = ['UPSTREAM_ERROR', 'INVALID_RESPONSE', 'EMPTY_RESPONSE', 'MAIL_UNAVAILABLE', 'REDIRECT_LOOP']

/** Reads the mail server's session resource. */
export async function discoverSession(
  server: ServerEntry,
  authorization: string,
  fetcher: Fetcher,
): Promise<JmapDiscovery> {
  const options = { headers: { authorization } }
  try {
    let url = server.sessionUrl
    const resource = await fetchJson(server, url, options, (target, init) => {
      url = target
      return fetcher(target, init)
    })
    const jmap = parseSession(server, resource, url)
    const connection = new JmapConnection(server, jmap, async () => authorization, fetcher)
    // If this fails, the page shows that folders are missing.
    if (server.drafts && isCyrus(jmap)) await completeFolders(connection).catch(() => {})
    return { ...jmap, ...(await findAccessibleAccounts(connection)) }
  } catch (error) {
    if (server.kind !== 'imap') logWrongUrl(server, 'sessionUrl', server.sessionUrl, error)
    throw error
  }
}

/** Users only see that the mail server is unavailable. The operator may have to correct the address in the settings. */
export function logWrongUrl({ id }: ServerEntry, setting: 'sessionUrl' | 'metadataUrl', url: string, error: unknown) {
  const { code = '', upstreamStatus = 0 } = error as Partial<Failure>
  if (!WRONG_URL_CODES.includes(code) || upstreamStatus >= 500) return
  const content = setting === 'sessionUrl' ? 'a JMAP session' : 'OAuth metadata'
  const problem = upstreamStatus ? `responds with status ${upstreamStatus}` : `does not return ${content}`
  logOncePerMinute(`${id} ${setting} ${problem}`, `The ${setting} of server "${id}", ${url}, ${problem}.`)
}
