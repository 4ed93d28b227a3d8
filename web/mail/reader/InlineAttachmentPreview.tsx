import { type MouseEvent, useEffect } from 'react'
import type { MessageFile } from '../../api/message.ts'
import { shownMessageMark } from '../../api/unshown-message.ts'
import { forgetCrash, markWhilePainted } from '../../lib/crash-marks.ts'
import { refuseCrashed } from '../../preview/crashed-preview.ts'
import { ImagePreview } from '../../preview/ImagePreview.tsx'
import { decodePreviewBlob } from '../../preview/preview.ts'
import { useObjectUrl } from '../../preview/use-object-url.ts'
import { Alert } from '../../ui/Alert.tsx'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCrashMark } from '../../ui/use-crash-mark.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { attachmentFormat, attachmentPreviewFile } from './attachment-files.ts'
import './inline-attachment-preview.css'

interface InlineAttachmentPreviewProps {
  file: MessageFile
  messageId: string
  onExpand(): void
  onClose(): void
}

const PdfPreviewLazy = lazyPart(
  () => import('../../preview/PdfPreview.tsx').then((part) => part.default),
  'Opening PDF...',
  { seldom: true },
)

/** An image or a PDF document right below its attachment. */
export function InlineAttachmentPreview({ file, messageId, onExpand, onClose }: InlineAttachmentPreviewProps) {
  const source = useSource()
  const { attachment: fetchAttachment } = source
  const mark = shownMessageMark(source, messageId, file.partId)
  const { answer: blob, error, run, retry } = useLatestRequest<Blob>('The attachment could not load.')

  useEffect(() => {
    run(async (signal) => {
      const format = attachmentFormat(attachmentPreviewFile(file))
      if (!fetchAttachment || !file.partId || (format?.kind !== 'image' && format?.kind !== 'pdf')) {
        throw new Error('This attachment cannot be previewed here.')
      }
      await refuseCrashed(mark)
      const { blob } = await fetchAttachment(messageId, file.partId, signal)
      if (blob.size !== file.bytes) throw new Error('The attachment changed or exceeded the preview limit.')
      return (await decodePreviewBlob(blob, format.type, format.kind)).blob
    })
  }, [run, fetchAttachment, file, messageId, mark])

  const expand = ({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
    // The dialog gives the focus back to what had it.
    currentTarget.focus({ preventScroll: true })
    onExpand()
  }
  const tryAgain = () => {
    forgetCrash(mark)
    retry()
  }
  const retryButton = (
    <button type="button" onClick={tryAgain}>
      Retry preview
    </button>
  )
  return (
    <section className="attachment-preview" aria-label={`Attachment preview: ${file.name}`}>
      <header>
        <strong>{file.name}</strong>
        <button type="button" className="quiet" onClick={expand}>
          Open larger
        </button>
        <button type="button" className="quiet" onClick={onClose}>
          Close preview
        </button>
      </header>
      {error ? <Alert action={retryButton}>{error}</Alert> : <Preview blob={blob} name={file.name} mark={mark} />}
    </section>
  )
}

const markWhileShown = (mark: string) => markWhilePainted(mark, () => true)

function Preview({ blob, name, mark }: { blob?: Blob; name: string; mark: string }) {
  const pdf = blob?.type === 'application/pdf'
  const url = useObjectUrl(pdf ? undefined : blob)
  useCrashMark(blob && mark, url, markWhileShown)
  if (blob && pdf) return <PdfPreviewLazy name={name} blob={blob} mark={mark} />
  if (!url) return <StatusLine busy>Loading attachment preview...</StatusLine>
  return <ImagePreview url={url} alt={`Preview of ${name}`} tooLarge="This image is too large to preview." />
}
