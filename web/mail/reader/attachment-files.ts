import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import type { TnefFile } from '../../../shared/mail/mail.ts'
import type { MessageFile } from '../../api/message.ts'
import { wholeKilobytes } from '../../lib/format-bytes.ts'
import type { PreviewFile } from '../../preview/FilePreviewDialog.tsx'
import { type PreviewFormat, previewFormatOf } from '../../preview/preview.ts'

export function attachmentPreviewFile({ name, bytes, mediaType, partId }: MessageFile): PreviewFile {
  // Without a size there is nothing to check the bytes against.
  return { name, size: bytes ?? -1, mediaType: mediaType ?? '', kind: 'file', downloadable: partId !== undefined }
}

export function tnefEntryFile({ name, size, mediaType }: TnefFile): PreviewFile {
  return { name, size, mediaType, kind: 'file', downloadable: true }
}

/** How a file can be shown, when it is small enough to be fetched for that. */
export function attachmentFormat(file: PreviewFile): PreviewFormat | null {
  const format = previewFormatOf(file)
  return format && file.size <= Math.min(format.limit, ATTACHMENT_LIMIT) ? format : null
}

/** "winmail.dat": what Outlook wraps its files in for others. */
export function isTnefAttachment({ name, mediaType = '' }: MessageFile): boolean {
  return /^application\/(?:vnd\.)?ms-tnef\b/i.test(mediaType) || name.trim().toLowerCase() === 'winmail.dat'
}

export function formatAttachmentSize(bytes: number): string {
  return bytes < 1_024 ? `${bytes} B` : wholeKilobytes(bytes)
}
