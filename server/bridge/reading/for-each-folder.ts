import { batches } from '../../jmap/ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/** Reading so few folders doesn't block other requests for long. */
const SMALL_COUNT = 10
const BATCH_SIZE = 100
const CONNECTION_COUNT = 3

/**
 * Reads something in each folder, in up to a hundred at the same time. If that takes long, extra connections are used,
 * so that other requests don't have to wait.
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
