import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/** Folders that can be read while others wait. */
const FEW = 10
const AT_ONCE = 3

/** Reads something in each folder, in several at once. Where they are many, nobody else has to wait meanwhile. */
export async function inFolders<Folder>(
  mailbox: MailboxConnection,
  folders: readonly Folder[],
  read: (mailbox: MailboxConnection, folder: Folder, index: number) => Promise<void>,
): Promise<void> {
  const way = folders.length > FEW ? mailbox.aside() : mailbox
  const waiting = folders.entries()
  const readNext = async () => {
    for (const [index, folder] of waiting) await read(way, folder, index)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, readNext))
}
