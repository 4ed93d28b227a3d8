import type { FolderEntry } from './mailbox-connection.ts'

/** What the names of folders begin with that are there for a moment only, and that nobody is to see. */
export const CLAIM = 'tavro-sending-'

export function isClaim({ name }: Pick<FolderEntry, 'name'>): boolean {
  return name.startsWith(CLAIM)
}
