/*
 * Opens a saved email file and shows its headers, body and attachments. A worker parses the bytes
 * into a record, from which the HTML document is built once, with embedded images inserted.
 * `SavedEmail` then displays both and lets the reader switch between the formatted and the plain
 * body. Attachments are handed to the caller for previewing, and any failure on the way ends in
 * one fixed message.
 */
import { useEffect, useRef, useState } from 'react'
import { rasterTypeOf } from '../../shared/lib/image-bytes.ts'
import { decodeBase64 } from '../lib/decode-base64.ts'
import { formatDateTime } from '../lib/local-date-time.ts'
import { EMBEDDED_IMAGE_LIMIT, type InlineImages } from '../safe-html/message-document.ts'
import { Alert } from '../ui/Alert.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useCrashDetection } from '../ui/use-crash-detection.ts'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { DocumentFrame } from './DocumentFrame.tsx'
import type { PreviewFile } from './FilePreviewDialog.tsx'
import { FileText } from './FileText.tsx'
import { buildFileDocument } from './file-document.ts'
import { runWorker } from './run-worker.ts'
import { SavedEmailPartItem } from './SavedEmailPartItem.tsx'
import type { SavedEmailRecord } from './saved-email.ts'
import '../ui/address-list.css'
import './preview-tools.css'
import './saved-email-preview.css'

const PREVIEW_ERROR = 'This saved email could not be previewed. Download the original file to open it in another app.'

const startWorker = () => new Worker(new URL('./saved-email.worker.ts', import.meta.url), { type: 'module' })

interface SavedEmailPreviewProps {
  blob: Blob
  crashId?: string
  /** Called to preview an attachment. */
  onPreview(file: PreviewFile, content: Blob): void
}

export function SavedEmailPreview({ blob, crashId, onPreview }: SavedEmailPreviewProps) {
  const { data: openedEmail, error, run } = useLatestRequest<OpenedEmail>(PREVIEW_ERROR)
  useEffect(() => {
    run(async (signal) => {
      const bytes = await blob.arrayBuffer()
      const { message } = await runWorker<{ message?: SavedEmailRecord }>(startWorker, bytes, signal, [bytes])
      // A worker that finishes without a message is treated like one that fails. The text of this
      // error isn't displayed, because the alert below has its own.
      if (!message) throw new Error('Unreadable')
      return { email: message, document: buildFileDocument(message.html, inlineImages(message)) }
    })
  }, [run, blob])

  useCrashDetection(crashId, openedEmail)
  if (error) return <Alert>{PREVIEW_ERROR}</Alert>
  return openedEmail ? (
    <SavedEmail {...openedEmail} onPreview={onPreview} />
  ) : (
    <StatusLine busy>Opening saved email...</StatusLine>
  )
}

interface OpenedEmail {
  email: SavedEmailRecord
  /** The sanitized HTML document. */
  document: string
}

function SavedEmail({ email, document, onPreview }: OpenedEmail & Pick<SavedEmailPreviewProps, 'onPreview'>) {
  const [plain, setPlain] = useState(false)
  const parts = useRef<HTMLElement>(null)
  const { length } = email.attachments
  // Rows with an empty value are skipped when the list is rendered, so an email without Cc shows
  // no such line.
  const headers = [
    ['From', email.from],
    ['To', email.to],
    ['Cc', email.cc],
    ['Date', dateText(email.date)],
  ]
  // Scrolls first and then focuses without scrolling, so that the focus can't shift the position
  // again. The section has a `tabIndex` of -1, which lets a script focus it without adding a stop
  // for the Tab key.
  const showParts = () => {
    parts.current?.scrollIntoView({ block: 'start' })
    parts.current?.focus({ preventScroll: true })
  }

  return (
    <article className="eml-preview">
      <h3>{email.subject}</h3>
      <dl className="address-list">
        {headers.map(([name, value]) => value && <HeaderRow key={name} name={name!} value={value} />)}
      </dl>
      <div className="preview-tools">
        {email.html && email.text && (
          <button type="button" onClick={() => setPlain(!plain)}>
            {plain ? 'Show formatted message' : 'Show plain text'}
          </button>
        )}
        {length > 0 && (
          <button type="button" onClick={showParts}>
            {length} {length === 1 ? 'attachment' : 'attachments'}
          </button>
        )}
      </div>
      {email.html && !plain ? (
        <DocumentFrame title="Saved email body" document={document} />
      ) : (
        <FileText label="Saved email body" text={email.text || 'This email has no message body.'} />
      )}
      {length > 0 && (
        <section ref={parts} tabIndex={-1} aria-label="Saved email attachments">
          <h4>Attachments ({length})</h4>
          {email.attachments.map((part, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the attachments of a file never change their order
            <SavedEmailPartItem key={index} part={part} onPreview={onPreview} />
          ))}
        </section>
      )}
    </article>
  )
}

function HeaderRow({ name, value }: { name: string; value: string }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd>{value}</dd>
    </div>
  )
}

/**
 * Maps content ids to data URLs. Attachments without an id, above the size limit or without a
 * recognized image type are left out. If two share an id, the last one wins.
 */
function inlineImages({ attachments }: SavedEmailRecord): InlineImages {
  return new Map(
    attachments.flatMap(({ cid, content }) => {
      // The limit applies to the base64 text, which has 4 characters for every 3 bytes, and is
      // checked first so that large attachments aren't decoded for nothing. The type is derived
      // from the bytes, not from what the email declares.
      const type = cid && content.length < EMBEDDED_IMAGE_LIMIT && rasterTypeOf(decodeBase64(content))
      return type ? [[cid, `data:${type};base64,${content}`]] : []
    }),
  )
}

/**
 * A date that can't be parsed is shown as the email has it, because formatting needs a valid one.
 */
function dateText(date: string): string {
  return Number.isNaN(Date.parse(date)) ? date : formatDateTime(date)
}
