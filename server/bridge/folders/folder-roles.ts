import type { MailboxRights } from '../../../shared/mail.ts'
import type { FolderEntry } from '../imap/mailbox-connection.ts'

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

/** What folders are called on servers that tell no special uses; the first name found counts. */
const USUAL_NAMES: [Role, string[]][] = [
  ['drafts', ['drafts', 'draft', '[gmail]/drafts', '[google mail]/drafts']],
  ['sent', ['sent', 'sent items', 'sent messages', 'sent mail', '[gmail]/sent mail', '[google mail]/sent mail']],
  [
    'trash',
    [
      'trash',
      'deleted items',
      'deleted messages',
      '[gmail]/trash',
      '[gmail]/bin',
      '[google mail]/trash',
      '[google mail]/bin',
    ],
  ],
  ['junk', ['junk', 'spam', 'junk email', 'junk e-mail', 'bulk mail', 'bulk', '[gmail]/spam', '[google mail]/spam']],
  ['archive', ['archive', 'archives']],
  ['all', ['[gmail]/all mail', '[google mail]/all mail']],
]

const ORDER: (Role | null)[] = ['inbox', 'drafts', 'sent', 'archive', 'junk', 'trash', 'all', 'flagged', 'important']
const LAST_IN_ORDER = 20

/** Folders that the provider fills by itself, by what the messages are. */
const COLLECTIONS: (Role | null)[] = ['all', 'flagged', 'important']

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
  for (const [role, names] of USUAL_NAMES) {
    for (const name of names)
      claim(
        folders.find((folder) => isCalled(folder, name)),
        role,
      )
  }
  return roles
}

export function isInbox(path: string): boolean {
  return path.toLowerCase() === 'inbox'
}

function statedRole({ specialUse, flags }: Named): Role | undefined {
  return [specialUse ?? '', ...flags].map((use) => ROLES.get(use.toLowerCase())).find((role) => role !== undefined)
}

/** Some servers keep every folder inside the Inbox. */
function isCalled({ path, delimiter }: Named, name: string): boolean {
  const lower = path.toLowerCase()
  return lower === name || lower === `inbox${delimiter}${name}`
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
    mayAddItems: selectable && !COLLECTIONS.includes(role),
    mayRemoveItems: selectable,
    maySetSeen: selectable,
    maySetKeywords: selectable,
    mayCreateChild: mayHoldFolders && !isProviders && delimiter !== '',
    mayRename: !isFixed,
    mayDelete: !isFixed,
    maySubmit: selectable,
  }
}
