import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { FileItem, FilePage } from '../../../shared/files/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { displayName } from '../file-texts.ts'
import { useFilesSource } from '../use-files.ts'
import './destination-picker.css'
import './folder-path.css'

interface DestinationPickerProps {
  accountId: string
  /** The folder that is opened first. Null for the top level. */
  initialParent: string | null
  disabled?: boolean
  /** Folders that can't be opened, because a folder can't be moved into itself. */
  excluded?: readonly string[]
  /** Called with the open folder, or undefined while it is loading. */
  onChange(folder: FilePage | undefined): void
}

/** Files are skipped. So in a long list, more pages are loaded until there are this many folders. */
const MIN_FOLDERS = 12
const MAX_ROWS = 1000
const NO_FOLDERS: readonly string[] = []

/** Lets the user choose a folder of an account. */
export function DestinationPicker(props: DestinationPickerProps) {
  const { accountId, initialParent, disabled = false, excluded = NO_FOLDERS, onChange } = props
  const source = useFilesSource()
  const [folderId, setFolderId] = useState(initialParent ?? '')
  const list = usePagedList<FileItem, FilePage>(
    {
      name: `${accountId} ${folderId}`,
      page: (place, signal) => source.list(accountId, { parentId: folderId, ...place }, signal),
    },
    { first: 'Folders could not load.', more: 'Folders could not load.' },
  )
  const { rows, lastPage, loading, loadingMore, position, error } = useStore(list, (state) => state)
  const path = useRef<HTMLElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const folders = rows.filter(({ kind }) => kind === 'folder')
  const hasMore = position !== null && position.nextPosition !== null

  const notify = useEffectEvent(onChange)
  const openFolder = loading ? undefined : lastPage
  useEffect(() => notify(openFolder), [openFolder])
  const loadsMore = hasMore && !loadingMore && !error && folders.length < MIN_FOLDERS && rows.length < MAX_ROWS
  useEffect(() => {
    if (loadsMore) list.loadMore()
  }, [list, loadsMore])

  useLayoutEffect(() => {
    // Opening a folder removes its button, and with it the focus.
    if (!loading && document.activeElement === document.body)
      path.current!.querySelector<HTMLElement>('[aria-current]')?.focus()
  }, [loading])

  return (
    <div className="destination-picker">
      <nav ref={path} aria-label="Destination path" className="file-path">
        <div>
          <button
            type="button"
            disabled={disabled}
            aria-current={folderId === '' ? 'location' : undefined}
            onClick={() => setFolderId('')}
          >
            All files
          </button>
          {lastPage?.breadcrumbs.map((folder) => (
            <button
              key={folder.id}
              type="button"
              disabled={disabled || excluded.includes(folder.id)}
              aria-current={folder.id === folderId ? 'location' : undefined}
              onClick={() => setFolderId(folder.id)}
            >
              {displayName(folder)}
            </button>
          ))}
        </div>
      </nav>
      <div ref={scroller} className="scroller" aria-busy={loading}>
        {folders.map((folder) => (
          <button
            key={folder.id}
            type="button"
            className="folder-choice"
            disabled={disabled || excluded.includes(folder.id)}
            onClick={(event) => {
              // The second click of a double click hits a folder inside the one that the first click has opened.
              if (event.detail <= 1) setFolderId(folder.id)
            }}
          >
            <Icon name="folder" />
            <span dir="auto">{displayName(folder)}</span>
            <Icon name="chevron-right" />
          </button>
        ))}
        {loading && rows.length === 0 && <StatusLine busy>Loading destinations...</StatusLine>}
        {!loading && !error && folders.length === 0 && !hasMore && <p className="note">No folders on this page.</p>}
        {hasMore && !error && (
          <LoadMore
            busy={loadingMore}
            disabled={disabled}
            count={rows.length}
            scroller={scroller}
            onLoad={list.loadMore}
          >
            Load more destinations
          </LoadMore>
        )}
      </div>
      {error && (
        <Alert onRetry={list.reopen} retryLabel="Refresh destination">
          {error}
        </Alert>
      )}
      {openFolder && !openFolder.mayCreate && <p className="note">This location does not allow adding items.</p>}
    </div>
  )
}
