import type { MailMessage } from '../../api/message.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './loading.ts'
import type { BulkKind } from './record.ts'
import { lacksArchive } from './rights.ts'

/** Before mail is archived: makes the archive of each account that has none yet. */
export async function ensureArchive(core: StoreCore, kind: BulkKind, messages: MailMessage[]): Promise<void> {
  if (kind !== 'archive') return
  const lacking = messages.filter((message) => lacksArchive(core, message))
  if (lacking.length === 0) return
  for (const originKey of new Set(lacking.map(({ origin }) => origin?.key)))
    await core.source.manageMailbox?.({ kind: 'create', name: 'Archive', parentId: null, role: 'archive', originKey })
  await refreshMailboxes(core)
}
