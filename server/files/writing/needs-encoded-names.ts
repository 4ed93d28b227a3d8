import type { JmapConnection } from '../../jmap/connection.ts'
import { sendDavRequest } from '../../jmap/dav-request.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { discardBody } from '../../jmap/protocol.ts'
import { idsIn } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { FilesJmap } from '../files-jmap.ts'

/** Short, since users wait for it when they save a file. */
const TIMEOUT_MS = 3000
const LIFETIME_MS = 60 * 60_000
const CACHE_KEY = 'answer'

const cachedResults = perSignIn(() => new ExpiringCache<Promise<boolean>>({ lifetimeMs: LIFETIME_MS }))

/** Whether WebDAV programs only find items whose names are stored as they are in the URL. */
export function needsEncodedNames({ connection }: FilesJmap): Promise<boolean> {
  const { session, isStalwart } = connection
  if (!isStalwart) return Promise.resolve(false)
  const cache = cachedResults(session)
  const cached = cache.get(CACHE_KEY)
  if (cached) return cached
  const result = decodesUrls(connection).then(
    (supported) => !supported,
    () => true,
  )
  cache.set(CACHE_KEY, result)
  return result
}

/**
 * Stalwart doesn't decode the names in WebDAV URLs. A later version might, but doesn't announce it. This checks whether
 * it finds an item by a URL in which every character is encoded.
 */
async function decodesUrls(connection: JmapConnection): Promise<boolean> {
  const ownAccount = connection.session.fileAccounts.find(({ personal }) => personal)
  if (!ownAccount) return false
  const files = new FilesJmap(connection, ownAccount.id)
  const [id] = idsIn(
    await files.call('FileNode/query', { filter: { isTopLevel: true }, limit: 1 }),
    'The server returned an invalid file list.',
  )
  const name = id && (await files.get([id])).tree.find(id)?.name
  if (typeof name !== 'string') return false
  const owner = ownAccount.name.includes('@') ? ownAccount.name : connection.session.username
  const encodedName = Buffer.from(name).toString('hex').replace(/../g, '%$&')
  const path = `/dav/file/${encodeURIComponent(owner)}/${encodedName}`
  const response = await sendDavRequest(connection, 'PROPFIND', path, { headers: { depth: '0' }, timeout: TIMEOUT_MS })
  discardBody(response)
  return response.status === 207
}
