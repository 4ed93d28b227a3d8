import type { MailMessage } from '../../api/message.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './load-mail.ts'
import type { BulkKind } from './mail-controller.ts'
import { needsArchive } from './rights.ts'

/**
 * Creates a missing archive folder in each account, then runs the work. If no folder is missing, the work starts
 * synchronously, so that its changes are shown immediately.
 */
export async function withArchive<T>(
  core: StoreCore,
  kind: BulkKind,
  messages: MailMessage[],
  work: () => Promise<T>,
): Promise<T> {
  if (kind !== 'archive' || !messages.some((message) => needsArchive(core, message))) return work()
  // On slow connections, people archive the next message before the folder exists.
  const creation = core.archiveCreation.catch(() => {}).then(() => createArchives(core, messages))
  core.archiveCreation = creation
  await creation
  return work()
}

async function createArchives(core: StoreCore, messages: MailMessage[]): Promise<void> {
  const withoutArchive = messages.filter((message) => needsArchive(core, message))
  if (withoutArchive.length === 0) return
  for (const originKey of new Set(withoutArchive.map(({ origin }) => origin?.key)))
    await core.source.manageMailbox?.({ kind: 'create', name: 'Archive', parentId: null, role: 'archive', originKey })
  await refreshMailboxes(core)
}
