/*
 * Shows how many items are loaded, what the storage allows, and buttons for uploads if the source
 * supports them. Until a first page has arrived, the buttons are disabled and a general label
 * replaces the count.
 */
import { useStore } from '../../lib/use-store.ts'
import { CLASS } from '../../ui/class-names.ts'
import { Outage } from '../../workspace/Outage.tsx'
import { useFiles } from '../use-files.ts'
import '../../ui/list-footer.css'

export function FilesFooter() {
  const files = useFiles()
  const source = useStore(files, () => files.source)
  const { rows, total, lastPage } = useStore(files.list, (state) => state)
  // Only a search gets the status role, so counts that change during normal browsing aren't
  // announced.
  const isSearch = useStore(files, ({ view }) => view.query !== '')
  // With 50 rows and a total of 1200, an English locale shows '50 of 1,200'. If the total isn't a
  // number, only '50' is shown.
  const count = `${rows.length.toLocaleString()}${typeof total === 'number' ? ` of ${total.toLocaleString()}` : ''}`
  return (
    <footer className={CLASS.listFooter}>
      {source?.stages && (
        <button
          type="button"
          className="quiet"
          disabled={!lastPage}
          onClick={() => files.openDialog({ kind: 'uploads' })}
        >
          Uploads
        </button>
      )}
      {source?.folders && (
        <button
          type="button"
          className="quiet"
          disabled={!lastPage}
          onClick={() => files.openDialog({ kind: 'folder-uploads' })}
        >
          Folder uploads
        </button>
      )}
      {/* Screen readers announce the number of results. */}
      <span role={isSearch ? 'status' : undefined}>
        {lastPage ? `${count} items${isSearch ? ' matching this search' : ''}` : 'File storage'}
      </span>
      <Outage>{lastPage?.writable ? 'Connected storage' : 'Browse & download'}</Outage>
    </footer>
  )
}
