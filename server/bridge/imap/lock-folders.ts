import type { FolderEntry } from './mailbox-connection.ts'

/** The prefix of folders that reserve a draft while it is sent. They exist only for a moment and are never shown. */
export const LOCK_PREFIX = 'tavro-sending-'

export function isLockFolder({ name }: Pick<FolderEntry, 'name'>): boolean {
  return name.startsWith(LOCK_PREFIX)
}
