import type { MailboxRights } from '../../../shared/mail/mail.ts'
import { romanianSpellings } from '../../lib/search-words.ts'
import type { FolderEntry } from '../imap/mailbox-connection.ts'
import { COMMON_FOLDER_NAMES } from './common-folder-names.ts'

export type Role = 'inbox' | 'drafts' | 'sent' | 'trash' | 'junk' | 'archive' | 'all' | 'flagged' | 'important'

/** By the special use that the server reports (RFC 6154). */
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
const DEFAULT_SORT_ORDER = 20

/** The provider fills these folders automatically. */
export const COLLECTION_ROLES: readonly (Role | null)[] = ['all', 'flagged', 'important']

type RoleCandidate = Pick<FolderEntry, 'path' | 'delimiter' | 'flags' | 'specialUse'>

/**
 * Assigns roles to folders. Returns them by path. Each role is assigned only once, and a special use that the server
 * reports takes precedence over names.
 */
export function assignRoles(folders: readonly RoleCandidate[]): Map<string, Role> {
  const roles = new Map<string, Role>()
  const assigned = new Set<Role>()
  const assign = (folder: RoleCandidate | undefined, role: Role) => {
    if (!folder || assigned.has(role) || roles.has(folder.path)) return
    roles.set(folder.path, role)
    assigned.add(role)
  }
  assign(
    folders.find(({ path }) => isInbox(path)),
    'inbox',
  )
  for (const folder of folders) {
    const role = reportedRole(folder)
    if (role && role !== 'inbox') assign(folder, role)
  }
  const byName = new Map<string, RoleCandidate>()
  for (const folder of folders)
    for (const name of possibleNames(folder)) if (!byName.has(name)) byName.set(name, folder)
  for (const [role, names] of COMMON_FOLDER_NAMES) for (const name of names) assign(byName.get(name), role)
  return roles
}

export function isInbox(path: string): boolean {
  return path.toLowerCase() === 'inbox'
}

function reportedRole({ specialUse, flags }: RoleCandidate): Role | undefined {
  return [specialUse ?? '', ...flags].map((use) => ROLES.get(use.toLowerCase())).find((role) => role !== undefined)
}

/** On some servers, all folders are subfolders of the Inbox. */
function possibleNames({ path, delimiter }: RoleCandidate): string[] {
  const inbox = `inbox${delimiter}`
  return romanianSpellings(path).flatMap((spelling) => {
    const lower = spelling.toLowerCase()
    return lower.startsWith(inbox) ? [lower, lower.slice(inbox.length)] : [lower]
  })
}

export function sortOrder(role: Role | null): number {
  const position = ORDER.indexOf(role)
  return position < 0 ? DEFAULT_SORT_ORDER : position + 1
}

/** Returns what the user may do with a folder. One without a status can't be opened. */
export function rights(folder: FolderEntry & { role: Role | null; virtual: boolean }): MailboxRights {
  const { path, delimiter, flags, role, virtual } = folder
  const selectable = folder.status !== undefined
  const isGmailFolder = /^\[(gmail|google mail)\](\/|$)/i.test(path)
  const isFixed = role !== null || isGmailFolder || virtual
  const mayHaveChildren = !Array.from(flags, (flag) => flag.toLowerCase()).includes('\\noinferiors')
  return {
    mayReadItems: selectable,
    // At Gmail, moving a message to All Mail archives it, or restores it from the trash.
    mayAddItems: selectable && ((isGmailFolder && role === 'all') || !COLLECTION_ROLES.includes(role)),
    mayRemoveItems: selectable,
    maySetSeen: selectable,
    maySetKeywords: selectable,
    mayCreateChild: mayHaveChildren && !isGmailFolder && delimiter !== '',
    mayRename: !isFixed,
    mayDelete: !isFixed,
    maySubmit: selectable,
  }
}
