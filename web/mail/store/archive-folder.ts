import type { MailMessage } from '../../api/message.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './loading.ts'
import type { BulkKind } from './record.ts'
import { lacksArchive } from './rights.ts'

/**
 * Makes the archive of each account that has none yet, then does the work. Where nothing has to be made, the work begins
 * at once: what it changes is shown before anything else happens.
 */
export async function withArchive<T>(
  core: StoreCore,
  kind: BulkKind,
  messages: MailMessage[],
  work: () => Promise<T>,
): Promise<T> {
  const lacking = kind === 'archive' ? messages.filter((message) => lacksArchive(core, message)) : []
  if (lacking.length === 0) return work()
  for (const originKey of new Set(lacking.map(({ origin }) => origin?.key)))
    await core.source.manageMailbox?.({ kind: 'create', name: 'Archive', parentId: null, role: 'archive', originKey })
  await refreshMailboxes(core)
  return work()
}
