import { type RefObject, useEffect, useMemo, useRef } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { focusableIn } from '../../ui/focusable.ts'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useRestoreRowFocus } from '../../ui/use-restore-row-focus.ts'
import { useFocusNeighbor } from '../../ui/use-focus-neighbor.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { moveRowFocus } from '../../ui/move-row-focus.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { useSection, useSource } from '../../workspace/use-workspace.ts'
import { MOST_SELECTED } from '../files-store.ts'
import { useFiles } from '../use-files.ts'
import type { FilesView } from '../view.ts'
import { FileEntry } from './FileEntry.tsx'
import './file-list.css'

export function FileList() {
  const files = useFiles()
  const { list } = files
  const { view, open, selecting, selection } = useStore(files, (state) => state)
  const { rows, lastPage, position, loading, loadingMore, outdated, error } = useStore(list, (state) => state)
  const { favorites, view: look } = useStore(files.library, ({ value }) => value)
  const scroller = useRef<HTMLDivElement>(null)
  const hasMore = position !== null && position.nextPosition !== null
  useScrollMemory(scroller, workspaceScope(useSource()), 'file-list-scroll', JSON.stringify(view), {
    ready: useSection() === 'files' && !outdated && !error && (rows.length > 0 || !loading),
    count: rows.length,
    hasMore,
    loadingMore,
    loadMore: list.loadMore,
  })
  useFocusNeighbor(scroller)
  useFocusInFolder(scroller, view.folderId, loading)
  useRestoreRowFocus(scroller, open?.id)
  const picked = useMemo(() => new Set(selection.map(({ id }) => id)), [selection])
  const starred = useMemo(() => new Set(favorites), [favorites])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only empty ground is clicked here
    <div
      ref={scroller}
      className="file-list scroller"
      aria-busy={loading || loadingMore}
      inert={outdated}
      onScroll={list.prefetch}
      onClick={({ target, currentTarget }) => target === currentTarget && files.closeDetails()}
      onKeyDown={(event) => moveRowFocus(event, '.file-row:enabled', columnsOf)}
    >
      <ListTroubles />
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
            tile={look === 'grid'}
            selected={selecting ? picked.has(item.id) : item.id === open?.id}
            selecting={selecting}
            full={picked.size >= MOST_SELECTED}
            favorite={starred.has(item.id)}
          />
        ))}
      </ul>
      {!loading && !error && rows.length === 0 && <Nothing view={view} isClosed={lastPage?.isUnreadable} />}
      {hasMore && !error && (
        <LoadMore busy={loadingMore} count={rows.length} scroller={scroller} onLoad={list.loadMore}>
          Load more files
        </LoadMore>
      )}
    </div>
  )
}

/** The row that opened a folder goes with its list: the keyboard goes on in the folder. */
function useFocusInFolder(list: RefObject<HTMLElement | null>, folderId: string, loading: boolean): void {
  const entered = useRef(folderId)
  useEffect(() => {
    if (loading || entered.current === folderId) return
    entered.current = folderId
    if (document.activeElement !== document.body) return
    const place = focusableIn(list.current!) ?? document.querySelector<HTMLElement>('.files-header > h1')
    place?.focus({ preventScroll: true })
  }, [list, folderId, loading])
}

/** Measured are the entries: to measure what is in them would draw those that nobody sees. */
function columnsOf(rows: HTMLElement[]): number {
  const top = (row: HTMLElement) => row.parentElement!.offsetTop
  return Math.max(
    1,
    rows.findIndex((row) => top(row) !== top(rows[0]!)),
  )
}

/** Why the folder could not load, and what became of a download whose file is not shown beside the list. */
function ListTroubles() {
  const files = useFiles()
  const error = useStore(files.list, (state) => state.error)
  const isInFolder = useStore(files, ({ view }) => view.folderId !== '')
  const openId = useStore(files, ({ open }) => open?.id)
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

function Nothing({ view: { query, collection }, isClosed }: { view: FilesView; isClosed?: boolean }) {
  if (isClosed)
    return (
      <EmptyState icon="folder" title="This folder is not shared with you">
        <p>Ask its owner for access to what lies in it.</p>
      </EmptyState>
    )
  const [title, text] = query
    ? [
        'No matching files',
        collection === 'folder' ? 'Only this folder was searched, not the folders in it.' : 'Try another search.',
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
