import type { FileSort } from '../../../shared/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { placeActions, selectionActions } from '../file-actions.ts'
import { FILE_SORT_LABELS, shownName } from '../file-texts.ts'
import { useFiles } from '../use-files.ts'
import { COLLECTIONS } from '../view.ts'
import { SelectionBar } from './SelectionBar.tsx'

/** What is shown, the way there, and how it is shown. */
export function FileHeader() {
  const files = useFiles()
  const { view, path, selecting } = useStore(files, (state) => state)
  const libraryError = useStore(files.library, ({ error }) => error)
  const title = view.collection === 'folder' ? path.at(-1) : COLLECTIONS.find(({ id }) => id === view.collection)
  return (
    <header className="files-header">
      <h1 tabIndex={-1}>{title ? shownName(title) : 'All files'}</h1>
      <HeaderTools />
      {selecting ? <SelectionBar /> : <PlaceBar />}
      {libraryError && <p role="status">{libraryError}</p>}
    </header>
  )
}

function HeaderTools() {
  const files = useFiles()
  const view = useStore(files.library, ({ value }) => value.view)
  const selecting = useStore(files, (state) => state.selecting)
  const { loading, rows } = useStore(files.list, (state) => state)
  const newFolder = placeActions(files).find(({ id, allowed }) => id === 'new-folder' && allowed)
  const maySelect = rows.length > 0 && selectionActions(files, rows).length > 0
  const showAs = (wanted: typeof view) => files.library.update((record) => ({ ...record, view: wanted }))
  return (
    <div className="files-tools">
      {!selecting && newFolder && (
        <button type="button" className="button" onClick={newFolder.run}>
          <Icon name="plus" />
          {newFolder.label}
        </button>
      )}
      {!selecting && maySelect && (
        <button type="button" className="button" onClick={() => files.set({ selecting: true, open: null })}>
          Select files
        </button>
      )}
      <IconButton name="rotate-cw" label="Refresh files" disabled={loading} onClick={files.refresh} />
      {/* biome-ignore lint/a11y/useSemanticElements: a row of buttons, not of form fields */}
      <div role="group" aria-label="File view" className="files-views">
        <IconButton name="rows-3" label="List view" aria-pressed={view === 'list'} onClick={() => showAs('list')} />
        <IconButton name="grid-2x2" label="Grid view" aria-pressed={view === 'grid'} onClick={() => showAs('grid')} />
      </div>
    </div>
  )
}

/** The way to the folder, and the order of what is in it. */
function PlaceBar() {
  const files = useFiles()
  const { view, path } = useStore(files, (state) => state)
  const { sort, descending, collection } = view
  const sorts = useStore(files.list, ({ answer }) => answer?.sortOptions) ?? [sort]
  const recent = useStore(files.library, ({ value }) => value.recent.length)
  return (
    <div className="files-place">
      {collection === 'folder' ? (
        // At the top the heading has said it.
        <nav aria-label="Folder path" className="file-path">
          <button
            type="button"
            aria-current={path.length === 0 ? 'page' : undefined}
            onClick={() => files.showFolder(null)}
          >
            All files
          </button>
          {path.map((folder, index) => (
            <button
              key={folder.id}
              type="button"
              title={shownName(folder)}
              aria-current={index === path.length - 1 ? 'page' : undefined}
              onClick={() => files.showFolder(folder.id)}
            >
              {shownName(folder)}
            </button>
          ))}
        </nav>
      ) : (
        <p className="note">
          {collection === 'favorites'
            ? 'Up to 200 favorites, saved on this device.'
            : 'The last 100 files opened on this device, newest first.'}
        </p>
      )}
      {collection === 'recent' ? (
        recent > 0 && (
          <button
            type="button"
            className="quiet"
            onClick={() => files.library.update((record) => ({ ...record, recent: [] }))}
          >
            Clear recent
          </button>
        )
      ) : (
        <div className="files-order">
          <select
            aria-label="File sort order"
            value={sort}
            onChange={(event) => files.show({ sort: event.target.value as FileSort })}
          >
            {sorts.map((one) => (
              <option key={one} value={one}>
                {FILE_SORT_LABELS[one]}
              </option>
            ))}
          </select>
          <IconButton
            name={descending ? 'chevron-down' : 'chevron-up'}
            label={descending ? 'Descending, sort ascending' : 'Ascending, sort descending'}
            aria-pressed={descending}
            onClick={() => files.show({ descending: !descending })}
          />
        </div>
      )}
    </div>
  )
}
