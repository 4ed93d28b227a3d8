/*
 * Previews one attachment of a message in the file dialog. The dialog gets a `load` function that
 * fetches the content from the current source and passes the abort signal on to it.
 */
import type { MessageFile } from '../../api/message.ts'
import { listedMessageCrashId } from '../../api/message-display-error.ts'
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
    // Thrown inside the async function, so a missing part id rejects the load instead of breaking
    // the rendering.
    if (!fetchAttachment || !file.partId) throw new Error('This attachment is unavailable.')
    return (await fetchAttachment(messageId, file.partId, signal)).blob
  }
  return (
    <FilePreviewDialog
      file={attachmentPreviewFile(file)}
      crashId={listedMessageCrashId(source, messageId, file.partId)}
      load={load}
      label="ATTACHMENT PREVIEW"
      onClose={onClose}
    />
  )
}
