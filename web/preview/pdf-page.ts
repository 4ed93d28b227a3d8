import { AnnotationMode, type PDFDocumentProxy, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'

const MOST_PAGE_PIXELS = 16_777_216
const LONGEST_TEXT = 200_000

/** Draws a page, and gives what stands on it as text. */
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
  const ratio = Math.min(2, window.devicePixelRatio || 1)
  // Written so that a size that is no number fails, too.
  if (!(viewport.width * viewport.height * ratio ** 2 <= MOST_PAGE_PIXELS)) throw new Error('Page too large')

  canvas.width = Math.floor(viewport.width * ratio)
  canvas.height = Math.floor(viewport.height * ratio)
  canvas.style.width = `${viewport.width}px`
  canvas.style.height = `${viewport.height}px`
  const annotations = await shownAnnotations(page)
  signal.throwIfAborted()
  // Some programs write down what was filled in and leave the drawing of it to the viewer.
  for (const { id, fieldType, fieldValue: value, hasAppearance } of annotations)
    if (['Tx', 'Ch'].includes(fieldType!) && value?.length && !hasAppearance)
      pdf.annotationStorage.setValue(id, { value })
  const rendering = page.render({
    canvas,
    viewport,
    transform: ratio === 1 ? undefined : [ratio, 0, 0, ratio, 0, 0],
    // What people have filled in, signed and remarked. Nothing of it can be pressed.
    annotationMode: AnnotationMode.ENABLE_STORAGE,
    background: '#ffffff',
  })
  signal.addEventListener('abort', () => rendering.cancel(), { once: true })
  await rendering.promise
  drawNotes(canvas, annotations, (x, y) => viewport.convertToViewportPoint(x, y).map((at: number) => at * ratio))
  const texts = [await readText(page), entriesOf(annotations)]
  return texts.filter(Boolean).join('\n').slice(0, LONGEST_TEXT)
}

/** Some programs leave it to the viewer to show where on the page a note is. */
function drawNotes(
  canvas: HTMLCanvasElement,
  annotations: Annotation[],
  placeOf: (x: number, y: number) => number[],
): void {
  const pen = canvas.getContext('2d')!
  pen.fillStyle = '#facc15'
  pen.strokeStyle = '#713f12'
  for (const { subtype, hasAppearance, rect } of annotations) {
    if (subtype !== 'Text' || hasAppearance) continue
    const [left = 0, bottom = 0, right = 0, top = 0] = rect
    const [[x = 0, y = 0], [endX = 0, endY = 0]] = [placeOf(left, top), placeOf(right, bottom)]
    pen.fillRect(x, y, endX - x, endY - y)
    pen.strokeRect(x, y, endX - x, endY - y)
  }
}

/** `getTextContent` walks through the same stream in a way that Safari does not know. */
async function readText(page: PDFPageProxy): Promise<string> {
  const reader: ReadableStreamDefaultReader<Awaited<ReturnType<PDFPageProxy['getTextContent']>>> = page
    .streamTextContent()
    .getReader()
  let text = ''
  for (let part = await reader.read(); !part.done; part = await reader.read())
    for (const item of part.value.items) if ('str' in item) text += item.str + (item.hasEOL ? '\n' : ' ')
  return text.slice(0, LONGEST_TEXT)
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

/** The flags of an annotation that is not for the eye (ISO 32000-2, table 167). */
const UNSEEN = 0b100010

async function shownAnnotations(page: PDFPageProxy): Promise<Annotation[]> {
  const annotations: Annotation[] = await page.getAnnotations()
  return annotations.filter(({ annotationFlags }) => !(annotationFlags & UNSEEN))
}

/** What people have filled in and remarked is no part of the page's own text, and a note is drawn as a mere sign. */
function entriesOf(annotations: Annotation[]): string {
  const texts = annotations.flatMap(({ fieldType, fieldValue, password, contentsObj }) => {
    if (!fieldType) return contentsObj?.str
    return fieldType === 'Btn' || password ? [] : fieldValue
  })
  return [...new Set(texts)].filter((text) => text && typeof text === 'string').join('\n')
}
