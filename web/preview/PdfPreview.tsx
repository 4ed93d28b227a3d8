/*
 * Opens a PDF, asks for a password if it needs one, and draws the chosen page on a canvas with its
 * text below. `usePdf` owns the document and hands it to `Pages`, which keeps the page number and
 * zoom and redraws whenever one of them or the available width changes. Both opening and drawing
 * run under an abort signal, and results that arrive after an abort are ignored. If drawing one
 * view takes too long, `Pages` calls back to abort the whole document, not just the page.
 */
import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { type FormEvent, useCallback, useEffect, useRef, useState } from 'react'
import { watchForCrash } from '../lib/crash-detection.ts'
import { downloadBlob } from '../lib/start-download.ts'
import { Alert } from '../ui/Alert.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useCrashDetection } from '../ui/use-crash-detection.ts'
import { FileText } from './FileText.tsx'
import { openPdf } from './pdf-document.ts'
import { drawPage } from './pdf-page.ts'
import './pdf-preview.css'
import './preview-tools.css'

/** In seconds. On an old computer, a large scan can take several. */
const RENDER_TIMEOUT_SECONDS = 20
/**
 * The value 0 isn't a scale but stands for fitting the page to the available width.
 */
const ZOOMS = [
  { value: 0, label: 'Fit width' },
  { value: 1, label: '100%' },
  { value: 1.5, label: '150%' },
  { value: 2, label: '200%' },
]

/**
 * Each submission creates a new object, so the PDF is opened again even if the same text is
 * entered twice. `attempts` selects the message and keeps the first opening from taking the focus.
 */
interface Password {
  text: string
  attempts: number
}

interface PdfPreviewProps {
  name: string
  blob: Blob
  crashId?: string
}

/** Shows a PDF read-only, one page at a time. */
export default function PdfPreview({ name, blob, crashId }: PdfPreviewProps) {
  const [password, setPassword] = useState<Password>({ text: '', attempts: 0 })
  const { pdf, message, locked, incomplete, abort } = usePdf(blob, password)
  const root = useRef<HTMLDivElement>(null)
  // The id is passed on only until the PDF is open or has failed. From then on, `Pages` passes it
  // while it renders.
  useCrashDetection(pdf || message ? undefined : crashId, blob, watchForCrash)

  // After a password was entered, focus the field for the next attempt, or the document.
  useEffect(() => {
    const next = (locked || pdf) && root.current?.querySelector<HTMLElement>('input, .pdf-page')
    // The focus is moved only if nobody else has it. It falls back to the body when the focused
    // password field is removed after unlocking. Someone who has moved on to another part of the
    // app isn't pulled back.
    const isFree = document.activeElement === document.body || root.current?.contains(document.activeElement)
    if (next && password.attempts && isFree) next.focus({ preventScroll: true })
  }, [locked, pdf, password])

  return (
    <div ref={root} className="pdf-preview">
      {!pdf && !message && <StatusLine busy>Reading PDF...</StatusLine>}
      {message && <Alert>{message}</Alert>}
      {locked && <PasswordForm onUnlock={(text) => setPassword({ text, attempts: password.attempts + 1 })} />}
      {incomplete && (
        <Alert action={<DownloadButton name={name} blob={blob} />}>
          Some images in this PDF are too large to show here and were left out.
        </Alert>
      )}
      {pdf && <Pages pdf={pdf} crashId={crashId} onTimeout={abort} />}
    </div>
  )
}

function DownloadButton({ name, blob }: Pick<PdfPreviewProps, 'name' | 'blob'>) {
  return (
    <button type="button" onClick={() => downloadBlob(name, blob)}>
      Download file
    </button>
  )
}

interface OpenedPdf {
  pdf?: PDFDocumentProxy
  message?: string
  locked?: boolean
  /** Whether images were omitted because they are too large. */
  incomplete?: boolean
}

/** Opens a PDF. `abort` closes it and stops its workers. */
function usePdf(blob: Blob, password: Password): OpenedPdf & { abort(): void } {
  const [opened, setOpened] = useState<OpenedPdf>({})
  // Lets `abort` reach the controller of the current opening, which is created inside the effect.
  const running = useRef<AbortController>(null)

  useEffect(() => {
    const controller = new AbortController()
    const { signal } = controller
    running.current = controller
    // Keep the password field while a password is being checked. If it were removed, it would lose the focus.
    setOpened(({ locked }) => ({ locked }))
    // Merges into the current state, so that the open document stays on screen when an image is
    // left out while a page is drawn.
    const onImageOmitted = () => !signal.aborted && setOpened((current) => ({ ...current, incomplete: true }))
    openPdf(blob, password.text, signal, onImageOmitted).then(
      (pdf) => !signal.aborted && setOpened({ pdf }),
      (error) => !signal.aborted && setOpened(openError(error, password.attempts)),
    )
    // Runs before the next blob or password is opened, so a slow earlier attempt can't overwrite
    // the result of a later one.
    return () => controller.abort()
  }, [blob, password])

  // Replacing the state drops `pdf`, which removes `Pages`. The function has to keep its identity,
  // because `useTimeLimit` depends on it and would start counting from zero with each new one.
  const abort = useCallback(() => {
    running.current?.abort()
    setOpened({ message: UNREADABLE_MESSAGE })
  }, [])
  return { ...opened, abort }
}

const UNREADABLE_MESSAGE = 'This PDF could not be opened. Download it to open in another app.'

/**
 * Only pdf.js's password error shows the password form, and any other failure is final. With 0
 * attempts the message asks for a password, and from 1 on it says that the last one was wrong.
 */
function openError(error: unknown, attempts: number): OpenedPdf {
  if (!(error instanceof Error) || error.name !== 'PasswordException') {
    return { message: UNREADABLE_MESSAGE }
  }
  return { locked: true, message: attempts ? 'That password did not unlock this PDF.' : 'This PDF needs a password.' }
}

/**
 * The field isn't controlled by React: its text is read on submit and then cleared, so that the
 * next attempt starts empty. An empty entry is submitted as well and counts as an attempt.
 */
function PasswordForm({ onUnlock }: { onUnlock(password: string): void }) {
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    onUnlock(String(new FormData(event.currentTarget).get('password')))
    event.currentTarget.reset()
  }
  return (
    <form className="pdf-password" onSubmit={submit}>
      <label>
        PDF password
        <input type="password" name="password" autoComplete="off" maxLength={1024} />
      </label>
      <button type="submit">Unlock preview</button>
    </form>
  )
}

function Pages({ pdf, crashId, onTimeout }: { pdf: PDFDocumentProxy; crashId?: string; onTimeout(): void }) {
  const [number, setNumber] = useState(1)
  const [zoom, setZoom] = useState(0)
  const area = useRef<HTMLDivElement>(null)
  const width = useContentWidth(area)
  const { canvas, rendering, message, text } = useRenderedPage(pdf, number, width, zoom)
  // Identifies what is being drawn, such as "2:600:1.5" for page 2 at 150%. As the key of the
  // canvas, it gives every view a new element, so a drawing that is still being stopped never
  // shares one with its successor. It also restarts the time limit.
  const view = `${number}:${width}:${zoom}`
  useTimeLimit(rendering ? view : undefined, onTimeout)
  useCrashDetection(rendering ? crashId : undefined, number, watchForCrash)
  /** Not `disabled`, because the focus would be lost on the first and last page. */
  const stepProps = (step: 1 | -1) => {
    // On page 1 of 2, the step -1 leads to 0, which doesn't exist. The button then remains
    // clickable but does nothing.
    const next = number + step
    const exists = next >= 1 && next <= pdf.numPages
    return { 'aria-disabled': !exists, onClick: () => exists && setNumber(next) }
  }

  return (
    <>
      <div className="preview-tools">
        <IconButton name="chevron-left" label="Previous page" {...stepProps(-1)} />
        <span role="status">
          Page {number} of {pdf.numPages}
        </span>
        <IconButton name="chevron-right" label="Next page" {...stepProps(1)} />
        <StatusLine busy={rendering}>{rendering && 'Rendering page...'}</StatusLine>
        <label>
          Zoom{' '}
          <select value={zoom} onChange={({ target }) => setZoom(Number(target.value))}>
            {ZOOMS.map(({ value, label }) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </select>
        </label>
      </div>
      {message && <Alert>{message}</Alert>}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard */}
      <section ref={area} className="pdf-page scroller" aria-label="PDF page view" tabIndex={0}>
        <canvas key={view} ref={canvas} role="img" aria-label={`PDF page ${number}`} />
      </section>
      <details className="pdf-text">
        <summary>Read page text</summary>
        <FileText text={text || 'No readable text on this page.'} />
      </details>
    </>
  )
}

/**
 * Calls `onTimeout` if rendering a view takes too long. A small file can describe a drawing that never ends, and that
 * uses up all memory. Hidden pages aren't rendered, so that time doesn't count.
 */
function useTimeLimit(renderingView: string | undefined, onTimeout: () => void): void {
  useEffect(() => {
    if (!renderingView) return
    let seconds = 0
    const watch = setInterval(() => {
      // Compares with `===` so that `onTimeout` is called once, even if the interval goes on.
      // While the page is hidden, the count pauses and isn't reset.
      if (!document.hidden && ++seconds === RENDER_TIMEOUT_SECONDS) onTimeout()
    }, 1000)
    return () => clearInterval(watch)
  }, [renderingView, onTimeout])
}

/**
 * Returns 600 until the observer has reported for the first time.
 */
function useContentWidth(area: { current: HTMLElement | null }): number {
  const [width, setWidth] = useState(600)
  useEffect(() => {
    // Rounding down avoids a redraw for a change within the same pixel: 432.2 and 432.7 both give
    // 432. The minimum of 100 covers an area that is collapsed and reports 0.
    const observer = new ResizeObserver(([entry]) => setWidth(Math.max(100, Math.floor(entry!.contentRect.width))))
    observer.observe(area.current!)
    return () => observer.disconnect()
  }, [area])
  return width
}

interface RenderedPage {
  rendering: boolean
  message: string
  text: string
}

function useRenderedPage(pdf: PDFDocumentProxy, number: number, width: number, zoom: number) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [page, setPage] = useState<RenderedPage>({ rendering: true, message: '', text: '' })

  // Effects run after the DOM is updated, so `canvas.current` is already the new element for this
  // view. Resetting the state first removes the text and error of the previous page while the next
  // one is drawn.
  useEffect(() => {
    const controller = new AbortController()
    const { signal } = controller
    setPage({ rendering: true, message: '', text: '' })
    drawPage(pdf, number, width, zoom, canvas.current!, signal).then(
      (text) => !signal.aborted && setPage({ rendering: false, message: '', text }),
      () => {
        const message = 'This page could not be displayed. Try another page or download the PDF.'
        // Stopping a drawing may reject as well, and that must not appear as an error on the view
        // that replaced it.
        if (!signal.aborted) setPage({ rendering: false, message, text: '' })
      },
    )
    return () => controller.abort()
  }, [pdf, number, width, zoom])

  return { canvas, ...page }
}
