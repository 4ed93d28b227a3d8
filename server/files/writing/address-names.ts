import { idsIn } from '../../jmap/responses.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { sendDavRequest } from '../../jmap/dav-request.ts'
import { discardBody } from '../../jmap/protocol.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { FilesJmap } from '../files-jmap.ts'

/** Milliseconds. Nobody waits long for a name. */
const PATIENCE = 3000
const KEPT = 60 * 60_000
const ANSWER = 'answer'

const answers = perSignIn(() => new ExpiringCache<Promise<boolean>>({ lifetimeMs: KEPT }))

/** Whether WebDAV programs find items here only under names as addresses have them. */
export function keepsAddresses({ connection }: FilesJmap): Promise<boolean> {
  const { session, isStalwart } = connection
  if (!isStalwart) return Promise.resolve(false)
  const memory = answers(session)
  const known = memory.get(ANSWER)
  if (known) return known
  const asked = readsAddresses(connection).then(
    (reads) => !reads,
    () => true,
  )
  memory.set(ANSWER, asked)
  return asked
}

/**
 * The main mail server takes names from addresses as they stand there. Nothing tells whether a later version reads them: that
 * finds an item also where all letters of its address are numbers.
 */
async function readsAddresses(connection: JmapConnection): Promise<boolean> {
  const own = connection.session.fileAccounts.find(({ personal }) => personal)
  if (!own) return false
  const files = new FilesJmap(connection, own.id)
  const [id] = idsIn(
    await files.call('FileNode/query', { filter: { isTopLevel: true }, limit: 1 }),
    'The server returned an invalid file list.',
  )
  const name = id && (await files.get([id])).tree.find(id)?.name
  if (typeof name !== 'string') return false
  const owner = own.name.includes('@') ? own.name : connection.session.username
  const numbers = Buffer.from(name).toString('hex').replace(/../g, '%$&')
  const path = `/dav/file/${encodeURIComponent(owner)}/${numbers}`
  const response = await sendDavRequest(connection, 'PROPFIND', path, { headers: { depth: '0' }, timeout: PATIENCE })
  discardBody(response)
  return response.status === 207
}
