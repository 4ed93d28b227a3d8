/*
 * Builds the header above the file list from three stores: the view and path, the loaded list, and
 * the library on this device. Its controls don't change the list themselves but call methods of
 * these stores, whose new state then renders the header again. While the user is selecting items,
 * the selection bar takes the place of the folder tools, the sort controls, the path and the
 * notes.
 */
import type { FileSort, FolderName } from '../../../shared/files/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { OtherAccountNote } from '../../workspace/OtherAccountNote.tsx'
import { folderActions, selectionActions } from '../file-actions.ts'
import { displayName, FILE_SORT_LABELS } from '../file-texts.ts'
import { COLLECTIONS } from '../files-view.ts'
import { useFiles } from '../use-files.ts'
import { ClipboardBar } from './ClipboardBar.tsx'
import { SelectionBar } from './SelectionBar.tsx'
import '../folders/folder-path.css'

/** The title, path, sort order and layout of the list. */
export function FileHeader() {
  const files = useFiles()
  const { view, path, selecting } = useStore(files, (state) => state)
  const libraryError = useStore(files.library, ({ error }) => error)
  const nameOf = useFolderName()
  // Without shell slots the heading is the fixed text "Files", and the current folder is named
  // only in the path below.
  const hasColumn = useShellSlots() !== null
  // At the top level the path is empty, so there is no title and the heading falls back to "All
  // files". Folders and collections both have a name, so `nameOf` works for either.
  const title = view.collection === 'folder' ? path.at(-1) : COLLECTIONS.find(({ id }) => id === view.collection)
  return (
    <header className="files-header">
      {hasColumn ? (
        <h1 tabIndex={-1} dir="auto">
          {title ? nameOf(title) : 'All files'}
        </h1>
      ) : (
        <h1 tabIndex={-1}>
          <small className="kicker">YOUR STORAGE</small>
          Files
        </h1>
      )}
      {!selecting && <FolderTools />}
      <div className="files-tools">
        <IconButton name="rotate-cw" label="Refresh files" onClick={files.refresh} />
        <LayoutSwitch />
        {view.collection !== 'recent' && !selecting && <SortControls />}
      </div>
      <OtherAccountNote section="files" accountId={view.accountId} onShowOwn={(id) => files.showAccount(id)} />
      {selecting && <SelectionBar />}
      <ClipboardBar />
      {libraryError && <p role="status">{libraryError}</p>}
      {!selecting && <FolderPath />}
      {!selecting && view.collection !== 'folder' && <CollectionNote />}
    </header>
  )
}

/**
 * Offers a new folder and selecting only where they are possible. Starting a selection also clears
 * the open item, so its details don't stay open beside the selection.
 */
function FolderTools() {
  const files = useFiles()
  const rows = useStore(files.list, (state) => state.rows)
  // The result is not used. The call renders the buttons again when the last page changes, so that
  // the allowed actions below are worked out anew.
  useStore(files.list, ({ lastPage }) => lastPage)
  const newFolder = folderActions(files).find(({ id }) => id === 'new-folder')
  // The actions are tested as if all loaded rows were selected. If none of them is allowed,
  // selecting would lead nowhere and the button is left out.
  const maySelect = rows.length > 0 && selectionActions(files, rows).some(({ allowed }) => allowed)
  return (
    <>
      {newFolder?.allowed && (
        <button type="button" className="button" onClick={newFolder.run}>
          <Icon name="plus" />
          {newFolder.label}
        </button>
      )}
      {maySelect && (
        <button
          type="button"
          className="button"
          onClick={() => files.set({ selecting: true, openItem: null, openingId: null })}
        >
          Select files
        </button>
      )}
    </>
  )
}

function LayoutSwitch() {
  // The layout belongs to the library record, so it is stored for the account and applies to every
  // folder. The spread keeps the favorites and recent files in that record.
  const { library } = useFiles()
  const view = useStore(library, ({ value }) => value.view)
  const show = (layout: typeof view) => library.update((record) => ({ ...record, view: layout }))
  return (
    <div role="group" aria-label="File view" className="files-views">
      <IconButton name="rows-3" label="List view" aria-pressed={view === 'list'} onClick={() => show('list')} />
      <IconButton name="grid-2x2" label="Grid view" aria-pressed={view === 'grid'} onClick={() => show('grid')} />
    </div>
  )
}

function SortControls() {
  const files = useFiles()
  const { sort, descending } = useStore(files, ({ view }) => view)
  // The server's page tells which orders it supports. Before one has loaded, the current order is
  // the single option, so the select still has an option that matches its value.
  const sorts = useStore(files.list, ({ lastPage }) => lastPage?.sortOptions) ?? [sort]
  return (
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
  )
}

/** The path of the folder. Not shown at the top level, where the heading is enough. */
function FolderPath() {
  const files = useFiles()
  const { view, path } = useStore(files, (state) => state)
  const nameOf = useFolderName()
  // Each possible `view.collection`, including "folder", needs an entry in COLLECTIONS, or reading
  // its id below fails.
  const collection = COLLECTIONS.find(({ id }) => id === view.collection)!
  // For a folder "Plans" inside "Work" this gives two buttons, each opening its own folder, with
  // "Plans" marked as the current page. Any other collection gives one button that shows the
  // collection again.
  const folders =
    collection.id === 'folder'
      ? path.map((folder) => ({ id: folder.id, name: nameOf(folder), show: () => files.showFolder(folder.id) }))
      : [{ ...collection, show: () => files.showCollection(collection.id) }]
  // This return has to stay below the hooks, which must run in the same order on each render.
  if (folders.length === 0) return null
  return (
    <nav aria-label="Folder path" className="file-path">
      <div>
        <button type="button" onClick={() => files.showFolder(null)}>
          All files
        </button>
        {folders.map(({ id, name, show }, index) => (
          <button
            key={id}
            type="button"
            title={name}
            aria-current={index === folders.length - 1 ? 'page' : undefined}
            onClick={show}
          >
            {name}
          </button>
        ))}
      </div>
    </nav>
  )
}

/** Returns the name of a folder, or a placeholder while it is loading. */
function useFolderName(): (folder: Pick<FolderName, 'name'>) => string {
  // The hook watches the list once and returns a plain function, which callers can use in a loop
  // or a condition, where hooks are not allowed. An empty name counts as still loading unless the
  // list has an error.
  const failed = useStore(useFiles().list, ({ error }) => error !== '')
  return (folder) => displayName(folder) || (failed ? 'Folder unavailable' : 'Loading folder...')
}

/**
 * The header shows this only outside folders, so whatever is not "favorites" is treated as the
 * recent files. The numbers in both texts repeat the limits in file-library.ts and must change
 * with them.
 */
function CollectionNote() {
  const files = useFiles()
  const collection = useStore(files, ({ view }) => view.collection)
  // Clearing empties the list through `update`, which makes this false and removes the button.
  const hasRecent = useStore(files.library, ({ value }) => value.recent.length > 0)
  if (collection === 'favorites') return <p className="note">Up to 200 favorites, saved on this device.</p>
  return (
    <p className="note">
      The last 100 files opened on this device, newest first.{' '}
      {hasRecent && (
        <button
          type="button"
          className="link"
          onClick={() => files.library.update((record) => ({ ...record, recent: [] }))}
        >
          Clear recent
        </button>
      )}
    </p>
  )
}
