/*
 * Provides the common frame for lists of things related to a contact, with the texts, the paged
 * list and the rendering of an item supplied by the caller. It keeps no state of its own: rows,
 * position, loading flags and the error come from the list's store, and the buttons call back into
 * that list. Picking an item closes the dialog and passes the item on.
 */
import type { ReactNode } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { ListPage } from '../../workspace/merge-first-page.ts'
import type { PagedList } from '../../workspace/paged-list.ts'

interface RelatedDialogProps<Item extends { id: string }, Page extends ListPage<Item>> {
  /** For example "Related mail". */
  title: string
  contact: ContactSummary
  /** Describes where the items are searched. */
  introduction: ReactNode
  /**
   * Its reopen and loadMore are handed to buttons as bare functions, so they must work without
   * being called on the list.
   */
  list: PagedList<Item, Page>
  /**
   * With no rows, noneYet is shown while further pages remain and none once the last page is
   * reached.
   */
  texts: { loading: string; none: string; noneYet: string; more: string }
  onOpen(item: Item): void
  onClose(): void
  /** Renders an item of the list. */
  children(item: Item): ReactNode
}

/** Lists items that are related to a contact. The server checks a limited number at a time, so pages can be empty. */
export function RelatedDialog<Item extends { id: string }, Page extends ListPage<Item>>(
  props: RelatedDialogProps<Item, Page>,
) {
  const { title, contact, introduction, list, texts, onOpen, onClose, children } = props
  const { rows, position, loading, loadingMore, error } = useStore(list, (state) => state)
  // A null position means that no page has arrived, so there is nothing to continue from. Retrying
  // after an error then reopens the list, while with a position it repeats the loading of more.
  const hasMore = position !== null && position.nextPosition !== null
  return (
    <Dialog
      title={title}
      closeLabel={`Close ${title.toLowerCase()}`}
      onClose={onClose}
      footer={
        <>
          <button type="button" disabled={loading || loadingMore} onClick={list.reopen}>
            Refresh
          </button>
          <button type="button" onClick={onClose}>
            Done
          </button>
        </>
      }
    >
      <p>
        <strong>{contact.name}</strong>
      </p>
      {introduction}
      <div>
        {rows.map((item) => (
          <button
            key={item.id}
            type="button"
            className="button related-item"
            onClick={() => {
              onClose()
              onOpen(item)
            }}
          >
            {children(item)}
          </button>
        ))}
      </div>
      {error && <Alert onRetry={position ? list.loadMore : list.reopen}>{error}</Alert>}
      {loading && <StatusLine busy>{texts.loading}</StatusLine>}
      {!loading && !error && rows.length === 0 && <p>{hasMore ? texts.noneYet : texts.none}</p>}
      {hasMore && !error && (
        <button type="button" disabled={loadingMore} aria-busy={loadingMore} onClick={list.loadMore}>
          {texts.more}
        </button>
      )}
    </Dialog>
  )
}
