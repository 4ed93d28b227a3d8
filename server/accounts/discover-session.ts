import type { ServerEntry } from '../config-types.ts'
import { findAccessibleAccounts } from '../jmap/accessible-accounts.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { isCyrus, type JmapDiscovery, parseSession } from '../jmap/discovery.ts'
import { type Fetcher, fetchJson } from '../jmap/protocol.ts'
import type { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { completeFolders } from './complete-folders.ts'

/** Errors that occur if the configured `sessionUrl` is wrong. */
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
    logWrongSessionUrl(server, error)
    throw error
  }
}

/** Users only see that the mail server is unavailable. The operator may have to correct the `sessionUrl`. */
function logWrongSessionUrl({ id, kind, sessionUrl }: ServerEntry, error: unknown): void {
  const { code = '', upstreamStatus = 0 } = error as Partial<Failure>
  if (kind === 'imap' || !WRONG_URL_CODES.includes(code) || upstreamStatus >= 500) return
  const problem = upstreamStatus ? `responds with status ${upstreamStatus}` : 'does not return a JMAP session'
  logOncePerMinute(`${id} ${problem}`, `The sessionUrl of server "${id}", ${sessionUrl}, ${problem}.`)
}
