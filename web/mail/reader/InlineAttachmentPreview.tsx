/*
 * Loads an attachment and previews it in place if it is an image or a PDF document. An effect
 * checks the format, looks for an earlier crash, fetches the file, compares its size and decodes
 * it, in this order. The resulting blob goes to Preview, which picks the PDF or the image view. A
 * failure in any of these steps appears as an alert with a retry button. One crash id connects the
 * check before loading with the detection while the preview is shown.
 */
import { type MouseEvent, useEffect } from 'react'
import type { MessageFile } from '../../api/message.ts'
import { listedMessageCrashId } from '../../api/message-display-error.ts'
import { forgetCrash, watchWhilePainted } from '../../lib/crash-detection.ts'
import { ImagePreview } from '../../preview/ImagePreview.tsx'
import { decodePreviewBlob } from '../../preview/preview.ts'
import { throwIfCrashed } from '../../preview/throw-if-crashed.ts'
import { useObjectUrl } from '../../preview/use-object-url.ts'
import { Alert } from '../../ui/Alert.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCrashDetection } from '../../ui/use-crash-detection.ts'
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

const PdfPreviewLazy = lazyComponent(
  () => import('../../preview/PdfPreview.tsx').then((module) => module.default),
  'Opening PDF...',
  { noPreload: true },
)

/** Shows an image or a PDF document below its attachment. */
export function InlineAttachmentPreview({ file, messageId, onExpand, onClose }: InlineAttachmentPreviewProps) {
  const source = useSource()
  const { attachment: fetchAttachment } = source
  const crashId = listedMessageCrashId(source, messageId, file.partId)
  const { data: blob, error, run, retry } = useLatestRequest<Blob>('The attachment could not load.')

  useEffect(() => {
    run(async (signal) => {
      const format = attachmentFormat(attachmentPreviewFile(file))
      // Checked before anything is fetched: the source may not offer attachments, the file may
      // have no part id, and other formats have no preview here.
      if (!fetchAttachment || !file.partId || (format?.kind !== 'image' && format?.kind !== 'pdf')) {
        throw new Error('This attachment cannot be previewed here.')
      }
      // Comes before the download, so that a file that crashed the page earlier isn't loaded and
      // decoded again until the user asks for it.
      await throwIfCrashed(crashId)
      const { blob } = await fetchAttachment(messageId, file.partId, signal)
      // The size has to match the listed one exactly. If 2,000 bytes are listed and 1,500 arrive,
      // the preview fails instead of showing part of a file.
      if (blob.size !== file.bytes) throw new Error('The attachment changed or exceeded the preview limit.')
      return (await decodePreviewBlob(blob, format.type, format.kind)).blob
    })
  }, [run, fetchAttachment, file, messageId, crashId])

  // Safari doesn't focus a button that is clicked, so the button takes the focus itself before the
  // dialog opens. It is already in view, so nothing needs to scroll.
  const expand = ({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
    // The dialog returns the focus to the element that had it.
    currentTarget.focus({ preventScroll: true })
    onExpand()
  }
  const tryAgain = () => {
    // Has to come before the retry, which would otherwise stop at the recorded crash again.
    forgetCrash(crashId)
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
        <strong dir="auto">{file.name}</strong>
        <button type="button" className="quiet" onClick={expand}>
          Open larger
        </button>
        <button type="button" className="quiet" onClick={onClose}>
          Close preview
        </button>
      </header>
      {error ? <Alert action={retryButton}>{error}</Alert> : <Preview blob={blob} name={file.name} crashId={crashId} />}
    </section>
  )
}

/**
 * Defined outside the component, so that the hook gets the same function on each render.
 */
const watchImage = (crashId: string) => watchWhilePainted(crashId, () => true)

function Preview({ blob, name, crashId }: { blob?: Blob; name: string; crashId: string }) {
  const pdf = blob?.type === 'application/pdf'
  // A PDF needs no object URL, because its view takes the blob itself. The hook still has to run,
  // so it gets undefined.
  const url = useObjectUrl(pdf ? undefined : blob)
  // Without a blob there is nothing to watch yet, so no crash id is passed.
  useCrashDetection(blob && crashId, url, watchImage)
  if (blob && pdf) return <PdfPreviewLazy name={name} blob={blob} crashId={crashId} />
  // Covers the time before the blob has arrived and before its URL exists.
  if (!url) return <StatusLine busy>Loading attachment preview...</StatusLine>
  return <ImagePreview url={url} alt={`Preview of ${name}`} tooLargeMessage="This image is too large to preview." />
}
