/*
 * Renders the contact list pane: a header with the title and count, the scrolling rows, and a
 * footer that gives way to the selection bar while contacts are being picked. The view, the
 * selection and the open contact come from the contacts store, whereas rows, totals and paging
 * come from the list inside it. The rows and the footer subscribe to both stores themselves
 * instead of receiving props. Selection mode is encoded in `selection`: null means off, and an
 * array, even an empty one, means on.
 */
import { useMemo, useRef } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { moveRowFocus } from '../../ui/move-row-focus.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { OtherAccountNote } from '../../workspace/OtherAccountNote.tsx'
import { Outage } from '../../workspace/Outage.tsx'
import { useSection, useSource } from '../../workspace/use-workspace.ts'
import { type Contacts, MAX_SELECTED } from '../contacts-store.ts'
import { CONTACT_SORT_LABELS, headingOf } from '../contacts-view.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { ContactRow } from './ContactRow.tsx'
import { SelectionBar } from './SelectionBar.tsx'
import '../../ui/list-footer.css'
import '../../ui/list-header.css'
import './contact-list.css'

export function ContactList() {
  const contacts = useContacts()
  // The checks of `selection` rely on an empty array being truthy. Starting with [] therefore
  // shows the selection bar at once, before any contact is picked.
  const { view, books, selection } = useStore(contacts, (state) => state)
  // While the total is unknown, the header shows the number of loaded rows instead.
  const { rows, total } = useStore(contacts.list, (state) => state)
  const { accountId } = useContactAccount()
  // Undefined if no loaded address book has the id of the view. The title then reads "All
  // contacts".
  const book = books.find(({ id }) => id === view.bookId)?.name
  return (
    <section className="panel contact-list-pane" aria-label="Contact list">
      <header className="list-header">
        <h1 dir="auto">{view.kind === 'group' ? 'Groups' : (book ?? 'All contacts')}</h1>
        <span className="unread-count">{(total ?? rows.length).toLocaleString()}</span>
        <OtherAccountNote section="contacts" accountId={accountId} onShowOwn={(id) => contacts.showAccount(id)} />
        <div className="list-filters">
          <div className="filter-segments">
            <button
              type="button"
              aria-pressed={selection !== null}
              onClick={() => contacts.set({ selection: selection ? null : [] })}
            >
              Select contacts
            </button>
            {/* Changing the list would clear the selection. */}
            {!selection && (
              <button type="button" onClick={() => contacts.set({ dialog: { name: 'options' } })}>
                Sort & filter
              </button>
            )}
          </div>
        </div>
      </header>
      <ContactRows />
      {selection ? <SelectionBar selection={selection} /> : <ListFooter />}
    </section>
  )
}

function ContactRows() {
  const contacts = useContacts()
  const { list } = contacts
  const { view, open, grouped, selection, preparing, booksError } = useStore(contacts, (state) => state)
  const { rows, position, loading, loadingMore, outdated, error } = useStore(list, (state) => state)
  const scroller = useRef<HTMLDivElement>(null)
  // There is nothing more to load both when the position itself is null and when the last position
  // has no successor.
  const hasMore = position !== null && position.nextPosition !== null
  const isVisible = useSection() === 'contacts'
  // The scroll position is stored per workspace and per view, so a different sort order or filter
  // has a key of its own. It is not ready while the section is hidden or the rows are outdated or
  // failed. An empty list counts as ready once loading has ended, since no rows will follow.
  useScrollMemory(scroller, workspaceScope(useSource()), 'contact-list-scroll', JSON.stringify(view), {
    ready: isVisible && !outdated && !error && (rows.length > 0 || !loading),
    count: rows.length,
    hasMore,
    loadingMore,
    loadMore: list.loadMore,
  })
  // The index must be that of an existing row. The comparison with the previous row below keeps to
  // this by testing for index 0 first.
  const heading = (index: number) => headingOf(rows[index]!, view.sort)
  // A set spares each row a search through the whole selection. Null is passed through on purpose:
  // `selectedIds?.has` then yields undefined, which hides the checkboxes, whereas an empty set
  // yields false and shows them unchecked.
  const selectedIds = useMemo(() => selection && new Set(selection.map(({ id }) => id)), [selection])
  // An error of the list takes precedence over one of the address books. Only the list's own error
  // also hides the empty state and the button for more rows, so rows stay usable if just the books
  // failed.
  const errorText = error || booksError
  // Rows sorted by update time get no headings, even if grouping is on. In other orders a heading
  // appears where it differs from that of the row before: rows under A, A and B get one above the
  // first and one above the third.
  const hasHeadings = grouped && view.sort !== 'updated'
  // Outdated rows stay on screen but are inert, so they can neither be clicked nor focused until
  // the list is current again.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: handles the arrow keys of the rows
    <div
      ref={scroller}
      className="contact-list scroller"
      aria-busy={loading}
      inert={outdated}
      onScroll={list.prefetch}
      onKeyDown={(event) => moveRowFocus(event, '.contact-row')}
    >
      {errorText && (
        <Alert
          className="list-alert"
          action={
            <button type="button" data-scroll-preserve onClick={contacts.refresh}>
              Refresh contacts
            </button>
          }
        >
          {errorText}
        </Alert>
      )}
      {preparing ? (
        <StatusLine busy>{preparingText(preparing)}</StatusLine>
      ) : (
        loading && rows.length === 0 && <StatusLine busy>Loading contacts…</StatusLine>
      )}
      <ul>
        {rows.map((contact, index) => (
          <li key={contact.id} className={selectedIds ? 'picking' : undefined}>
            {hasHeadings && (index === 0 || heading(index) !== heading(index - 1)) && <h2>{heading(index)}</h2>}
            <ContactRow
              contact={contact}
              open={contact.id === open?.id}
              selected={selectedIds?.has(contact.id)}
              isSelectionFull={selectedIds?.size === MAX_SELECTED}
            />
          </li>
        ))}
      </ul>
      {!loading && !error && rows.length === 0 && <EmptyState icon="contact-round" title={emptyText(view)} />}
      {hasMore && !error && (
        <LoadMore busy={loadingMore} count={rows.length} scroller={scroller} onLoad={list.loadMore}>
          {view.kind === 'group' ? 'Load more groups' : 'Load more contacts'}
        </LoadMore>
      )}
    </div>
  )
}

function ListFooter() {
  const contacts = useContacts()
  const { query, sort, category, uncategorized } = useStore(contacts, ({ view }) => view)
  const { rows, total, loading } = useStore(contacts.list, (state) => state)
  // With 50 rows loaded out of 1200, this gives "50 of 1,200" in an English locale. Without a
  // known total it is just "50".
  const count = `${rows.length.toLocaleString()}${typeof total === 'number' ? ` of ${total.toLocaleString()}` : ''}`
  // The filter for uncategorized contacts wins over a category. An empty category passes through
  // as an empty string, so nothing follows the sort label.
  const filter = uncategorized ? ' / Uncategorized' : category && ` / ${category}`
  return (
    <footer className={CLASS.listFooter}>
      {/* Screen readers announce the number of results. Until they are loaded, it would be that of the previous list. */}
      <span role={query ? 'status' : undefined}>
        {!(query && loading) && `${count} contacts · ${CONTACT_SORT_LABELS[sort]}${filter}`}
      </span>
      <Outage />
      <IconButton name="rotate-cw" label="Refresh contacts" disabled={loading} onClick={contacts.refresh} />
    </footer>
  )
}

/**
 * A missing `scanned` counts as 0. With 1500 of 9000 contacts read, an English locale shows "1,500
 * of 9,000 read...". The type check keeps a total of 0 visible, which a test for truthiness would
 * drop.
 */
function preparingText({ scanned = 0, sourceTotal }: NonNullable<Contacts['state']['preparing']>): string {
  const totalText = typeof sourceTotal === 'number' ? ` of ${sourceTotal.toLocaleString()}` : ''
  return `Preparing sorted contacts: ${scanned.toLocaleString()}${totalText} read...`
}

/**
 * The first match decides, so the order matters: a search within a category that finds nothing is
 * explained by the category, not by the search. The address book is called empty only if no filter
 * and no query is set.
 */
function emptyText({ kind, category, uncategorized, query }: Contacts['state']['view']): string {
  if (kind) return 'No groups match this view.'
  if (category || uncategorized) return 'No contacts match this category.'
  return query ? 'No contacts match this search.' : 'This address book is empty.'
}
