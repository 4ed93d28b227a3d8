import { batches } from '../../jmap/ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/** Folders that can be read while others wait. */
const FEW = 10
const AT_ONCE = 100

/** Reads something in each folder, in many at once. Where they are many, nobody else has to wait meanwhile. */
export async function inFolders<Folder>(
  mailbox: MailboxConnection,
  folders: readonly Folder[],
  read: (mailbox: MailboxConnection, folder: Folder, index: number) => Promise<void>,
): Promise<void> {
  const way = folders.length > FEW ? mailbox.aside() : mailbox
  for (const some of batches([...folders.entries()], AT_ONCE))
    await Promise.all(some.map(([index, folder]) => read(way, folder, index)))
}
