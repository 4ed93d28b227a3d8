/*
 * Shows a library of sample files with a preview of the open file beside it. The shared study
 * state holds the entries, the current location, the search and the id of the open file, and the
 * components here derive what they show from it on every render. Folders and files are one flat
 * list in which each entry names its parent, so the contents of a folder and the path to it are
 * both found by searching that list. Opening another location goes through `useOpenLocation`,
 * which also closes the preview.
 */
import { downloadBlob } from '../../lib/start-download.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { withoutExtension } from './formats.ts'
import type { ConceptFileEntry } from './sample-data.ts'
import { useConceptStudy, withFavorite } from './study-state.tsx'

/**
 * Locations that are not folders. `fileLocation` holds one of these two, the id of a folder, or an
 * empty string for the top level.
 */
export const RECENT = '@recent'
export const FAVORITES = '@favorites'

/**
 * The name ends the path above the list, and the label is the caption of the list.
 */
const SPECIAL_LOCATIONS: Record<string, { name: string; label: string }> = {
  [RECENT]: { name: 'Recent', label: 'Recently opened' },
  [FAVORITES]: { name: 'Favorites', label: 'Your favorites' },
}

export function ConceptFiles() {
  const { entries, file } = useConceptStudy()
  // Only the id is stored, so the preview shows the current entry, including a changed favorite.
  // If there is no entry with this id, the library is shown alone.
  const openFile = entries.find(({ id }) => id === file)
  return (
    <section className={openFile ? 'study-files file-open' : 'study-files'} aria-label="Files workspace">
      <Library />
      {openFile && <FilePreview entry={openFile} />}
    </section>
  )
}

function Library() {
  const { entries, fileLocation, fileQuery, fileView, setFileView, setModal } = useConceptStudy()
  // The search covers the current location only, not the folders inside it, and ignores case. An
  // empty search keeps every entry, because every name includes the empty string.
  const visibleEntries = entries
    .filter((entry) => isInLocation(entry, fileLocation))
    .filter(({ name }) => name.toLowerCase().includes(fileQuery.toLowerCase()))
  // Undefined at the top level and for the special locations. The caption then uses the label of
  // the special location or, at the top level, the general name.
  const folder = entries.find(({ id }) => id === fileLocation)
  return (
    <div className="study-library panel">
      <header className="study-bar">
        <FolderPath />
        <button type="button" onClick={() => setModal({ kind: 'folder' })}>
          <Icon name="plus" />
          New folder
        </button>
        <div role="group" aria-label="File view" className="study-views">
          <IconButton
            name="grid-2x2"
            label="Grid view"
            aria-pressed={fileView === 'grid'}
            onClick={() => setFileView('grid')}
          />
          <IconButton
            name="rows-3"
            label="List view"
            aria-pressed={fileView === 'list'}
            onClick={() => setFileView('list')}
          />
        </div>
      </header>
      <p className="study-caption">
        <strong>{folder?.name ?? SPECIAL_LOCATIONS[fileLocation]?.label ?? 'Personal library'}</strong>
        {visibleEntries.length} items
      </p>
      <div className={`study-tiles scroller ${fileView}`}>
        {visibleEntries.map((entry) => (
          <Tile key={entry.id} entry={entry} />
        ))}
        {visibleEntries.length === 0 && (
          <p className="note">{fileQuery ? 'No files match your search.' : 'A little space for something new.'}</p>
        )}
      </div>
    </div>
  )
}

function FolderPath() {
  const { entries, fileLocation } = useConceptStudy()
  const openLocation = useOpenLocation()
  // A special location has no folders in its path, so its name directly follows the link to all
  // files. It is plain text, because it is already open.
  return (
    <nav className="study-path" aria-label="Sample folder path">
      <button type="button" className="link" onClick={() => openLocation('')}>
        All files
      </button>
      {folderPath(entries, fileLocation).map(({ id, name }) => (
        <button key={id} type="button" className="link" onClick={() => openLocation(id)}>
          {name}
        </button>
      ))}
      {SPECIAL_LOCATIONS[fileLocation] && <span>{SPECIAL_LOCATIONS[fileLocation].name}</span>}
    </nav>
  )
}

function Tile({ entry }: { entry: ConceptFileEntry }) {
  const { entries, setEntries, setFile, setFileQuery } = useConceptStudy()
  const goTo = useOpenLocation()
  const { id, name, folder, size, modified, favorite } = entry
  // A file only opens the preview and leaves the search as it is. For a folder the search is
  // cleared, or the text that found the folder would also filter its contents.
  const open = () => {
    if (!folder) return setFile(id)
    goTo(id)
    setFileQuery('')
  }
  // The star is a separate button beside the one that opens the entry, since buttons cannot be
  // nested and marking a favorite must not open anything.
  return (
    <div className="study-tile">
      <button type="button" aria-label={folder ? `Open folder ${name}` : `Preview ${name}`} onClick={open}>
        <Icon name={folder ? 'folder' : name.endsWith('.csv') ? 'grid-2x2' : 'file-text'} />
        <strong>{name}</strong>
        <small>
          {size} · {modified}
        </small>
      </button>
      <IconButton
        name="star"
        label={`${favorite ? 'Unfavorite' : 'Favorite'} ${name}`}
        className={favorite ? 'starred' : ''}
        onClick={() => setEntries(withFavorite(entries, id))}
      />
    </div>
  )
}

function FilePreview({ entry }: { entry: ConceptFileEntry }) {
  const { entries, setEntries, setFile } = useConceptStudy()
  const { id, name, size, modified, favorite } = entry
  const title = withoutExtension(name)
  // Clears the id in the shared state, which makes `ConceptFiles` remove this component. The
  // location and the search stay, so the library looks as before.
  const close = () => setFile(null)
  return (
    <article className="study-preview panel" aria-label="File preview">
      <header className="study-bar">
        <button type="button" className="quiet study-back" onClick={close}>
          <Icon name="arrow-left" />
          Files
        </button>
        <small>PREVIEW</small>
        <IconButton name="x" label="Close file preview" onClick={close} />
      </header>
      <div className="study-detail-body scroller">
        <div className="study-paper">
          <small>CORVANE WORKS / WORKING NOTES</small>
          <h3>{title}</h3>
          <p className="lead">A calmer place to get things done.</p>
          <h4>The idea</h4>
          <p>Keep the essentials close, give the content room to breathe, and make the next step feel natural.</p>
          <h4>What we are exploring</h4>
          <p>A clear workspace for mail, your calendar, the people you know, and the files you rely on.</p>
          <blockquote>Thoughtful details make everyday work feel better.</blockquote>
          <small>November 2026 · Concept notes</small>
        </div>
        <p className="study-caption">
          <strong>{name}</strong>
          {size} · Modified {modified.toLowerCase()}
        </p>
        <div className="button-row">
          <button type="button" onClick={() => downloadSample(name)}>
            <Icon name="download" />
            Download sample text
          </button>
          <button type="button" onClick={() => setEntries(withFavorite(entries, id))}>
            <Icon name="star" />
            {favorite ? 'Remove favorite' : 'Add to favorites'}
          </button>
        </div>
      </div>
    </article>
  )
}

/** Returns a function that opens a folder or another location. */
export function useOpenLocation(): (location: string) => void {
  // The setters come from the study's context, so this has to be called as a hook while rendering.
  // The function it returns can then be used in event handlers.
  const { setFile, setFileLocation } = useConceptStudy()
  return (location) => {
    setFileLocation(location)
    // The open file need not belong to the new location, so its preview is closed.
    setFile(null)
  }
}

/**
 * Entries without a `favorite` value count as not marked.
 */
function isInLocation({ parent, folder, favorite = false }: ConceptFileEntry, location: string): boolean {
  // Recent contains the files of all folders, without the folders themselves, and is not based on
  // when they were opened. Favorites can include folders. Any other location matches only its
  // direct children, so the empty string gives the entries at the top level.
  if (location === RECENT) return !folder
  return location === FAVORITES ? favorite : parent === location
}

/** Returns the folders that lead to a location, starting at the top level. */
function folderPath(entries: ConceptFileEntry[], location: string): ConceptFileEntry[] {
  // Looks up the folder, then puts the path of its parent in front of it. For a folder Notes
  // inside Work, this gives Work, then Notes. The recursion ends when no entry has the id, as with
  // the empty parent at the top level or a special location, so a folder must never be its own
  // ancestor.
  const folder = entries.find(({ id }) => id === location)
  return folder ? [...folderPath(entries, folder.parent), folder] : []
}

function downloadSample(name: string): void {
  // The text is the same for every entry except for the name in the first line. The contents of a
  // file are not part of it.
  const text = [
    name,
    'Tavro concept preview',
    'A sample document for exploring the reading and file experience.',
    'Keep the essentials close. Make room for thoughtful work.',
  ]
  // Puts an empty line between the paragraphs. The file is always plain text, so it gets the
  // `.txt` extension whatever the type of the entry.
  downloadBlob(`${withoutExtension(name)}-sample.txt`, new Blob([text.join('\n\n')], { type: 'text/plain' }))
}
