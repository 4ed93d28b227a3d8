import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import type { TnefFile } from '../../../shared/mail/mail.ts'
import type { MessageFile } from '../../api/message.ts'
import { formatKilobytes } from '../../lib/format-bytes.ts'
import type { PreviewFile } from '../../preview/FilePreviewDialog.tsx'
import { type PreviewFormat, previewFormatOf } from '../../preview/preview.ts'

export function attachmentPreviewFile({ name, bytes, mediaType, partId }: MessageFile): PreviewFile {
  // -1 if the size is unknown, as the content can't be checked then.
  return { name, size: bytes ?? -1, mediaType: mediaType ?? '', kind: 'file', downloadable: partId !== undefined }
}

export function tnefEntryFile({ name, size, mediaType }: TnefFile): PreviewFile {
  return { name, size, mediaType, kind: 'file', downloadable: true }
}

/** The preview format of a file, if it is small enough. */
export function attachmentFormat(file: PreviewFile): PreviewFormat | null {
  const format = previewFormatOf(file)
  return format && file.size <= Math.min(format.limit, ATTACHMENT_LIMIT) ? format : null
}

/** Whether an attachment is a "winmail.dat" file, in which Outlook wraps attachments. */
export function isTnefAttachment({ name, mediaType = '' }: MessageFile): boolean {
  return /^application\/(?:vnd\.)?ms-tnef\b/i.test(mediaType) || name.trim().toLowerCase() === 'winmail.dat'
}

export function formatAttachmentSize(bytes: number): string {
  return bytes < 1_024 ? `${bytes} B` : formatKilobytes(bytes)
}
