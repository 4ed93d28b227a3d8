import type { FileItem } from '../../shared/files/files.ts'
import { FilePreviewDialog } from '../preview/FilePreviewDialog.tsx'
import { previewFormatOf, readPreviewResponse } from '../preview/preview.ts'
import type { FilePlace } from './file-dialog.ts'
import { shownName } from './file-texts.ts'
import { useFilesSource } from './use-files.ts'

interface FileSourcePreviewProps extends Pick<FilePlace, 'accountId'> {
  item: FileItem
  onClose(): void
}

/** A stored file, shown in the page. */
export function FileSourcePreview({ item, accountId, onClose }: FileSourcePreviewProps) {
  const source = useFilesSource()
  const file = { ...item, name: shownName(item), size: item.size ?? 0 }
  const load = async (signal: AbortSignal) => {
    const { limit = 0 } = previewFormatOf(file) ?? {}
    return readPreviewResponse(await source.content(accountId, item, signal), file.size, limit, signal)
  }
  const mark = JSON.stringify([accountId, item.id])
  return <FilePreviewDialog file={file} crashId={mark} load={load} onClose={onClose} />
}
