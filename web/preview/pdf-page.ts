import { AnnotationMode, type PDFDocumentProxy, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'

const MAX_PAGE_PIXELS = 16_777_216
const MAX_TEXT_LENGTH = 200_000

/** Renders a page and returns its text. */
export async function drawPage(
  pdf: PDFDocumentProxy,
  number: number,
  width: number,
  zoom: number,
  canvas: HTMLCanvasElement,
  signal: AbortSignal,
): Promise<string> {
  const page = await pdf.getPage(number)
  signal.throwIfAborted()
  const scale = zoom || Math.min(2, width / page.getViewport({ scale: 1 }).width)
  const viewport = page.getViewport({ scale })
  // Building plans are too large for the full resolution of a Mac's display.
  const maxRatio = Math.max(1, Math.sqrt(MAX_PAGE_PIXELS / (viewport.width * viewport.height)))
  const ratio = Math.min(2, window.devicePixelRatio || 1, maxRatio)
  const canvasWidth = Math.floor(viewport.width * ratio)
  const canvasHeight = Math.floor(viewport.height * ratio)
  // Written like this so that NaN fails as well.
  if (!(canvasWidth * canvasHeight <= MAX_PAGE_PIXELS)) throw new Error('Page too large')

  canvas.width = canvasWidth
  canvas.height = canvasHeight
  canvas.style.width = `${viewport.width}px`
  canvas.style.height = `${viewport.height}px`
  const annotations = await visibleAnnotations(page)
  signal.throwIfAborted()
  // Some programs store the values of form fields, but leave it to the viewer to draw them.
  for (const { id, fieldType, fieldValue: value, hasAppearance } of annotations)
    if (['Tx', 'Ch'].includes(fieldType!) && value?.length && !hasAppearance)
      pdf.annotationStorage.setValue(id, { value })
  const rendering = page.render({
    canvas,
    viewport,
    transform: ratio === 1 ? undefined : [ratio, 0, 0, ratio, 0, 0],
    // Renders form values, signatures and notes. None of them are interactive.
    annotationMode: AnnotationMode.ENABLE_STORAGE,
    background: '#ffffff',
  })
  signal.addEventListener('abort', () => rendering.cancel(), { once: true })
  await rendering.promise
  drawNotes(canvas, annotations, (x, y) => viewport.convertToViewportPoint(x, y).map((at: number) => at * ratio))
  const texts = [await readText(page), annotationTexts(annotations)]
  return texts.filter(Boolean).join('\n').slice(0, MAX_TEXT_LENGTH)
}

/** Marks the position of notes that have no appearance of their own. */
function drawNotes(
  canvas: HTMLCanvasElement,
  annotations: Annotation[],
  toCanvas: (x: number, y: number) => number[],
): void {
  const context = canvas.getContext('2d')!
  context.fillStyle = '#facc15'
  context.strokeStyle = '#713f12'
  for (const { subtype, hasAppearance, rect } of annotations) {
    if (subtype !== 'Text' || hasAppearance) continue
    const [left = 0, bottom = 0, right = 0, top = 0] = rect
    const [[x = 0, y = 0], [endX = 0, endY = 0]] = [toCanvas(left, top), toCanvas(right, bottom)]
    context.fillRect(x, y, endX - x, endY - y)
    context.strokeRect(x, y, endX - x, endY - y)
  }
}

/** `getTextContent` iterates over the stream, which Safari doesn't support. */
async function readText(page: PDFPageProxy): Promise<string> {
  const reader: ReadableStreamDefaultReader<Awaited<ReturnType<PDFPageProxy['getTextContent']>>> = page
    .streamTextContent()
    .getReader()
  let text = ''
  for (let part = await reader.read(); !part.done; part = await reader.read())
    for (const item of part.value.items) if ('str' in item) text += item.str + (item.hasEOL ? '\n' : ' ')
  return text.slice(0, MAX_TEXT_LENGTH)
}

interface Annotation {
  id: string
  annotationFlags: number
  hasAppearance: boolean
  subtype: string
  rect: number[]
  fieldType?: string
  fieldValue?: string | string[] | null
  password?: boolean
  contentsObj?: { str: string }
}

/** The flags of invisible annotations (ISO 32000-2, table 167). */
const INVISIBLE_FLAGS = 0b100010

async function visibleAnnotations(page: PDFPageProxy): Promise<Annotation[]> {
  const annotations: Annotation[] = await page.getAnnotations()
  return annotations.filter(({ annotationFlags }) => !(annotationFlags & INVISIBLE_FLAGS))
}

/** Returns form values and notes, which aren't part of the page's own text. Notes are drawn only as an icon. */
function annotationTexts(annotations: Annotation[]): string {
  const texts = annotations.flatMap(({ fieldType, fieldValue, password, contentsObj }) => {
    if (!fieldType) return contentsObj?.str
    return fieldType === 'Btn' || password ? [] : fieldValue
  })
  return [...new Set(texts)].filter((text) => text && typeof text === 'string').join('\n')
}
