import { useStore } from '../lib/use-store.ts'
import { lazyPart } from '../ui/LazyPart.tsx'
import { FileSourcePreview } from './FileSourcePreview.tsx'
import type { OpenFileDialog } from './file-dialog.ts'
import { FileItemDialog } from './item/FileItemDialog.tsx'
import { useFiles } from './use-files.ts'

const FileSharingDialog = lazyPart(
  () => import('./item/FileSharingDialog.tsx').then((part) => part.FileSharingDialog),
  'Opening...',
  { seldom: true },
)
const OfficeEditorFrame = lazyPart(
  () => import('./office/OfficeEditorFrame.tsx').then((part) => part.OfficeEditorFrame),
  'Opening...',
  { seldom: true },
)
const SelectedFilesDialog = lazyPart(
  () => import('./selection/SelectedFilesDialog.tsx').then((part) => part.SelectedFilesDialog),
  'Opening...',
)
const CopyItemsDialog = lazyPart(
  () => import('./selection/CopyItemsDialog.tsx').then((part) => part.CopyItemsDialog),
  'Opening...',
)
const ZipDownloadDialog = lazyPart(
  () => import('./selection/ZipDownloadDialog.tsx').then((part) => part.ZipDownloadDialog),
  'Opening...',
)
const FileUploadQueue = lazyPart(
  () => import('./transfer/FileUploadQueue.tsx').then((part) => part.FileUploadQueue),
  'Opening...',
)
const StagedUploadsDialog = lazyPart(
  () => import('./transfer/StagedUploadsDialog.tsx').then((part) => part.StagedUploadsDialog),
  'Opening...',
  { seldom: true },
)
const FolderUploadDialog = lazyPart(
  () => import('./transfer/FolderUploadDialog.tsx').then((part) => part.FolderUploadDialog),
  'Opening...',
  { seldom: true },
)
const FolderUploadPlansDialog = lazyPart(
  () => import('./transfer/FolderUploadPlansDialog.tsx').then((part) => part.FolderUploadPlansDialog),
  'Opening...',
  { seldom: true },
)

/** What lies over the files: one dialog at a time, which stays until it closes itself, and those that were put aside. */
export function FileDialogs() {
  const files = useFiles()
  const dialog = useStore(files, (state) => state.dialog)
  const aside = useStore(files, (state) => state.aside)
  const all = dialog ? [...aside, dialog] : aside
  return all.map((one) => <AnyDialog key={one.number} dialog={one} isAside={one !== dialog} />)
}

function AnyDialog({ dialog, isAside }: { dialog: OpenFileDialog; isAside: boolean }) {
  const files = useFiles()
  const onClose = files.closeDialog
  const set = (wanted: boolean) => (wanted ? files.putAside(dialog) : files.bringBack(dialog))
  const besides = { isAside, show: 'Show upload', set }
  switch (dialog.kind) {
    case 'preview':
      return <FileSourcePreview {...dialog} onClose={onClose} />
    case 'document':
      return <OfficeEditorFrame {...dialog} />
    case 'share':
      return <FileSharingDialog {...dialog} onClose={onClose} />
    case 'upload':
    case 'replace':
      return <FileUploadQueue {...dialog} besides={besides} onClose={onClose} />
    case 'uploads':
      return <StagedUploadsDialog {...dialog} besides={besides} onClose={onClose} />
    case 'selection':
      return <SelectedFilesDialog {...dialog} />
    case 'copy':
      return <CopyItemsDialog {...dialog} />
    case 'zip':
      return <ZipDownloadDialog {...dialog} onClose={onClose} />
    case 'folder-upload':
      return <FolderUploadDialog {...dialog} besides={besides} onClose={onClose} />
    case 'folder-uploads':
      return <FolderUploadPlansDialog {...dialog} onClose={onClose} />
    default:
      return <FileItemDialog {...dialog} onClose={onClose} />
  }
}
