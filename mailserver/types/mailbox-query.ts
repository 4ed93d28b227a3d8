/*
 * Filters and sorts the mailboxes it is given, optionally as a tree. Sorting comes first, then the
 * tree is built from the sorted list, and the filter runs last. Both tree options find parents
 * only within the given list and rely on parent chains without loops.
 */
import type { JsonObject } from '../../shared/lib/json.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import type { Account, Mailbox } from '../store/account.ts'

const comparisons: Record<string, Comparison<Mailbox>> = {
  // Stalwart treats 0, which nearly all folders have, as the highest number.
  sortOrder: (a, b) => (a.sortOrder || Number.MAX_VALUE) - (b.sortOrder || Number.MAX_VALUE),
  name: (a, b) => a.name.localeCompare(b.name, 'en'),
  // Top-level folders compare as an empty string and so come first.
  parentId: (a, b) => (a.parentId ?? '').localeCompare(b.parentId ?? ''),
}

const conditions = (user: Account): Conditions<Mailbox> => ({
  parentId: (value: string | null) => (mailbox) => mailbox.parentId === value,
  name: (value: string) => (mailbox) => mailbox.name.toLowerCase().includes(value.toLowerCase()),
  role: (value: string | null) => (mailbox) => mailbox.role === value,
  hasAnyRole: (value: boolean) => (mailbox) => (mailbox.role !== null) === value,
  isSubscribed: (value: boolean) => (mailbox) => mailbox.subscribers.has(user.id) === value,
})

export function queryMailboxes(mailboxes: Mailbox[], args: JsonObject, user: Account): Mailbox[] {
  const isMatch = compileFilter(args.filter as JsonObject | null, conditions(user))
  const ordered = sortItems(mailboxes, args.sort, comparisons)
  // A folder whose parent isn't in the list has no parent here, so it is treated as top-level.
  const parentOf = (mailbox: Mailbox) => mailboxes.find(({ id }) => id === mailbox.parentId)
  // The folder and all its ancestors must match; the chain ends successfully above the top level.
  const isMatchWithParents = (mailbox: Mailbox | undefined): boolean =>
    !mailbox || (isMatch(mailbox) && isMatchWithParents(parentOf(mailbox)))
  // Puts a folder directly before its descendants, and siblings keep their sorted order.
  const asTree = (parent: Mailbox | undefined): Mailbox[] =>
    ordered.filter((mailbox) => parentOf(mailbox) === parent).flatMap((child) => [child, ...asTree(child)])
  return (args.sortAsTree === true ? asTree(undefined) : ordered).filter(
    args.filterAsTree === true ? isMatchWithParents : isMatch,
  )
}
