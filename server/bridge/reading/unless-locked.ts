import { BridgeError } from '../bridge-error.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'

/**
 * Reads something in a folder. Returns undefined if the server refuses to open it: colleagues can let the user see a
 * folder, but not read it. Dovecot and Cyrus also report the STATUS of these.
 */
export async function unlessLocked<T>(
  mailbox: MailboxConnection,
  path: string,
  read: () => Promise<T>,
): Promise<T | undefined> {
  try {
    return await read()
  } catch (error) {
    if (isRejected(error) && (await mailbox.select(path).then(() => false, isRejected))) return undefined
    throw error
  }
}

export function isRejected(error: unknown): boolean {
  return error instanceof BridgeError && error.kind === 'rejected'
}
