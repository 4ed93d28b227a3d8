/*
 * Lets the user scan contacts for likely duplicates and then open or merge what was found. A scan
 * starts on a button press, loads the contacts of the selected address book and passes them to
 * `groupDuplicates`. The result is kept in state and revealed a page at a time. Choosing a merge
 * swaps this dialog for `MergeDialog` while the state stays in this component, so the list is
 * still there when the merge is cancelled.
 */
import { useState } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { loadAllContacts } from '../../api/contact-pages.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { AccountLine } from '../AccountLine.tsx'
import { mayMerge } from '../contact-actions.ts'
import { contactSubtitle } from '../contacts-view.ts'
import { MergeDialog } from '../merge/MergeDialog.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { type DuplicateGroup, groupDuplicates } from './group-duplicates.ts'

/**
 * Keyed by the `reason` of a group. A new reason in `groupDuplicates` needs a label here too.
 */
const REASONS = { email: 'Same email address', phone: 'Same phone number', name: 'Same name' }
/**
 * Number of groups, not contacts, that each page adds. With 60 groups the list shows 25, then 50,
 * then all 60, and the button disappears.
 */
const PAGE_SIZE = 25

/** Finds contacts that may be duplicates, without changing them. */
export function DuplicatesDialog({ onClose }: { onClose(): void }) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { books, view } = useStore(contacts, (state) => state)
  // Undefined until a scan has finished. A finished scan without matches has an empty `groups`
  // instead, which is what shows the "No matching" text.
  const [result, setResult] = useState<{ groups: DuplicateGroup[]; count: number }>()
  const [progress, setProgress] = useState('')
  const [visibleCount, setVisibleCount] = useState(PAGE_SIZE)
  // The contacts of the group being merged. While this is set, the merge dialog is rendered in
  // place of the scan.
  const [merging, setMerging] = useState<ContactSummary[]>()
  const { busy, error, run, cancel } = useTask()

  // Clears the old result first, so a scan that fails or is cancelled doesn't leave outdated
  // groups on screen.
  const scan = () => {
    setResult(undefined)
    setProgress('')
    setVisibleCount(PAGE_SIZE)
    run(async (signal) => {
      // Gives "50 of 200 contacts checked", or "50 contacts checked" if the total is missing or
      // zero. The signal is checked because a late call from a cancelled scan would overwrite the
      // progress of the next one.
      const showProgress = (done: number, total?: number | null) => {
        if (!signal.aborted) setProgress(`${done}${total ? ` of ${total}` : ''} contacts checked`)
      }
      const { clock } = contacts.workspace.environment
      // The query has just the address book and the sort order. Search and category filters of the
      // view are left out, as the text in the dialog promises.
      const all = await loadAllContacts(
        source,
        accountId,
        { bookId: view.bookId, sort: 'name' },
        signal,
        showProgress,
        clock,
      )
      // `count` covers all loaded contacts, including kinds that `groupDuplicates` skips.
      if (!signal.aborted) setResult({ groups: groupDuplicates(all), count: all.length })
    }, 'The duplicate scan failed.')
  }
  const open = (contact: ContactSummary) => {
    onClose()
    contacts.open(contact)
  }
  /** Returns to the other matches, since there can be many. */
  const handleMergeClose = (changed: boolean) => {
    // After a merge the groups still hold the contacts as they were before it, so they are scanned
    // again. A cancelled merge keeps the list and the number of visible groups.
    setMerging(undefined)
    if (changed) scan()
  }
  // This return must stay below all hooks. React needs the same hooks in every render, whether or
  // not a merge is open.
  if (merging) return <MergeDialog selection={merging} onClose={handleMergeClose} />
  const { groups = [], count = 0 } = result ?? {}
  // Stays undefined before the first result, so the status line has no summary to show.
  const summary =
    result && `${count} contacts checked · ${groups.length} matching ${groups.length === 1 ? 'group' : 'groups'}`
  return (
    <Dialog
      title="Find duplicate contacts"
      closeLabel="Close duplicate scan"
      onClose={onClose}
      footer={
        <>
          <button type="button" onClick={onClose}>
            Done
          </button>
          {busy ? (
            <button type="button" onClick={cancel}>
              Cancel scan
            </button>
          ) : (
            <button type="button" className="primary" onClick={scan}>
              {result || error ? 'Scan again' : 'Scan contacts'}
            </button>
          )}
        </>
      }
    >
      <p>
        <strong>{books.find(({ id }) => id === view.bookId)?.name ?? 'All address books'}</strong>
      </p>
      <AccountLine />
      <p>
        Find shared email addresses, phone numbers, or matching names. Matches are suggestions, not proof that two
        records are the same person. Your current search and category filters do not limit this scan.
      </p>
      <StatusLine busy={busy}>{busy ? progress || 'Preparing contact scan...' : summary}</StatusLine>
      {error && <Alert>{error}</Alert>}
      {result && (
        <>
          {groups.length === 0 && <p>No matching email addresses, phone numbers or names were found.</p>}
          {groups.slice(0, visibleCount).map(({ key, reason, value, items }) => (
            <details key={key}>
              <summary>
                {REASONS[reason]} · {items.length} contacts <strong>{value}</strong>
              </summary>
              {items.map((contact) => (
                <button key={contact.id} type="button" className="button related-item" onClick={() => open(contact)}>
                  <strong>{contact.name}</strong>
                  <small>{contactSubtitle(contact) || 'Open contact details'}</small>
                </button>
              ))}
              {mayMerge(contacts, items) && (
                <button type="button" className="button related-item" onClick={() => setMerging(items)}>
                  Review merge
                </button>
              )}
            </details>
          ))}
          {groups.length > visibleCount && (
            <button type="button" onClick={() => setVisibleCount(visibleCount + PAGE_SIZE)}>
              Show more matches
            </button>
          )}
          <p className="note">Open a contact to inspect its details. The scan does not change or remove contacts.</p>
        </>
      )}
    </Dialog>
  )
}
