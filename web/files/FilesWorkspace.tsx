/*
 * Builds the files section around one `Files` store, which its components share through a context.
 * The outer component creates and starts the store, runs commands from other sections, and shows
 * either the page or an explanation that no file storage is available. The page subscribes to
 * parts of the store's state and answers clicks, keys, menus and drops with calls to the store.
 * Chosen and dropped files lead to upload dialogs, which are rendered at the end of the page.
 */
import { type DragEvent, type MouseEvent, useEffect, useRef, useState } from 'react'
import { errorMessage } from '../lib/error-message.ts'
import { isFileDrag } from '../lib/prevent-file-drops.ts'
import { useStore } from '../lib/use-store.ts'
import { menuItems } from '../ui/action.ts'
import { CLASS } from '../ui/class-names.ts'
import { closeOnEscape } from '../ui/close-on-escape.ts'
import { openContextMenu } from '../ui/context-menu.ts'
import { EmptyState } from '../ui/EmptyState.tsx'
import { FileField } from '../ui/FileButton.tsx'
import { Icon } from '../ui/Icon.tsx'
import { SearchField } from '../ui/SearchField.tsx'
import { ShellSlot, useShellSlots } from '../ui/ShellSlot.tsx'
import { useCloseOnBack } from '../ui/use-close-on-back.ts'
import { OtherMailboxNote } from '../workspace/OtherAccountNote.tsx'
import { useSection, useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { FilePane } from './detail/FilePane.tsx'
import { FileDialogs } from './FileDialogs.tsx'
import { folderActions } from './file-actions.ts'
import { Files } from './files-store.ts'
import { readDroppedFiles } from './folders/read-dropped-files.ts'
import { FileHeader } from './list/FileHeader.tsx'
import { FileList } from './list/FileList.tsx'
import { FilesFooter } from './list/FilesFooter.tsx'
import { CompactNavigation } from './navigation/CompactNavigation.tsx'
import { FilesNavigation } from './navigation/FilesNavigation.tsx'
import { MAX_FILES } from './transfer/transfer-row.ts'
import { FilesContext, useFiles } from './use-files.ts'
import '../ui/panel.css'
import '../ui/workspace-controls.css'
import './files-workspace.css'

interface FilesWorkspaceProps {
  /** A command from another section. */
  command?: (files: Files) => void
}

export function FilesWorkspace({ command }: FilesWorkspaceProps) {
  const workspace = useWorkspace()
  // The initializer keeps one store for as long as the component is mounted.
  const [files] = useState(() => new Files(workspace))
  // What `start` returns becomes the cleanup of the effect. Effects run in the order they are
  // declared, so the store is started before the command below reaches it.
  useEffect(() => files.start(), [files])
  useEffect(() => {
    command?.(files)
  }, [files, command])
  const available = useStore(files, () => files.source !== undefined)
  return <FilesContext value={files}>{available ? <FilesPage /> : <FilesUnavailable />}</FilesContext>
}

/**
 * The first entry is for the `folder` collection; every other collection uses the second.
 */
const SEARCHES = {
  folder: {
    label: 'Search this folder',
    hint: 'Search filenames. Use * for any text or ? for one character.',
  },
  saved: { label: 'Search saved files', hint: 'Search saved filenames.' },
}

function FilesUnavailable() {
  // Only chooses the explanation: a live connection lacks file storage, while otherwise no account
  // is connected.
  const live = useSource().mode === 'live'
  return (
    <section className={`${CLASS.filesWorkspace} panel`}>
      <EmptyState icon="files" title="Files">
        <p>
          {live
            ? 'This connection does not advertise accessible file storage.'
            : 'Connect an account to browse its files.'}
        </p>
        <p>Your mail and drafts stay available.</p>
        <OtherMailboxNote section="files" />
      </EmptyState>
    </section>
  )
}

function FilesPage() {
  const files = useFiles()
  const isVisible = useSection() === 'files'
  const hasColumn = useShellSlots() !== null
  const section = useRef<HTMLElement>(null)
  // Lets the Import entry of the context menu open the file picker of the field at the end of the
  // page.
  const importField = useRef<HTMLInputElement>(null)
  const layout = useStore(files.library, ({ value }) => value.view)
  const { collection, query } = useStore(files, (state) => state.view)
  const isOpen = useStore(files, ({ openItem }) => openItem !== null)
  const selecting = useStore(files, (state) => state.selecting)
  const path = useStore(files, (state) => state.path)
  // This and the next two depend on `isVisible`, because the page stays mounted while another
  // section is shown and must not react to Back there.
  useCloseOnBack(query !== '' && isVisible, () => files.show({ query: '' }))
  useCloseOnBack(selecting && isVisible, files.endSelection)
  useCloseOnBack(isOpen && isVisible, files.closeDetails, 'part', 'narrow')

  // A selection above the limit is refused as a whole, without uploading the first part of it.
  const upload = (selected: File[]) => {
    if (selected.length > MAX_FILES) files.workspace.notices.notify('Choose up to 100 files at a time.')
    else files.openDialog({ kind: 'upload', files: selected })
  }
  const backgroundActions = () => {
    // Import is inserted after the first entry, so this relies on `folderActions` listing the
    // action for adding a file first.
    const [addFile, ...others] = menuItems(folderActions(files))
    const choose = () => importField.current?.click()
    // Read when the menu opens. If there is no page yet, Import is left out.
    const isImportable = files.page?.canUpload === true
    return [addFile, isImportable && { label: 'Import', run: choose }, ...others].filter((action) => !!action)
  }
  const openMenu = (event: MouseEvent) => {
    const target = event.target as Element
    // React events also bubble out of portals, whose elements are elsewhere in the document, so
    // the target must really be inside the section. Controls and the file pane don't count as
    // background.
    const isBackground =
      section.current?.contains(target) && !target.closest('button, a, input, textarea, select, .file-pane')
    // While files are being selected, the list is empty, so no folder actions are offered.
    if (isBackground) openContextMenu(event, selecting ? [] : backgroundActions())
  }
  // Accepts only files, only where the page allows uploads, and only over the section's own
  // elements. Both drag handlers use this test, so they agree on what can be dropped.
  const acceptsDrop = ({ nativeEvent, target }: DragEvent) =>
    isFileDrag(nativeEvent) && files.page?.canUpload === true && section.current?.contains(target as Element) === true
  const handleDragOver = (event: DragEvent) => {
    if (!acceptsDrop(event)) return
    // Browsers allow a drop only where `dragover` is canceled.
    event.preventDefault()
    event.stopPropagation()
    event.dataTransfer.dropEffect = 'copy'
  }
  const handleDrop = async (event: DragEvent) => {
    if (!acceptsDrop(event)) return
    // Without this, the browser could open the dropped file in place of the app.
    event.preventDefault()
    // Taken before the wait below, because the user may open another folder while a dropped one is
    // being read. The folder is still uploaded to where it was dropped. `acceptsDrop` has already
    // made sure that there is a page.
    const context = { accountId: files.state.view.accountId, page: files.page! }
    try {
      // Has to be called before anything else is awaited, since the browser only gives access to
      // the dropped data during the event.
      const dropped = await readDroppedFiles(event.dataTransfer)
      // A folder arrives as an object with a `tree`, and plain files as an array, which goes
      // through the same limit as imported files.
      if ('tree' in dropped) files.openDialogIn(context, { kind: 'folder-upload', tree: dropped.tree })
      else upload(dropped)
    } catch (error) {
      files.workspace.notices.notify(errorMessage(error, 'This folder could not be read.'))
    }
  }
  const classes = [
    CLASS.filesWorkspace,
    'panel',
    `files-view-${layout}`,
    selecting && 'files-selecting',
    isOpen && 'file-open',
  ]
  return (
    <section
      ref={section}
      className={classes.filter(Boolean).join(' ')}
      aria-label="Files workspace"
      onKeyDown={(event) => isOpen && closeOnEscape(event, files.closeDetails)}
      onContextMenu={openMenu}
      onDragOver={handleDragOver}
      onDrop={handleDrop}
    >
      <div className="workspace-controls files-controls">
        <ShellSlot area="action" active={isVisible}>
          <AddFileButton />
        </ShellSlot>
        <ShellSlot area="tools" active={isVisible}>
          <SearchField
            {...SEARCHES[collection === 'folder' ? 'folder' : 'saved']}
            value={query}
            onChange={(text) => files.show({ query: text })}
            onEnter={() => files.list.openNow()}
          />
        </ShellSlot>
        <ShellSlot area="navigation" active={isVisible}>
          {hasColumn ? <FilesNavigation /> : <CompactNavigation />}
        </ShellSlot>
      </div>
      {isVisible && path.map(({ id }, depth) => <OpenFolder key={id} parentId={path[depth - 1]?.id ?? null} />)}
      <FileHeader />
      <div className="files-body">
        <FileList />
        <FilePane />
      </div>
      <FilesFooter />
      <FileField ref={importField} label="Files to import" multiple onFiles={upload} />
      <FileDialogs />
    </section>
  )
}

/** Makes the browser's Back button return from a folder to the one around it. */
function OpenFolder({ parentId }: { parentId: string | null }) {
  const files = useFiles()
  // One of these is mounted for each folder on the path. With a path of A and B, the one for B
  // returns to A, and the one for A passes null because no folder is around it.
  useCloseOnBack(true, () => files.showFolder(parentId))
  return null
}

function AddFileButton() {
  const files = useFiles()
  const hasColumn = useShellSlots() !== null
  // The button disappears during a selection, and while there is no page that allows uploads.
  const allowed = useStore(files, ({ selecting }) => !selecting && files.page?.canUpload === true)
  if (!allowed) return null
  return (
    <button
      type="button"
      className={`${CLASS.compose} ${CLASS.workbenchPrimary} ${CLASS.filesUpload}`}
      onClick={() => files.openDialog({ kind: 'upload' })}
    >
      <Icon name={hasColumn ? 'plus' : 'paperclip'} />
      {hasColumn ? 'Add File' : 'Upload'}
    </button>
  )
}
