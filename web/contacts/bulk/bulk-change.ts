import type { AddressBookItem, ContactAction, ContactEditorView, ContactSummary } from '../../../shared/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { isSignInOver } from '../../api/request.ts'
import { messageOf } from '../../lib/message-of.ts'

export const BULK_LABELS = {
  'add-category': 'Add category',
  'remove-category': 'Remove category',
  'add-group': 'Add to group',
  'remove-group': 'Remove from group',
  delete: 'Delete contacts',
} as const

export type BulkKind = keyof typeof BULK_LABELS

interface BulkRow {
  id: string
  name: string
  /** "blocked" was left out by the review and is never written. */
  status: 'ready' | 'blocked' | 'done' | 'failed'
  error?: string
  /** What is written for this contact; a group is written once for all. */
  action?: ContactAction
}

/** What was looked at, and is written exactly so. */
export interface BulkReview {
  rows: BulkRow[]
  group?: { name: string; action: ContactAction }
}

type Source = Pick<ContactsSource, 'books' | 'editor' | 'save'>

const MOST_SELECTED = 200
const MOST_CATEGORIES = 100
const MOST_MEMBERS = 500
const LONGEST_CATEGORY = 200

/** Reads each contact as it is now, and says what would be written. `value` is a category, or the id of a group. */
export async function reviewBulkChange(
  source: Source,
  accountId: string,
  selection: ContactSummary[],
  kind: BulkKind,
  value: string,
  signal: AbortSignal,
): Promise<BulkReview> {
  const ids = new Set(selection.map(({ id }) => id))
  if (ids.size !== selection.length || ids.size === 0 || ids.size > MOST_SELECTED)
    throw new Error('Select between 1 and 200 distinct contacts.')
  const isGroup = kind.endsWith('group')
  const category = kind.endsWith('category') ? checkedCategory(value) : ''
  if (isGroup && !value) throw new Error('Choose a group.')
  const books = await source.books(accountId, signal)

  const rows: BulkRow[] = []
  const uids: string[] = []
  for (const { id, name } of selection) {
    try {
      const card = await source.editor(accountId, id, signal)
      const action = isGroup ? undefined : changeOf(card, books, kind, category)
      if (isGroup) uids.push(memberUid(card, kind, value))
      rows.push({ id, name: card.name, status: 'ready', action })
    } catch (error) {
      if (signal.aborted || isSignInOver(error)) throw error
      rows.push({ id, name, status: 'blocked', error: messageOf(error, 'This contact could not be checked.') })
    }
  }
  if (!isGroup) return { rows }
  const group = await source.editor(accountId, value, signal)
  return { rows, group: { name: group.name, action: membersAction(group, books, kind, uids) } }
}

/** Writes what is left of a review, telling of each step. Confirmed changes are never repeated. */
export async function applyBulkChange(
  source: Source,
  accountId: string,
  { rows: reviewed, group }: BulkReview,
  stop: AbortSignal,
  show: (review: BulkReview) => void,
): Promise<void> {
  let rows = reviewed
  const pending = rows.filter(isPending)
  const steps = group
    ? [{ action: group.action, ids: pending.map(({ id }) => id) }]
    : pending.map(({ id, action }) => ({ action: action!, ids: [id] }))
  for (const { action, ids } of steps) {
    if (stop.aborted || ids.length === 0) return
    const settle = (changes: Pick<BulkRow, 'status' | 'error'>) => {
      rows = rows.map((row) => (ids.includes(row.id) ? { ...row, ...changes } : row))
      show({ rows, group })
    }
    try {
      await source.save(accountId, action)
      settle({ status: 'done', error: undefined })
    } catch (error) {
      settle({ status: 'failed', error: messageOf(error, 'This contact could not be checked.') })
      if (isSignInOver(error)) return
    }
  }
}

export function isPending({ status }: BulkRow): boolean {
  return status === 'ready' || status === 'failed'
}

function checkedCategory(value: string): string {
  const category = value.trim()
  if (!category || new Blob([category]).size > LONGEST_CATEGORY || /\p{Cc}/u.test(category))
    throw new Error('Enter a category of up to 200 bytes without control characters.')
  return category
}

function changeOf(card: ContactEditorView, books: AddressBookItem[], kind: BulkKind, category: string): ContactAction {
  const { id, revision, categories: now } = card
  if (!isWritable(card, books)) throw new Error('An address book does not allow this change.')
  if (kind === 'delete') return { kind: 'delete', id, revision }
  const others = now.filter((one) => one !== category)
  const categories = kind === 'remove-category' ? others : now.includes(category) ? now : [...now, category]
  if (categories.length > MOST_CATEGORIES) throw new Error('This contact would exceed 100 categories.')
  return { kind: 'categories', id, revision, categories }
}

function memberUid({ id, uid }: ContactEditorView, kind: BulkKind, groupId: string): string {
  if (!uid) throw new Error('This contact has no membership identifier.')
  if (kind === 'add-group' && id === groupId) throw new Error('A group cannot contain itself.')
  return uid
}

function membersAction(
  group: ContactEditorView,
  books: AddressBookItem[],
  kind: BulkKind,
  uids: string[],
): ContactAction {
  const { id, revision, contactKind, members: now } = group
  if (contactKind !== 'group' || !now) throw new Error('The selected group could not be verified.')
  if (!isWritable(group, books)) throw new Error('An address book does not allow changes to this group.')
  const members = kind === 'add-group' ? [...new Set([...now, ...uids])] : now.filter((uid) => !uids.includes(uid))
  if (members.length > MOST_MEMBERS)
    throw new Error('This change would exceed 500 group members. Choose fewer contacts.')
  return { kind: 'members', id, revision, members }
}

function isWritable({ addressBookIds }: ContactEditorView, books: AddressBookItem[]): boolean {
  const writes = (id: string) => books.some((book) => book.id === id && book.myRights.mayWrite)
  return addressBookIds.length > 0 && addressBookIds.every(writes)
}
