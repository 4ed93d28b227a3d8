/*
 * Prepares and writes one change for many contacts. `reviewBulkChange` reads every contact again,
 * checks permissions and stores a ready-made action in each row, or the reason why it is blocked.
 * `applyBulkChange` sends exactly these actions and evaluates nothing again. Categories and
 * deletions are written per contact, while a membership change is a single write to the group that
 * all ready rows share.
 */
import type {
  AddressBookItem,
  ContactAction,
  ContactEditorView,
  ContactSummary,
} from '../../../shared/contacts/contacts.ts'
import { includesUid } from '../../../shared/contacts/uid-forms.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { isSessionExpired } from '../../api/request.ts'
import { type ReviewedRow, type RunContext, type WriteSteps, writeSequentially } from '../../api/write-sequentially.ts'
import { errorMessage } from '../../lib/error-message.ts'

export const BULK_LABELS = {
  'add-category': 'Add category',
  'remove-category': 'Remove category',
  'add-group': 'Add to group',
  'remove-group': 'Remove from group',
  delete: 'Delete contacts',
} as const

export type BulkKind = keyof typeof BULK_LABELS

/** If the members of a group are changed, all rows have the same action, because the group is written only once. */
export interface BulkRow extends ReviewedRow<ContactAction> {
  id: string
  name: string
}

type Source = Pick<ContactsSource, 'books' | 'editor' | 'save'>

/**
 * The error messages repeat these limits as plain text, so a changed limit needs a changed
 * message.
 */
const MAX_SELECTED = 200
const MAX_CATEGORIES = 100
const MAX_MEMBERS = 500
const MAX_CATEGORY_BYTES = 200

interface BulkReview {
  /** A description of the change. */
  title: string
  rows: BulkRow[]
}

/** Reads the selected contacts and prepares the changes. `value` is a category or the id of a group. */
export async function reviewBulkChange(
  source: Source,
  accountId: string,
  selection: ContactSummary[],
  kind: BulkKind,
  value: string,
  signal: AbortSignal,
): Promise<BulkReview> {
  const ids = new Set(selection.map(({ id }) => id))
  // A set drops repeated ids, so the ids a, b, a give a size of 2 for a length of 3 and are
  // rejected. Two rows for one contact would send the same revision twice.
  if (ids.size !== selection.length || ids.size === 0 || ids.size > MAX_SELECTED)
    throw new Error('Select between 1 and 200 distinct contacts.')
  const isGroup = kind.endsWith('group')
  const category = kind.endsWith('category') ? validateCategory(value) : ''
  if (isGroup && !value) throw new Error('Choose a group.')
  const books = await source.books(accountId, signal)

  const rows: BulkRow[] = []
  const uids: string[] = []
  for (const { id, name } of selection) {
    try {
      const card = await source.editor(accountId, id, signal)
      const action = isGroup ? undefined : contactAction(card, books, kind, category)
      // Collected only from contacts that pass the check, so that a blocked contact is not part of
      // the group's new members.
      if (isGroup) uids.push(memberUid(card, kind, value))
      rows.push({ id, name: card.name, status: 'ready', action })
    } catch (error) {
      // Cancelling or an expired session affects all contacts and ends the review. Any other error
      // only blocks this row, and the loop goes on.
      if (signal.aborted || isSessionExpired(error)) throw error
      rows.push({ id, name, status: 'blocked', error: errorMessage(error, 'This contact could not be checked.') })
    }
  }
  const label = BULK_LABELS[kind]
  if (!isGroup) return { title: category ? `${label}: ${category}` : label, rows }
  // A failure here or in `membersAction` rejects the whole review, because no row can be applied
  // without the group.
  const group = await source.editor(accountId, value, signal)
  const action = membersAction(group, books, kind, uids)
  return {
    title: `${label}: ${group.name}`,
    rows: rows.map((row) => (row.status === 'ready' ? { ...row, action } : row)),
  }
}

/** Writes the changes that have not been confirmed yet. */
export async function applyBulkChange(
  source: Source,
  accountId: string,
  reviewedRows: BulkRow[],
  context: RunContext<BulkRow>,
): Promise<void> {
  const steps: WriteSteps<BulkRow> = {
    status: () => 'Applying reviewed changes...',
    send: (_, action) => source.save(accountId, action),
    fallbackError: 'This contact could not be checked.',
    stopsRun: isSessionExpired,
    // Compares actions by identity. After the single write to a group, all rows with that object
    // get its result and need no write of their own. Other actions belong to one row each. Copying
    // the action while updating a row would break this link.
    updateOthers: (rows, { action, status, error }) =>
      rows.map((row) => (row.action === action ? { ...row, status, error } : row)),
  }
  const rows = await writeSequentially(reviewedRows, steps, context)
  context.setStatus(
    rows.some((row) => row.status === 'ready')
      ? 'Stopped. Confirmed changes are kept; remaining contacts are still here.'
      : 'Batch finished. Confirmed changes will be skipped on retry.',
  )
}

function validateCategory(value: string): string {
  const category = value.trim()
  // The limit applies to UTF-8 bytes, not characters: 150 times "é" is 300 bytes and fails,
  // although the input field accepts it.
  if (!category || new Blob([category]).size > MAX_CATEGORY_BYTES || /\p{Cc}/u.test(category))
    throw new Error('Enter a category of up to 200 bytes without control characters.')
  return category
}

function contactAction(
  card: ContactEditorView,
  books: AddressBookItem[],
  kind: BulkKind,
  category: string,
): ContactAction {
  const { id, revision, categories: current } = card
  if (!isWritable(card, books)) throw new Error('An address book does not allow this change.')
  if (kind === 'delete') return { kind: 'delete', id, revision }
  const others = current.filter((name) => name !== category)
  // Adding "Team" to ["Crew"] gives ["Crew", "Team"], while adding "Crew" again returns the
  // current list without a duplicate.
  const categories = kind === 'remove-category' ? others : current.includes(category) ? current : [...current, category]
  if (categories.length > MAX_CATEGORIES) throw new Error('This contact would exceed 100 categories.')
  return { kind: 'categories', id, revision, categories }
}

/**
 * Doesn't look at the contact's address books, because only the group is written.
 */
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
  const { id, revision, contactKind, members: current } = group
  if (contactKind !== 'group' || !current) throw new Error('The selected group could not be verified.')
  if (!isWritable(group, books)) throw new Error('An address book does not allow changes to this group.')
  // Stored members may have another uid form, so `includesUid` compares them. Removing "ua" from
  // ["urn:uuid:ua", "urn:uuid:ub"] leaves the second entry exactly as it was stored. The set only
  // drops identical new uids.
  const members =
    kind === 'add-group'
      ? [...current, ...new Set(uids.filter((uid) => !includesUid(uid, current)))]
      : current.filter((uid) => !includesUid(uid, uids))
  if (members.length > MAX_MEMBERS)
    throw new Error('This change would exceed 500 group members. Choose fewer contacts.')
  return { kind: 'members', id, revision, members }
}

function isWritable({ addressBookIds }: ContactEditorView, books: AddressBookItem[]): boolean {
  const isWritableBook = (id: string) => books.some((book) => book.id === id && book.myRights.mayWrite)
  // `every` is true for an empty list, so a contact without address books needs the separate
  // length check. A contact in one writable and one read-only book is not writable.
  return addressBookIds.length > 0 && addressBookIds.every(isWritableBook)
}
