/*
 * Adapts a stored file to the general preview dialog, which receives a description of the file and
 * a function that loads its content.
 */
import type { FileItem } from '../../shared/files/files.ts'
import { FilePreviewDialog } from '../preview/FilePreviewDialog.tsx'
import { previewFormatOf, readPreviewResponse } from '../preview/preview.ts'
import type { DialogContext } from './file-dialog.ts'
import { displayName } from './file-texts.ts'
import { useFilesSource } from './use-files.ts'

interface FileSourcePreviewProps extends Pick<DialogContext, 'accountId'> {
  item: FileItem
  onClose(): void
}

/** Previews a stored file. */
export function FileSourcePreview({ item, accountId, onClose }: FileSourcePreviewProps) {
  const source = useFilesSource()
  // The later properties replace those of the item. An unknown size becomes 0.
  const file = { ...item, name: displayName(item), size: item.size ?? 0 }
  const load = async (signal: AbortSignal) => {
    // Without a preview format, the limit is 0.
    const { limit = 0 } = previewFormatOf(file) ?? {}
    return readPreviewResponse(await source.content(accountId, item, signal), file.size, limit, signal)
  }
  // JSON keeps the two IDs apart: "a" with "b-c" and "a-b" with "c" differ here, but would be
  // equal if joined by a hyphen.
  const crashId = JSON.stringify([accountId, item.id])
  return <FilePreviewDialog file={file} crashId={crashId} load={load} onClose={onClose} />
}
