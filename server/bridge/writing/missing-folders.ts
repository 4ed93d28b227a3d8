import type { Account } from '../account.ts'
import type { Role } from '../folders/folder-roles.ts'
import { lossOfProvider } from '../set-outcomes.ts'
import { removeLeftClaims } from './reserve.ts'

/** Without these nobody can write, send or throw away. The names give them their roles. */
const NEEDED: [Role, string][] = [
  ['drafts', 'Drafts'],
  ['sent', 'Sent'],
  ['trash', 'Trash'],
]

/** Some providers begin a mailbox with the Inbox alone. What they refuse to make stays missing, as the page then shows. */
export async function makeMissingFolders({ server, mailbox, folders }: Account): Promise<void> {
  if (!server.drafts) return
  try {
    const listing = await folders.current()
    removeLeftClaims(mailbox, listing.claims)
    const roles = new Set(Array.from(listing.folders.values(), ({ role }) => role))
    for (const [role, name] of NEEDED) if (!roles.has(role)) await make(listing.prefix + name)
  } catch {
    // Whoever needs the folders asks for them again, and is told.
  } finally {
    // What follows a sign-in is to see what other computers have written until then.
    folders.outdated()
  }

  async function make(path: string): Promise<void> {
    try {
      await mailbox.createFolder(path)
    } catch (error) {
      // It may have been made from another computer meanwhile.
      if (lossOfProvider(error)) throw error
    }
  }
}
