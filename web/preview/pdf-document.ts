// The legacy build, because some supported browsers lack functions that the other one uses: Safari before 26.2 and
// Firefox 140 ESR.
import {
  GlobalWorkerOptions,
  getDocument,
  type PDFDocumentProxy,
  PDFWorker,
  version,
} from 'pdfjs-dist/legacy/build/pdf.mjs'
import rendererAddress from 'pdfjs-dist/legacy/build/pdf.renderer.min.mjs?worker&url'
import workerAddress from './pdf.worker.ts?worker&url'

GlobalWorkerOptions.workerSrc = workerAddress

const MAX_PAGES = 10_000
/** Enough for all common paper sizes scanned at 600 dpi. */
const MAX_IMAGE_PIXELS = 50_000_000
const MAX_CANVAS_BYTES = 67_108_864
const SHUTDOWN_TIMEOUT_MS = 1_000

/** Opens a PDF. The signal closes it and stops its workers. */
export async function openPdf(
  blob: Blob,
  password: string,
  signal: AbortSignal,
  onImageOmitted: () => void,
): Promise<PDFDocumentProxy> {
  const data = new Uint8Array(await blob.arrayBuffer())
  signal.throwIfAborted()
  // PDF.js loads these files from a folder next to the page.
  const files = new URL(`pdfjs-${version}/`, document.baseURI).href
  const worker = new PDFWorker()
  // Rendering in a worker doesn't block the page. WebKit loses images there, so it renders in the page.
  const rendererPorts = navigator.vendor.startsWith('Apple') ? [] : [new Worker(rendererAddress, { type: 'module' })]
  Object.assign(GlobalWorkerOptions, { rendererPorts })
  const loading = getDocument({
    data,
    worker,
    password: password || undefined,
    cMapUrl: `${files}cmaps/`,
    cMapPacked: true,
    standardFontDataUrl: `${files}standard_fonts/`,
    wasmUrl: `${files}wasm/`,
    iccUrl: `${files}iccs/`,
    useWorkerFetch: true,
    enableXfa: false,
    maxImageSize: MAX_IMAGE_PIXELS,
    canvasMaxAreaInBytes: MAX_CANVAS_BYTES,
  })
  const end = () => {
    loading.destroy().catch(() => {})
    // A document can keep the workers so busy that they never stop by themselves.
    setTimeout(() => {
      worker.destroy()
      for (const port of rendererPorts) port.terminate()
    }, SHUTDOWN_TIMEOUT_MS)
  }
  signal.addEventListener('abort', end, { once: true })
  const pdf = await loading.promise
  worker.port.addEventListener('message', ({ data }) => data === 'image-left-out' && onImageOmitted())
  if (pdf.numPages > MAX_PAGES) throw new Error('Too many pages')
  return pdf
}
