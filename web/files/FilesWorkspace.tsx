import { type DragEvent, type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react'
import { errorMessage } from '../lib/error-message.ts'
import { useStore } from '../lib/use-store.ts'
import { toMenu } from '../ui/action.ts'
import { CLASS } from '../ui/class-names.ts'
import { openContextMenu } from '../ui/context-menu.ts'
import { EmptyState } from '../ui/EmptyState.tsx'
import { FileField } from '../ui/FileButton.tsx'
import { Icon } from '../ui/Icon.tsx'
import { isFileDrag } from '../ui/prevent-file-drops.ts'
import { SearchField } from '../ui/SearchField.tsx'
import { ShellSlot, useShellSlots } from '../ui/ShellSlot.tsx'
import { useCloseOnBack } from '../ui/use-close-on-back.ts'
import { useSection, useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { FilePane } from './detail/FilePane.tsx'
import { FileDialogs } from './FileDialogs.tsx'
import { placeActions } from './file-actions.ts'
import { Files } from './files-store.ts'
import { droppedFiles } from './folders/dropped-files.ts'
import { FileHeader } from './list/FileHeader.tsx'
import { FileList } from './list/FileList.tsx'
import { FilesFooter } from './list/FilesFooter.tsx'
import { CompactNavigation } from './navigation/CompactNavigation.tsx'
import { FilesNavigation } from './navigation/FilesNavigation.tsx'
import { MOST_FILES } from './transfer/transfer-row.ts'
import { FilesContext, useFiles } from './use-files.ts'
import '../ui/panel.css'
import '../ui/workspace-controls.css'
import './files-workspace.css'

interface FilesWorkspaceProps {
  /** Shows what another part of the page asked for. */
  wanted?: (files: Files) => void
}

export function FilesWorkspace({ wanted }: FilesWorkspaceProps) {
  const workspace = useWorkspace()
  const [files] = useState(() => new Files(workspace))
  useEffect(() => files.start(), [files])
  useEffect(() => {
    wanted?.(files)
  }, [files, wanted])
  const available = useStore(files, () => files.source !== undefined)
  return <FilesContext value={files}>{available ? <FilesPage /> : <FilesUnavailable />}</FilesContext>
}

const SEARCHES = {
  folder: {
    label: 'Search this folder',
    hint: 'Search filenames. Use * for any text or ? for one character.',
  },
  saved: { label: 'Search saved files', hint: 'Search saved filenames.' },
}

function FilesUnavailable() {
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
      </EmptyState>
    </section>
  )
}

function FilesPage() {
  const files = useFiles()
  const shown = useSection() === 'files'
  const hasColumn = useShellSlots() !== null
  const page = useRef<HTMLElement>(null)
  const chooser = useRef<HTMLInputElement>(null)
  const view = useStore(files.library, ({ value }) => value.view)
  const { collection, query } = useStore(files, (state) => state.view)
  const isOpen = useStore(files, ({ open }) => open !== null)
  const selecting = useStore(files, (state) => state.selecting)
  useCloseOnBack(isOpen && shown, files.closeDetails)

  const keyDown = (event: KeyboardEvent) => {
    const target = event.target as Element
    // React hands on the keys of dialogs, too.
    if (event.key !== 'Escape' || event.defaultPrevented || !page.current?.contains(target)) return
    if (isOpen && !target.matches('input, select')) files.closeDetails()
  }
  const upload = (picked: File[]) => {
    if (picked.length > MOST_FILES) files.workspace.notices.notify('Choose up to 100 files at a time.')
    else files.openDialog({ kind: 'upload', files: picked })
  }
  const groundActions = () => {
    const [addFile, ...others] = toMenu(placeActions(files))
    const choose = () => chooser.current?.click()
    const isImportable = files.page?.canUpload === true
    return [addFile, isImportable && { label: 'Import', run: choose }, ...others].filter((action) => !!action)
  }
  const menu = (event: MouseEvent) => {
    const target = event.target as Element
    const isGround = page.current?.contains(target) && !target.closest('button, a, input, textarea, select, .file-pane')
    if (isGround) openContextMenu(event, selecting ? [] : groundActions())
  }
  const takesDrop = ({ nativeEvent, target }: DragEvent) =>
    isFileDrag(nativeEvent) && files.page?.canUpload === true && page.current?.contains(target as Element) === true
  const dragOver = (event: DragEvent) => {
    if (!takesDrop(event)) return
    event.preventDefault()
    event.stopPropagation()
    event.dataTransfer.dropEffect = 'copy'
  }
  const drop = async (event: DragEvent) => {
    if (!takesDrop(event)) return
    event.preventDefault()
    const place = { accountId: files.state.view.accountId, page: files.page! }
    try {
      const dropped = await droppedFiles(event.dataTransfer)
      if ('tree' in dropped) files.openDialogIn(place, { kind: 'folder-upload', tree: dropped.tree })
      else upload(dropped)
    } catch (error) {
      files.workspace.notices.notify(errorMessage(error, 'This folder could not be read.'))
    }
  }
  const classes = [
    CLASS.filesWorkspace,
    'panel',
    `files-view-${view}`,
    selecting && 'files-selecting',
    isOpen && 'file-open',
  ]
  return (
    <section
      ref={page}
      className={classes.filter(Boolean).join(' ')}
      aria-label="Files workspace"
      onKeyDown={keyDown}
      onContextMenu={menu}
      onDragOver={dragOver}
      onDrop={drop}
    >
      <div className="workspace-controls files-controls">
        <ShellSlot area="action" active={shown}>
          <AddFileButton />
        </ShellSlot>
        <ShellSlot area="tools" active={shown}>
          <SearchField
            {...SEARCHES[collection === 'folder' ? 'folder' : 'saved']}
            value={query}
            onChange={(words) => files.show({ query: words })}
            onEnter={() => files.list.openNow()}
          />
        </ShellSlot>
        <ShellSlot area="navigation" active={shown}>
          {hasColumn ? <FilesNavigation /> : <CompactNavigation />}
        </ShellSlot>
      </div>
      <FileHeader />
      <div className="files-body">
        <FileList />
        <FilePane />
      </div>
      <FilesFooter />
      <FileField ref={chooser} label="Files to import" multiple onFiles={upload} />
      <FileDialogs />
    </section>
  )
}

function AddFileButton() {
  const files = useFiles()
  const hasColumn = useShellSlots() !== null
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
