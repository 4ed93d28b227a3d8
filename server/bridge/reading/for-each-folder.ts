import { batches } from '../../jmap/ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/** Folders that can be read while others wait. */
const SMALL_COUNT = 10
const BATCH_SIZE = 100
const CONNECTION_COUNT = 3

/**
 * Reads something in each folder, in many at once. Where they are many, or the server takes long over each, nobody else has
 * to wait meanwhile, and it does several side by side.
 */
export async function forEachFolder<Folder>(
  mailbox: MailboxConnection,
  folders: readonly Folder[],
  read: (mailbox: MailboxConnection, folder: Folder, index: number) => Promise<void>,
  isSlow = false,
): Promise<void> {
  const isBackground = isSlow || folders.length > SMALL_COUNT
  const connections = Array.from({ length: isBackground ? CONNECTION_COUNT : 1 }, () =>
    isBackground ? mailbox.inBackground() : mailbox,
  )
  for (const batch of batches([...folders.entries()], BATCH_SIZE))
    await Promise.all(batch.map(([index, folder]) => read(connections[index % connections.length]!, folder, index)))
}
