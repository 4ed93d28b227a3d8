/*
 * Lets the user sort and filter the contact list and suggests category names collected from the
 * address book. The dialog keeps no draft: its controls write to the contacts store and take their
 * values from it, so closing it has nothing to save. A hook scans the address book while the
 * dialog is open and publishes the names found after each page. The scan is cancelled when the
 * dialog closes or the account or address book changes. The category field accepts free text, so
 * it works without the suggestions too.
 */
import { useEffect, useId, useState } from 'react'
import { type ContactSort, contactSorts } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { useStore } from '../../lib/use-store.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { CONTACT_SORT_LABELS } from '../contacts-view.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'

/** Changes the order, the category and the headings of the list. Each change takes effect immediately. */
export function ListOptionsDialog({ onClose }: { onClose(): void }) {
  const contacts = useContacts()
  const { view, grouped } = useStore(contacts, (state) => state)
  // A category and the uncategorized filter are kept from being combined here: ticking the
  // checkbox clears the category, and the text field is disabled as long as it is ticked.
  const { sort, category, uncategorized } = view
  const { names, hint } = useCategories()
  const suggestions = useId()
  return (
    <Dialog
      title="Sort & filter contacts"
      closeLabel="Close contact filters"
      onClose={onClose}
      footer={
        <>
          {(category || uncategorized) && (
            <button type="button" onClick={() => contacts.show({ category: '', uncategorized: false })}>
              Clear category filter
            </button>
          )}
          <button type="button" className="primary" onClick={onClose}>
            Done
          </button>
        </>
      }
    >
      <div className="form">
        <Field label="Sort contacts">
          <select value={sort} onChange={(event) => contacts.show({ sort: event.target.value as ContactSort })}>
            {contactSorts.map((option) => (
              <option key={option} value={option}>
                {CONTACT_SORT_LABELS[option]}
              </option>
            ))}
          </select>
        </Field>
        <CheckField
          label="Show alphabetical headings"
          disabled={sort === 'updated'}
          checked={grouped}
          onChange={(event) => contacts.set({ grouped: event.target.checked })}
        />
        <Field label="Category">
          <input
            type="text"
            aria-label="Filter contact category"
            placeholder="Exact category name"
            maxLength={200}
            list={suggestions}
            disabled={uncategorized}
            value={category}
            onChange={(event) => contacts.show({ category: event.target.value })}
          />
        </Field>
        <datalist id={suggestions}>
          {names.map((name) => (
            <option key={name} value={name} />
          ))}
        </datalist>
        <StatusLine>{hint}</StatusLine>
        <CheckField
          label="Only uncategorized contacts"
          checked={uncategorized}
          onChange={(event) => contacts.show({ category: '', uncategorized: event.target.checked })}
        />
      </div>
    </Dialog>
  )
}

/**
 * Limits the names offered, not those collected, so that the scan can tell whether some were left
 * out. The hint below spells out this number as text and has to be changed with it.
 */
const MAX_SUGGESTIONS = 2000
/**
 * Bounds the number of requests for one scan. A scan that reaches it ends with its own hint and
 * keeps the names found so far.
 */
const MAX_PAGES = 1000

interface Categories {
  names: string[]
  hint: string
}

/** Loads the categories of the contacts in the address book, page by page. */
function useCategories(): Categories {
  const { source, accountId } = useContactAccount()
  const bookId = useStore(useContacts(), ({ view }) => view.bookId)
  const [categories, setCategories] = useState<Categories>({ names: [], hint: '' })
  useEffect(() => {
    const cancellation = new AbortController()
    // Merges partial changes, so a new hint keeps the names and new names keep the hint. After
    // cancellation it does nothing, which stops a late page of the previous address book from
    // overwriting the current one. The same check silences the failure of a cancelled request.
    const update = (changes: Partial<Categories>) =>
      cancellation.signal.aborted || setCategories((current) => ({ ...current, ...changes }))
    // Clears the names of the previous address book before the first page of the new one arrives.
    update({ names: [], hint: 'Loading categories from this address book…' })
    findCategories(source, accountId, bookId, update, cancellation.signal).catch(() =>
      update({ hint: 'Could not load every category. You can still type an exact category name.' }),
    )
    return () => cancellation.abort()
  }, [source, accountId, bookId])
  return categories
}

async function findCategories(
  source: ContactsSource,
  accountId: string,
  bookId: string,
  update: (changes: Partial<Categories>) => void,
  signal: AbortSignal,
): Promise<void> {
  // The same category can turn up on several pages, and the set keeps it once.
  const names = new Set<string>()
  // The first request carries only position 0. Later ones also return the `state` and `queryState`
  // of the page before.
  let continuation: { position: number; state?: string; queryState?: string } = { position: 0 }
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const page = await source.categories(accountId, { bookId, ...continuation }, signal)
    for (const name of page.items) names.add(name)
    const { nextPosition, state, queryState, total } = page
    // Sorting precedes the cut, so a later page can still push a name out of the list. The default
    // order compares character codes, which puts "Work" before "family".
    update({ names: [...names].sort().slice(0, MAX_SUGGESTIONS) })
    if (nextPosition === null) {
      const summary =
        names.size > MAX_SUGGESTIONS ? 'Showing the first 2,000 categories.' : 'Categories from the full address book.'
      update({ hint: `${summary} You can type any exact category name.` })
      return
    }
    // Guards against requesting the same pages over and over: after position 200, a next position
    // of 200 or less ends the scan. The hook turns the error into a hint, and the names found
    // until then remain.
    if (nextPosition <= continuation.position) throw new Error('Contacts paging did not advance.')
    continuation = { position: nextPosition, state, queryState }
    // At position 400 of 1500 the hint says "400 of 1500 contacts read…", and without a total just
    // "400 contacts read…".
    update({ hint: `Scanning categories: ${nextPosition}${total === null ? '' : ` of ${total}`} contacts read…` })
  }
  // Reached only if the last permitted page still had a successor.
  update({ hint: 'This directory is too large to suggest every category. You can type an exact category name.' })
}
