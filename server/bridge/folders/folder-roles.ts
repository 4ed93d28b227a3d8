import type { MailboxRights } from '../../../shared/mail/mail.ts'
import type { FolderEntry } from '../imap/mailbox-connection.ts'
import { USUAL_NAMES } from './usual-names.ts'

export type Role = 'inbox' | 'drafts' | 'sent' | 'trash' | 'junk' | 'archive' | 'all' | 'flagged' | 'important'

/** By the special use that a server states. */
const ROLES = new Map<string, Role>([
  ['\\inbox', 'inbox'],
  ['\\drafts', 'drafts'],
  ['\\sent', 'sent'],
  ['\\trash', 'trash'],
  ['\\junk', 'junk'],
  ['\\archive', 'archive'],
  ['\\all', 'all'],
  ['\\flagged', 'flagged'],
  ['\\important', 'important'],
])

const ORDER: (Role | null)[] = ['inbox', 'drafts', 'sent', 'archive', 'junk', 'trash', 'all', 'flagged', 'important']
const LAST_IN_ORDER = 20

/** Folders that the provider fills by itself, by what the messages are. */
export const COLLECTIONS: readonly (Role | null)[] = ['all', 'flagged', 'important']

type Named = Pick<FolderEntry, 'path' | 'delimiter' | 'flags' | 'specialUse'>

/** Each role goes to one folder at most, by path. What the server states wins over names. */
export function assignRoles(folders: readonly Named[]): Map<string, Role> {
  const roles = new Map<string, Role>()
  const taken = new Set<Role>()
  const claim = (folder: Named | undefined, role: Role) => {
    if (!folder || taken.has(role) || roles.has(folder.path)) return
    roles.set(folder.path, role)
    taken.add(role)
  }
  claim(
    folders.find(({ path }) => isInbox(path)),
    'inbox',
  )
  for (const folder of folders) {
    const role = statedRole(folder)
    if (role && role !== 'inbox') claim(folder, role)
  }
  const called = new Map<string, Named>()
  for (const folder of folders) for (const name of namesOf(folder)) if (!called.has(name)) called.set(name, folder)
  for (const [role, names] of USUAL_NAMES) for (const name of names) claim(called.get(name), role)
  return roles
}

export function isInbox(path: string): boolean {
  return path.toLowerCase() === 'inbox'
}

function statedRole({ specialUse, flags }: Named): Role | undefined {
  return [specialUse ?? '', ...flags].map((use) => ROLES.get(use.toLowerCase())).find((role) => role !== undefined)
}

/** Some servers keep every folder inside the Inbox. */
function namesOf({ path, delimiter }: Named): string[] {
  // Some programs write an accent as a character of its own.
  const lower = path.normalize().toLowerCase()
  const inbox = `inbox${delimiter}`
  return lower.startsWith(inbox) ? [lower, lower.slice(inbox.length)] : [lower]
}

export function sortOrder(role: Role | null): number {
  const position = ORDER.indexOf(role)
  return position < 0 ? LAST_IN_ORDER : position + 1
}

/** What may be done with a folder; one without a status cannot be opened. */
export function rights(folder: FolderEntry & { role: Role | null; virtual: boolean }): MailboxRights {
  const { path, delimiter, flags, role, virtual } = folder
  const selectable = folder.status !== undefined
  const isProviders = /^\[(gmail|google mail)\](\/|$)/i.test(path)
  const isFixed = role !== null || isProviders || virtual
  const mayHoldFolders = !Array.from(flags, (flag) => flag.toLowerCase()).includes('\\noinferiors')
  return {
    mayReadItems: selectable,
    // At Gmail, who puts a message among all mail archives it, or takes it out of the trash.
    mayAddItems: selectable && ((isProviders && role === 'all') || !COLLECTIONS.includes(role)),
    mayRemoveItems: selectable,
    maySetSeen: selectable,
    maySetKeywords: selectable,
    mayCreateChild: mayHoldFolders && !isProviders && delimiter !== '',
    mayRename: !isFixed,
    mayDelete: !isFixed,
    maySubmit: selectable,
  }
}
