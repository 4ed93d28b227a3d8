import { batches } from '../../jmap/ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/** Folders that can be read while others wait. */
const FEW = 10
const AT_ONCE = 100
const SIDE_BY_SIDE = 3

/**
 * Reads something in each folder, in many at once. Where they are many, or the server takes long over each, nobody else has
 * to wait meanwhile, and it does several side by side.
 */
export async function inFolders<Folder>(
  mailbox: MailboxConnection,
  folders: readonly Folder[],
  read: (mailbox: MailboxConnection, folder: Folder, index: number) => Promise<void>,
  takesLong = false,
): Promise<void> {
  const isAside = takesLong || folders.length > FEW
  const ways = Array.from({ length: isAside ? SIDE_BY_SIDE : 1 }, () => (isAside ? mailbox.aside() : mailbox))
  for (const some of batches([...folders.entries()], AT_ONCE))
    await Promise.all(some.map(([index, folder]) => read(ways[index % ways.length]!, folder, index)))
}
