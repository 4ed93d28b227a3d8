import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FileItem, FilePage } from '../../../shared/files/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { shownName } from '../file-texts.ts'
import { useFilesSource } from '../use-files.ts'
import './destination-picker.css'
import './folder-path.css'

interface DestinationPickerProps {
  accountId: string
  /** The folder that is open first; null for the top. */
  initialParent: string | null
  disabled?: boolean
  /** Folders that cannot be opened: what is to be moved cannot end up in itself. */
  excluded?: readonly string[]
  /** The folder that is open now; nothing while it loads. */
  onChange(folder: FilePage | undefined): void
}

/** Folders lie between files: so many of a long list are read by themselves to find some. */
const ENOUGH_FOLDERS = 12
const MOST_READ = 1000
const NONE: readonly string[] = []

/** Leads through the folders of an account to the one that is meant. */
export function DestinationPicker(props: DestinationPickerProps) {
  const { accountId, initialParent, disabled = false, excluded = NONE, onChange } = props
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
  const scroller = useRef<HTMLDivElement>(null)
  const folders = rows.filter(({ kind }) => kind === 'folder')
  const hasMore = position !== null && position.nextPosition !== null

  const tell = useEffectEvent(onChange)
  const open = loading ? undefined : lastPage
  useEffect(() => tell(open), [open])
  const goesOn = hasMore && !loadingMore && !error && folders.length < ENOUGH_FOLDERS && rows.length < MOST_READ
  useEffect(() => {
    if (goesOn) list.loadMore()
  }, [list, goesOn])

  return (
    <div className="destination-picker">
      <nav aria-label="Destination path" className="file-path">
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
              {shownName(folder)}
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
            onClick={() => setFolderId(folder.id)}
          >
            <Icon name="folder" />
            <span dir="auto">{shownName(folder)}</span>
            <Icon name="chevron-right" />
          </button>
        ))}
        {loading && rows.length === 0 && <StatusLine busy>Loading destinations...</StatusLine>}
        {!loading && !error && folders.length === 0 && !hasMore && <p className="note">No folders on this page.</p>}
        {hasMore && !error && (
          <LoadMore busy={loadingMore} disabled={disabled} count={rows.length} scroller={scroller} onLoad={list.loadMore}>
            Load more destinations
          </LoadMore>
        )}
      </div>
      {error && (
        <Alert onRetry={list.reopen} retryLabel="Refresh destination">
          {error}
        </Alert>
      )}
      {open && !open.mayCreate && <p className="note">This location does not allow adding items.</p>}
    </div>
  )
}
