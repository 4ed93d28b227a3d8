import type { MailMessage } from '../api/message.ts'
import type { MailFolder } from '../api/source.ts'
import { memoizeLast } from '../lib/memoize-last.ts'
import { visibleTreeRows } from './tree-rows.ts'

const MAILBOX_ROLE_ORDER = ['inbox', 'drafts', 'scheduled', 'sent', 'archive', 'junk', 'trash']

/** What the order of folders depends on. */
export type TreeFolder = Pick<MailFolder, 'id' | 'name' | 'parentId' | 'role' | 'originKey'>

interface MailboxRow<Folder extends TreeFolder = MailFolder> {
  box: Folder
  /** 0 at the top level. */
  depth: number
  /** The name, followed by the parent folder if another folder has the same name, such as "Invoices" of each client. */
  label: string
}

export interface VisibleMailboxRow extends MailboxRow {
  hasChildren: boolean
}

const getCollator = memoizeLast(() => new Intl.Collator(undefined, { sensitivity: 'base', numeric: true }))

/** Returns the folders in tree order. Each appears exactly once, even if the server reports circular parents. */
export function flattenMailboxTree<Folder extends TreeFolder>(mailboxes: readonly Folder[]): MailboxRow<Folder>[] {
  const sorted = sortMailboxes(mailboxes)
  const ids = new Set(sorted.map(({ id }) => id))
  const isRoot = ({ parentId }: TreeFolder) => parentId === null || !ids.has(parentId)
  const children = Map.groupBy(sorted, ({ parentId }) => parentId)
  const byName = Map.groupBy(sorted, ({ name }) => name)

  const rows = new Map<string, MailboxRow<Folder>>()
  // Folders with circular parents have no root, so the first one is used as root.
  for (const root of [...sorted.filter(isRoot), ...sorted]) {
    const stack: MailboxRow<Folder>[] = [{ box: root, depth: 0, label: root.name }]
    for (let row = stack.pop(); row; row = stack.pop()) {
      if (rows.has(row.box.id)) continue
      rows.set(row.box.id, row)
      const depth = row.depth + 1
      const parentName = row.box.name
      const labelOf = ({ name }: Folder) => (byName.get(name)!.length > 1 ? `${name} (${parentName})` : name)
      const subfolders = children.get(row.box.id) ?? []
      stack.push(...subfolders.map((box) => ({ box, depth, label: labelOf(box) })).reverse())
    }
  }
  return [...rows.values()]
}

/** Whether a message is in the folder with this role, such as "trash" or "junk". */
export function isInRole(
  role: string,
  { mailboxIds }: Pick<MailMessage, 'mailboxIds'>,
  mailboxes: readonly MailFolder[],
): boolean {
  return mailboxes.some((folder) => folder.role === role && mailboxIds[folder.id] === true)
}

/** The ids of the folder and all of its subfolders. */
export function mailboxDescendants(mailboxes: readonly MailFolder[], id: string): Set<string> {
  const ids = new Set([id])
  for (const parent of ids) {
    for (const folder of mailboxes) if (folder.parentId === parent) ids.add(folder.id)
  }
  return ids
}

/** The rows of the tree that are not inside a collapsed folder. */
export function visibleMailboxRows(
  mailboxes: readonly MailFolder[],
  collapsed: ReadonlySet<string>,
): VisibleMailboxRow[] {
  return visibleTreeRows(flattenMailboxTree(mailboxes), ({ box }) => collapsed.has(box.id))
}

export function mailboxMenuItems(
  mailbox: MailFolder,
  disabled: boolean,
  run: (command: 'create' | 'rename' | 'delete') => void,
) {
  if (mailbox.virtual) return []
  const { mayRename, mayDelete } = mailbox.myRights
  const item = (label: string, command: 'create' | 'rename' | 'delete') => ({
    label,
    disabled,
    run: () => run(command),
  })
  return [
    item('New folder', 'create'),
    ...(mayRename ? [item('Rename', 'rename')] : []),
    ...(mayDelete && !mailbox.role ? [item('Delete', 'delete')] : []),
  ]
}

/** Sorts folders by account, then by role, then by name. */
function sortMailboxes<Folder extends TreeFolder>(mailboxes: readonly Folder[]): Folder[] {
  const collator = getCollator()
  const accounts = [...new Set(mailboxes.map(({ originKey }) => originKey))]
  return mailboxes.toSorted(
    (one, other) =>
      accounts.indexOf(one.originKey) - accounts.indexOf(other.originKey) ||
      roleRank(one) - roleRank(other) ||
      collator.compare(one.name, other.name),
  )
}

function roleRank({ role }: TreeFolder): number {
  if (!role) return MAILBOX_ROLE_ORDER.length + 1
  const rank = MAILBOX_ROLE_ORDER.indexOf(role)
  return rank < 0 ? MAILBOX_ROLE_ORDER.length : rank
}

/** The labels of a message that are not already in the text `folders` beside them. */
export function otherLabels(folders: string, labels: string[]): string[] {
  // Not split at commas, because a name can contain some.
  const folderList = `, ${folders}, `
  return labels.filter((label) => !folderList.includes(`, ${label}, `))
}
