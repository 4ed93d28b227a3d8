/*
 * Turns the dialog state of the files store into components. The open dialog and the hidden ones
 * go through the same list, and a switch on `kind` picks the component for each. Closing, hiding
 * and showing are calls back to the store. The preview and the item dialog are imported directly,
 * while the others are fetched through dynamic imports.
 */
import { useStore } from '../lib/use-store.ts'
import type { Aside } from '../ui/AsideBar.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { FileSourcePreview } from './FileSourcePreview.tsx'
import type { OpenFileDialog } from './file-dialog.ts'
import { FileItemDialog } from './item/FileItemDialog.tsx'
import { useFiles } from './use-files.ts'

/**
 * The dynamic import keeps the dialog's code out of the static imports, and `then` picks its named
 * export as the component.
 */
const FileSharingDialog = lazyComponent(
  () => import('./item/FileSharingDialog.tsx').then((module) => module.FileSharingDialog),
  'Opening...',
  { noPreload: true },
)
const OfficeEditorFrame = lazyComponent(
  () => import('./office/OfficeEditorFrame.tsx').then((module) => module.OfficeEditorFrame),
  'Opening...',
  { noPreload: true },
)
const SelectedFilesDialog = lazyComponent(
  () => import('./selection/SelectedFilesDialog.tsx').then((module) => module.SelectedFilesDialog),
  'Opening...',
)
const CopyItemsDialog = lazyComponent(
  () => import('./selection/CopyItemsDialog.tsx').then((module) => module.CopyItemsDialog),
  'Opening...',
)
const ZipDownloadDialog = lazyComponent(
  () => import('./selection/ZipDownloadDialog.tsx').then((module) => module.ZipDownloadDialog),
  'Opening...',
)
const FileUploadQueue = lazyComponent(
  () => import('./transfer/FileUploadQueue.tsx').then((module) => module.FileUploadQueue),
  'Opening...',
)
const StagedUploadsDialog = lazyComponent(
  () => import('./transfer/StagedUploadsDialog.tsx').then((module) => module.StagedUploadsDialog),
  'Opening...',
  { noPreload: true },
)
const FolderUploadDialog = lazyComponent(
  () => import('./transfer/FolderUploadDialog.tsx').then((module) => module.FolderUploadDialog),
  'Opening...',
  { noPreload: true },
)
const FolderUploadPlansDialog = lazyComponent(
  () => import('./transfer/FolderUploadPlansDialog.tsx').then((module) => module.FolderUploadPlansDialog),
  'Opening...',
  { noPreload: true },
)

/** Renders the open dialog, and the hidden ones that continue an upload in the background. */
export function FileDialogs() {
  const files = useFiles()
  const dialog = useStore(files, (state) => state.dialog)
  const hidden = useStore(files, (state) => state.hiddenDialogs)
  // A dialog must not be in both places, or two list entries would have the same key.
  const all = dialog ? [...hidden, dialog] : hidden
  // The number as key keeps a component mounted when its dialog moves between open and hidden, so
  // a running upload keeps its state. The open dialog is recognized by identity, so a copy of it
  // would count as hidden.
  return all.map((each) => <AnyDialog key={each.number} dialog={each} isHidden={each !== dialog} />)
}

function AnyDialog({ dialog, isHidden }: { dialog: OpenFileDialog; isHidden: boolean }) {
  const files = useFiles()
  const onClose = files.closeDialog
  // Only the upload queue, the staged uploads and the folder upload receive this. The other
  // dialogs aren't told whether they are hidden.
  const aside: Aside = {
    isHidden,
    // The parameter is the requested state and shadows the current one from the props.
    setHidden: (isHidden) => (isHidden ? files.hideDialog(dialog) : files.showDialog(dialog)),
    showLabel: 'Show upload',
  }
  switch (dialog.kind) {
    case 'preview':
      return <FileSourcePreview {...dialog} onClose={onClose} />
    case 'document':
      return <OfficeEditorFrame {...dialog} />
    case 'share':
      return <FileSharingDialog {...dialog} onClose={onClose} />
    // Both kinds share the queue, which can tell them apart by the `kind` in the spread
    // properties.
    case 'upload':
    case 'replace':
      return <FileUploadQueue {...dialog} aside={aside} onClose={onClose} />
    case 'uploads':
      return <StagedUploadsDialog {...dialog} aside={aside} onClose={onClose} />
    case 'selection':
      return <SelectedFilesDialog {...dialog} />
    case 'copy':
      return <CopyItemsDialog {...dialog} />
    case 'zip':
      return <ZipDownloadDialog {...dialog} onClose={onClose} />
    case 'folder-upload':
      return <FolderUploadDialog {...dialog} aside={aside} onClose={onClose} />
    case 'folder-uploads':
      return <FolderUploadPlansDialog {...dialog} onClose={onClose} />
    // Takes all remaining kinds. A new kind without its own case also ends up here, where its
    // properties are checked against those of `FileItemDialog`.
    default:
      return <FileItemDialog {...dialog} onClose={onClose} />
  }
}
