// Browsers that the page supports lack what the other build calls: Safari before 26.2, Firefox 140 ESR.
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

const MOST_PAGES = 10_000
/** Enough for paper of any usual size that was scanned at 600 dots an inch. */
const MOST_IMAGE_PIXELS = 50_000_000
const CANVAS_BYTES = 67_108_864
const TIME_TO_END = 1_000

/** The signal ends the document together with its workers. */
export async function openPdf(
  blob: Blob,
  password: string,
  signal: AbortSignal,
  onImageLeftOut: () => void,
): Promise<PDFDocumentProxy> {
  const data = new Uint8Array(await blob.arrayBuffer())
  signal.throwIfAborted()
  // The renderer's own files lie beside the page.
  const files = new URL(`pdfjs-${version}/`, document.baseURI).href
  const worker = new PDFWorker()
  // What takes long to draw holds up a worker, not the page. In those of Safari's engine images get lost.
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
    maxImageSize: MOST_IMAGE_PIXELS,
    canvasMaxAreaInBytes: CANVAS_BYTES,
  })
  const end = () => {
    loading.destroy().catch(() => {})
    // A document can keep the workers too busy to ever end by themselves.
    setTimeout(() => {
      worker.destroy()
      for (const port of rendererPorts) port.terminate()
    }, TIME_TO_END)
  }
  signal.addEventListener('abort', end, { once: true })
  const pdf = await loading.promise
  worker.port.addEventListener('message', ({ data }) => data === 'image-left-out' && onImageLeftOut())
  if (pdf.numPages > MOST_PAGES) throw new Error('Too many pages')
  return pdf
}
