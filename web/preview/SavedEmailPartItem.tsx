/*
 * Shows one attachment of a saved email as a row with its name, size, a download link and, where
 * possible, a preview button. The base64 content is decoded into a blob, which supplies the size,
 * the link and the content given to the preview.
 */
import { useMemo } from 'react'
import { decodeBase64 } from '../lib/decode-base64.ts'
import { formatKilobytes } from '../lib/format-bytes.ts'
import { Icon } from '../ui/Icon.tsx'
import type { PreviewFile } from './FilePreviewDialog.tsx'
import { previewFormatOf } from './preview.ts'
import type { SavedEmailPart } from './saved-email.ts'
import { useObjectUrl } from './use-object-url.ts'

interface SavedEmailPartItemProps {
  part: SavedEmailPart
  onPreview(file: PreviewFile, content: Blob): void
}

export function SavedEmailPartItem({ part, onPreview }: SavedEmailPartItemProps) {
  // Decoded once per part. Without the memo, each render would decode it again and pass a new blob
  // to `useObjectUrl`.
  const blob = useMemo(() => base64ToBlob(part), [part])
  const url = useObjectUrl(blob)
  const file: PreviewFile = { name: part.name, size: blob.size, mediaType: part.type, kind: 'file', downloadable: true }
  const format = previewFormatOf(file)
  // Messages inside a message aren't previewed, because each could contain another one.
  const previewable = format && format.kind !== 'email' && blob.size <= format.limit

  return (
    <div className="saved-part">
      <Icon name="file-text" />
      <span className="part-name" title={part.name}>
        {part.name}
      </span>
      <small>{formatKilobytes(blob.size)}</small>
      {previewable && (
        <button type="button" aria-label={`Preview ${part.name}`} onClick={() => onPreview(file, blob)}>
          Preview
        </button>
      )}
      <a
        className="button"
        href={url}
        download={safeFileName(part.name)}
        aria-label={`Download ${part.name}`}
        draggable={false}
      >
        Download
      </a>
    </div>
  )
}

/** Uses a type that browsers don't display. Opened in a tab, an untrusted HTML file would run with Tavro's origin. */
function base64ToBlob({ content }: SavedEmailPart): Blob {
  return new Blob([decodeBase64(content)], { type: 'application/octet-stream' })
}

/**
 * Replaces slashes, backslashes and the control characters below U+007F by underscores, so
 * "a/b.txt" becomes "a_b.txt". The lookahead leaves U+007F to U+009F as they are.
 */
function safeFileName(name: string): string {
  return name.normalize().replace(/[\\/]|(?![\u007f-\u009f])\p{Cc}/gu, '_')
}
