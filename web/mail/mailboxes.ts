import type { MailMessage } from '../api/message.ts'
import type { MailFolder } from '../api/source.ts'
import { visibleRows } from './tree-rows.ts'

const MAILBOX_ROLE_ORDER = ['inbox', 'drafts', 'scheduled', 'sent', 'archive', 'junk', 'trash']

interface MailboxRow {
  box: MailFolder
  /** 0 for a root. */
  depth: number
}

export interface VisibleMailboxRow extends MailboxRow {
  hasChildren: boolean
}

const names = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })

/** The folders as a tree, depth first, each exactly once however the server links them. */
export function flattenMailboxTree(mailboxes: readonly MailFolder[]): MailboxRow[] {
  const sorted = sortMailboxes(mailboxes)
  const known = new Set(sorted.map(({ id }) => id))
  const isRoot = ({ parentId }: MailFolder) => parentId === null || !known.has(parentId)
  const children = Map.groupBy(sorted, ({ parentId }) => parentId)

  const rows = new Map<string, MailboxRow>()
  // Folders that are one another's parents have no root: the first of them becomes one.
  for (const root of [...sorted.filter(isRoot), ...sorted]) {
    const waiting: MailboxRow[] = [{ box: root, depth: 0 }]
    for (let row = waiting.pop(); row; row = waiting.pop()) {
      if (rows.has(row.box.id)) continue
      rows.set(row.box.id, row)
      const depth = row.depth + 1
      const below = children.get(row.box.id) ?? []
      waiting.push(...below.map((box) => ({ box, depth })).reverse())
    }
  }
  return [...rows.values()]
}

/** Whether a message lies in the folder for trash, junk, and so on. */
export function liesInRole(
  role: string,
  { mailboxIds }: Pick<MailMessage, 'mailboxIds'>,
  mailboxes: readonly MailFolder[],
): boolean {
  return mailboxes.some((box) => box.role === role && mailboxIds[box.id] === true)
}

/** The folder and everything below it. */
export function mailboxDescendants(mailboxes: readonly MailFolder[], id: string): Set<string> {
  const found = new Set([id])
  for (const parent of found) {
    for (const box of mailboxes) if (box.parentId === parent) found.add(box.id)
  }
  return found
}

/** The rows of the tree that are not inside a folded folder. */
export function visibleMailboxRows(mailboxes: readonly MailFolder[], folded: ReadonlySet<string>): VisibleMailboxRow[] {
  return visibleRows(flattenMailboxTree(mailboxes), ({ box }) => folded.has(box.id))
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

/** Account by account: the folders with a role in their order, then the others by name. */
function sortMailboxes(mailboxes: readonly MailFolder[]): MailFolder[] {
  const accounts = [...new Set(mailboxes.map(({ originKey }) => originKey))]
  return mailboxes.toSorted(
    (one, other) =>
      accounts.indexOf(one.originKey) - accounts.indexOf(other.originKey) ||
      roleRank(one) - roleRank(other) ||
      names.compare(one.name, other.name),
  )
}

function roleRank({ role }: MailFolder): number {
  if (!role) return MAILBOX_ROLE_ORDER.length + 1
  const rank = MAILBOX_ROLE_ORDER.indexOf(role)
  return rank < 0 ? MAILBOX_ROLE_ORDER.length : rank
}

/** The labels of a message that are not among the folders named beside them. */
export function labelsBeside(folders: string, labels: string[]): string[] {
  // A name can have commas of its own.
  const named = `, ${folders}, `
  return labels.filter((label) => !named.includes(`, ${label}, `))
}
