import type { MessageFile } from '../../api/message.ts'
import { shownMessageMark } from '../../api/unshown-message.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { FilePreviewDialog } from '../dialogs.ts'
import { attachmentPreviewFile } from './attachment-files.ts'

interface AttachmentPreviewDialogProps {
  file: MessageFile
  messageId: string
  onClose(): void
}

export function AttachmentPreviewDialog({ file, messageId, onClose }: AttachmentPreviewDialogProps) {
  const source = useSource()
  const { attachment: fetchAttachment } = source
  const load = async (signal: AbortSignal) => {
    if (!fetchAttachment || !file.partId) throw new Error('This attachment is unavailable.')
    return (await fetchAttachment(messageId, file.partId, signal)).blob
  }
  return (
    <FilePreviewDialog
      file={attachmentPreviewFile(file)}
      mark={shownMessageMark(source, messageId, file.partId)}
      load={load}
      label="ATTACHMENT PREVIEW"
      onClose={onClose}
    />
  )
}
