/*
 * Renders the scrollable list of the current view, as rows or tiles, with its column headings,
 * errors, empty states and the control that loads more. View and selection come from the files
 * store, loaded pages from its list store, and favorites and layout from its library. Scroll
 * position and keyboard focus are handled by hooks that work on the same scroller element. While
 * the list is outdated, its old rows stay on screen, but `inert` keeps them from being used.
 */
import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { focusableIn } from '../../ui/focusable.ts'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { moveRowFocus } from '../../ui/move-row-focus.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { useSection, useSource } from '../../workspace/use-workspace.ts'
import { MAX_SELECTED } from '../files-store.ts'
import type { FilesView } from '../files-view.ts'
import { useFiles } from '../use-files.ts'
import { FileEntry } from './FileEntry.tsx'
import './file-list.css'

export function FileList() {
  const files = useFiles()
  const { list } = files
  const { view, openItem, selecting, selection } = useStore(files, (state) => state)
  const { rows, lastPage, position, loading, loadingMore, outdated, error } = useStore(list, (state) => state)
  // The library's `view` is the layout, such as 'grid', and is renamed because the store's `view`
  // says which folder, collection or search is shown.
  const { favorites, view: layout } = useStore(files.library, ({ value }) => value)
  const scroller = useRef<HTMLDivElement>(null)
  // Without a position nothing can be continued, and a null `nextPosition` means that the last
  // page is here. Both give false, which also hides the load control.
  const hasMore = position !== null && position.nextPosition !== null
  // The view is passed as a string, so a different folder or query gives a different key. `ready`
  // stays false while rows are outdated, failed, or still loading with none to show. An empty
  // folder that has finished loading counts as ready.
  useScrollMemory(scroller, workspaceScope(useSource()), 'file-list-scroll', JSON.stringify(view), {
    ready: useSection() === 'files' && !outdated && !error && (rows.length > 0 || !loading),
    count: rows.length,
    hasMore,
    loadingMore,
    loadMore: list.loadMore,
  })
  useFocusInFolder(scroller, view.folderId, loading)
  // A set spares each row a search through the whole selection. Outside selection mode the set
  // doesn't decide what is highlighted: the row of the open item is.
  const selectedIds = useMemo(() => new Set(selection.map(({ id }) => id)), [selection])
  const favoriteIds = useMemo(() => new Set(favorites), [favorites])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only clicks next to the rows are handled
    <div
      ref={scroller}
      className="file-list scroller"
      aria-busy={loading || loadingMore}
      inert={outdated}
      onScroll={list.prefetch}
      onClick={({ target, currentTarget }) => target === currentTarget && files.closeDetails()}
      onKeyDown={(event) => moveRowFocus(event, '.file-row:enabled', countColumns)}
    >
      <ListErrors />
      {loading && rows.length === 0 && <StatusLine busy>Loading files...</StatusLine>}
      {rows.length > 0 && (
        <div className="file-columns" aria-hidden="true">
          <span>Name</span>
          <span>Size</span>
          <span>Modified</span>
        </div>
      )}
      <ul aria-label="Folder contents">
        {rows.map((item) => (
          <FileEntry
            key={item.id}
            item={item}
            tile={layout === 'grid'}
            selected={selecting ? selectedIds.has(item.id) : item.id === openItem?.id}
            selecting={selecting}
            full={selectedIds.size >= MAX_SELECTED}
            favorite={favoriteIds.has(item.id)}
          />
        ))}
      </ul>
      {!loading && !error && rows.length === 0 && <EmptyList view={view} isUnreadable={lastPage?.isClosed} />}
      {hasMore && !error && (
        <LoadMore busy={loadingMore} count={rows.length} scroller={scroller} onLoad={list.loadMore}>
          Load more files
        </LoadMore>
      )}
    </div>
  )
}

/**
 * Opening a folder removes the focused row. This moves the focus to the new list, so that keyboard users can continue
 * there.
 */
function useFocusInFolder(list: RefObject<HTMLElement | null>, folderId: string, loading: boolean): void {
  // Starts with the current folder, so the first render never moves the focus.
  const previousFolderId = useRef(folderId)
  useLayoutEffect(() => {
    // The ref is left alone while loading. A folder change is therefore still pending when
    // `loading` turns false and the effect runs again.
    if (loading || previousFolderId.current === folderId) return
    previousFolderId.current = folderId
    // The browser falls back to the body when the focused element is removed. Any other active
    // element means that the user is somewhere else, for example in a search field, and must not
    // be interrupted.
    if (document.activeElement !== document.body) return
    // A folder without anything to focus falls back to the heading.
    const target = focusableIn(list.current!) ?? document.querySelector<HTMLElement>('.files-header > h1')
    target?.focus({ preventScroll: true })
  }, [list, folderId, loading])
}

/** Measures the list items. Measuring their contents would render those that aren't visible. */
function countColumns(rows: HTMLElement[]): number {
  // Items in the same line share their `offsetTop`, so the index of the first item with another
  // value is the number of columns. Tops of 0, 0, 0, 120 give 3. If all items are in one line, or
  // there are none, `findIndex` returns -1, which `Math.max` raises to 1.
  const top = (row: HTMLElement) => row.parentElement!.offsetTop
  return Math.max(
    1,
    rows.findIndex((row) => top(row) !== top(rows[0]!)),
  )
}

/** Shows errors of the list, and of a download whose file isn't shown next to the list. */
function ListErrors() {
  const files = useFiles()
  const error = useStore(files.list, (state) => state.error)
  // The top level has an empty folder ID, and there the button that leads back to it would do
  // nothing useful.
  const isInFolder = useStore(files, ({ view }) => view.folderId !== '')
  // Undefined if no details are open, so the error of a download with a target is then shown here.
  const openId = useStore(files, ({ openItem }) => openItem?.id)
  const download = useStore(files.downloads, (state) => state)
  return (
    <>
      {error && (
        <Alert
          className="list-alert"
          action={
            <>
              <button type="button" data-scroll-preserve onClick={files.refresh}>
                Refresh folder
              </button>
              {isInFolder && (
                <button type="button" onClick={() => files.showFolder(null)}>
                  Back to all files
                </button>
              )}
            </>
          }
        >
          {error}
        </Alert>
      )}
      {download.error && download.target !== openId && <Alert className="list-alert">{download.error}</Alert>}
    </>
  )
}

function EmptyList({ view: { query, collection }, isUnreadable }: { view: FilesView; isUnreadable?: boolean }) {
  // Comes before the query, so a search in a closed folder also shows this instead of 'No matching
  // files'.
  if (isUnreadable)
    return (
      <EmptyState icon="folder" title="This folder is not shared with you">
        <p>Ask its owner for access to its contents.</p>
      </EmptyState>
    )
  // Any query takes the first branch, whatever the collection. Only an empty one picks its texts
  // by collection.
  const [title, text] = query
    ? [
        'No matching files',
        collection === 'folder' ? 'Only this folder was searched, not its subfolders.' : 'Try another search.',
      ]
    : {
        favorites: ['No favorites yet', 'Open file or folder details and choose Add to favorites.'],
        recent: ['No recent files', 'Open a file to find it here later.'],
        folder: ['This folder is empty', 'Files saved to this account will appear here.'],
      }[collection]
  return (
    <EmptyState icon={query ? 'search' : 'folder'} title={title!}>
      <p>{text}</p>
    </EmptyState>
  )
}
