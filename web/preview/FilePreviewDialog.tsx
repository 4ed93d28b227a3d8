/*
 * Picks a format from the description of a file, loads the content through the caller's function,
 * checks and decodes it, and hands the result to the viewer for its kind. The state of the request
 * decides whether the dialog shows a loading line, an alert or the content. Whether text is
 * formatted is kept in the dialog and not in the text viewer, because the note in the footer and
 * the crash detection depend on it too. A saved email renders the same dialog again for an
 * attachment, so dialogs can be nested.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { forgetCrash } from '../lib/crash-detection.ts'
import { Alert } from '../ui/Alert.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { ErrorBoundary } from '../ui/ErrorBoundary.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useCrashDetection } from '../ui/use-crash-detection.ts'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { FileText } from './FileText.tsx'
import { ImagePreview } from './ImagePreview.tsx'
import { MediaPreview } from './MediaPreview.tsx'
import { decodePreviewBlob, type PreviewableFile, type PreviewFormat, previewFormatOf } from './preview.ts'
import { throwIfCrashed } from './throw-if-crashed.ts'
import { useObjectUrl } from './use-object-url.ts'
import './file-preview-dialog.css'
import './preview-tools.css'

export type PreviewFile = PreviewableFile

interface FilePreviewDialogProps {
  /** Must be supported by `previewFormatOf`. */
  file: PreviewFile
  load(signal: AbortSignal): Promise<Blob>
  /** Identifies the file for the crash detection. */
  crashId?: string
  label?: string
  onClose(): void
}

type Decoded = Awaited<ReturnType<typeof decodePreviewBlob>>

/**
 * The dynamic import keeps the PDF viewer out of this dialog's own code. It is the only one of the
 * four viewers that sets `noPreload`.
 */
const PdfPreviewLazy = lazyComponent(
  () => import('./PdfPreview.tsx').then((module) => module.default),
  'Opening PDF viewer...',
  { noPreload: true },
)
const SavedEmailPreview = lazyComponent(
  () => import('./SavedEmailPreview.tsx').then((module) => module.SavedEmailPreview),
  'Opening saved email...',
)
const MarkdownPreview = lazyComponent(
  () => import('./FormattedPreview.tsx').then((module) => module.MarkdownPreview),
  'Formatting document...',
)
const HtmlPreview = lazyComponent(
  () => import('./FormattedPreview.tsx').then((module) => module.HtmlPreview),
  'Formatting document...',
)

/** Shows a file, read-only and isolated from the page. The caller loads its content. */
export function FilePreviewDialog({ file, load, crashId, label = 'FILE PREVIEW', onClose }: FilePreviewDialogProps) {
  // Without a supported format, `start` requests nothing and no content is rendered.
  const format = previewFormatOf(file)
  const { data: decoded, busy, error, run, retry } = useLatestRequest<Decoded>('The preview could not load.')
  const [formatted, setFormatted] = useState(false)

  // As an effect event, this reads the current props without making them dependencies. A caller
  // that passes a new `load` function with every render therefore doesn't start the download
  // again.
  const start = useEffectEvent(() => {
    if (!format) return
    run(async (signal) => {
      // Comes before `load`, so that a file for which this throws is neither fetched nor decoded.
      await throwIfCrashed(crashId)
      return checkedPreview(await load(signal), file.size, format)
    })
  })
  // Runs only on mounting. To show another file, the caller has to mount another dialog.
  useEffect(() => start(), [])

  // An email is always shown in isolation, text only while it is formatted. Everything else gets
  // the shorter note.
  const isolated = formatted || format?.kind === 'email'
  const note = isolated ? 'Read-only. Links and external images are disabled.' : 'Read-only preview'
  const title = (
    <>
      <small className="kicker">{label}</small>
      {file.name}
    </>
  )
  const footer = (
    <>
      <span className="dialog-note">{note}</span>
      <button type="button" onClick={onClose}>
        Done
      </button>
    </>
  )
  // The crash has to be forgotten first, because the repeated request would otherwise stop at
  // `throwIfCrashed` again.
  const tryAgain = () => {
    if (crashId) forgetCrash(crashId)
    retry()
  }
  const retryButton = (
    <button type="button" onClick={tryAgain}>
      Retry preview
    </button>
  )
  // A viewer that throws while rendering is replaced by an alert inside the dialog, so the title
  // and the Done button remain.
  return (
    <Dialog
      title={title}
      closeLabel="Close file preview"
      className="file-preview-dialog"
      footer={footer}
      onClose={onClose}
    >
      {busy && <StatusLine busy>Loading preview...</StatusLine>}
      {error && <Alert action={retryButton}>{error}</Alert>}
      {!busy && !error && decoded && format && (
        <ErrorBoundary fallback={(retry) => <Alert onRetry={retry}>This file could not be displayed.</Alert>}>
          <Content
            file={file}
            crashId={crashId}
            format={format}
            decoded={decoded}
            formatted={formatted}
            onFormatted={setFormatted}
          />
        </ErrorBoundary>
      )}
    </Dialog>
  )
}

/**
 * Checks the length before anything is decoded. A PDF reported with 5,000 bytes is rejected if
 * 4,999 arrive, but a text reported with 3 bytes may have 6. The limit of the format applies to
 * every kind, text included.
 */
async function checkedPreview(blob: Blob, size: number, { type, kind, limit }: PreviewFormat): Promise<Decoded> {
  // Stalwart reports the size that attached text has in UTF-8, even if it is in another encoding.
  if (blob.size > limit || (blob.size !== size && kind !== 'text'))
    throw new Error('The preview contents changed or exceeded the preview limit. Close this preview and refresh.')
  return decodePreviewBlob(blob, type, kind)
}

interface ContentProps {
  file: PreviewFile
  crashId?: string
  format: PreviewFormat
  decoded: Decoded
  formatted: boolean
  onFormatted(formatted: boolean): void
}

function Content({ file, crashId, format, decoded, formatted, onFormatted }: ContentProps) {
  const { kind } = format
  // Must stay above the returns, because React needs the same hooks in every render.
  useCrashDetection(crashId, formatted)
  if (kind === 'email') return <EmailFile blob={decoded.blob} crashId={crashId} />
  if (kind === 'pdf') return <PdfPreviewLazy name={file.name} blob={decoded.blob} crashId={crashId} />
  // Only image, audio and video are left here, which is also what the type of `MediaFile` accepts.
  if (kind !== 'text') return <MediaFile kind={kind} name={file.name} blob={decoded.blob} />
  // An empty text is valid: the source view then shows "Empty file." instead of a blank area.
  return <TextFile text={decoded.text ?? ''} format={format} formatted={formatted} onFormatted={onFormatted} />
}

/** Shows a saved email, and a preview of its attachments in another dialog. */
function EmailFile({ blob, crashId }: { blob: Blob; crashId?: string }) {
  // Keeps the content next to the description, because it came with the email and needs no
  // request. The inner dialog still checks it, so `file.size` must be the exact length of
  // `content` unless the part is text. Clearing the state closes that dialog.
  const [part, setPart] = useState<{ file: PreviewFile; content: Blob }>()
  return (
    <>
      <SavedEmailPreview blob={blob} crashId={crashId} onPreview={(file, content) => setPart({ file, content })} />
      {part && (
        <FilePreviewDialog file={part.file} load={async () => part.content} onClose={() => setPart(undefined)} />
      )}
    </>
  )
}

function MediaFile({ kind, name, blob }: { kind: 'image' | 'audio' | 'video'; name: string; blob: Blob }) {
  const [actualSize, setActualSize] = useState(false)
  const url = useObjectUrl(blob)
  // Renders nothing until there is a URL, so that no viewer starts without a source.
  if (!url) return null
  if (kind !== 'image') return <MediaPreview kind={kind} name={name} url={url} />
  return (
    <>
      <Toolbar>
        <button type="button" aria-pressed={actualSize} onClick={() => setActualSize(!actualSize)}>
          {actualSize ? 'Fit image' : 'Actual size'}
        </button>
      </Toolbar>
      {/* In Safari, the keyboard only scrolls what can have the focus. */}
      <div className="image-area" tabIndex={actualSize ? 0 : undefined}>
        <ImagePreview
          url={url}
          alt={name}
          className={actualSize ? 'actual-size' : undefined}
          tooLargeMessage="This image is too large to display here. Download it instead."
        />
      </div>
    </>
  )
}

type TextFileProps = Pick<ContentProps, 'format' | 'formatted' | 'onFormatted'> & { text: string }

function TextFile({ text, format, formatted, onFormatted }: TextFileProps) {
  // Kept here and not in `FileText`, which is unmounted while the formatted view is shown. The
  // choice is still there after switching back.
  const [wrap, setWrap] = useState(true)
  // If neither is set, there is no button to switch, so `formatted` keeps its initial false and
  // the source is shown.
  const { formattedMarkdown, formattedHtml } = format
  return (
    <>
      <Toolbar>
        {!formatted && (
          <button type="button" aria-pressed={wrap} onClick={() => setWrap(!wrap)}>
            Wrap lines
          </button>
        )}
        {formattedMarkdown || formattedHtml ? (
          <button type="button" aria-pressed={formatted} onClick={() => onFormatted(!formatted)}>
            {formatted ? 'Show source' : 'Formatted preview'}
          </button>
        ) : (
          <small>Source text only</small>
        )}
      </Toolbar>
      {formatted && formattedMarkdown && <MarkdownPreview source={text} />}
      {formatted && formattedHtml && <HtmlPreview source={text} />}
      {!formatted && <FileText label="File text" text={text || 'Empty file.'} wrap={wrap} />}
    </>
  )
}

function Toolbar({ children }: { children: ReactNode }) {
  return <div className="preview-tools">{children}</div>
}
