import type { Account } from '../account.ts'
import type { Role } from '../folders/folder-roles.ts'
import { providerFailure } from '../provider-errors.ts'
import { removeStaleLocks } from './reserve-drafts.ts'

/** Writing, sending and deleting require these folders. Their names determine their roles. */
export const REQUIRED_FOLDERS: [Role, string][] = [
  ['drafts', 'Drafts'],
  ['sent', 'Sent'],
  ['trash', 'Trash'],
]

/**
 * Creates missing folders, as some providers start with only an Inbox. If the provider refuses, the page shows that
 * they are missing.
 */
export async function createMissingFolders({ server, mailbox, folders }: Account): Promise<void> {
  if (!server.drafts) return
  try {
    const listing = await folders.current()
    removeStaleLocks(mailbox, listing.locks)
    const roles = new Set(Array.from(listing.folders.values(), ({ role }) => role))
    for (const [role, name] of REQUIRED_FOLDERS) if (!roles.has(role)) await create(listing.prefix + name)
  } catch {
    // The next request that needs the folders reads them again, and reports the error.
  } finally {
    // After a sign-in, the page has to see all changes that other computers have made.
    folders.invalidate()
  }

  async function create(path: string): Promise<void> {
    try {
      await mailbox.createFolder(path)
    } catch (error) {
      // Another computer may have created it at the same time.
      if (providerFailure(error)) throw error
    }
  }
}
