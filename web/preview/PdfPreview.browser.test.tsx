/*
 * Tests the PDF preview in a real browser with small PDFs that are assembled as text. `file`
 * numbers the objects and writes the cross-reference table, and the other builders supply it with
 * pages, forms, images or drawings that take too long. The tests then read the page text, the
 * canvas pixels or the messages. Some of them fake the interval timer, which is why globals and
 * timers are restored after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../styles/index.css'
import PdfPreview from './PdfPreview.tsx'

/** Creates a document with one line of text on each page. Pages are square. */
function pdf(texts: string[], side = 300): Blob {
  // Objects 1 to 3 are the catalog, the page tree and the font. Each page then takes two numbers,
  // first the page and then its content: two texts give pages 4 and 6 with contents 5 and 7.
  const kids = texts.map((_, i) => `${4 + i * 2} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${texts.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...texts.flatMap((text, i) => {
      // The text goes into a PDF string without escaping, so it must not contain backslashes or
      // unbalanced parentheses.
      const content = `BT /F1 24 Tf 20 100 Td (${text}) Tj ET`
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${side} ${side}] /Contents ${5 + i * 2} 0 R /Resources << /Font << /F1 3 0 R >> >> >>`,
        `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
      ]
    }),
  ]
  return file(objects)
}

/**
 * Numbers the objects from 1 by their position, so references inside them must match that order,
 * and the catalog must come first because the trailer names object 1 as the root. Offsets are
 * counted in characters, which equals bytes only as long as the objects are plain ASCII.
 */
function file(objects: string[]): Blob {
  let source = '%PDF-1.4\n'
  const offsets = objects.map((object, i) => {
    const offset = source.length
    source += `${i + 1} 0 obj\n${object}\nendobj\n`
    // Table entries have a fixed width, with ten digits for the offset. The header takes 9
    // characters, so the first object is listed as 0000000009.
    return String(offset).padStart(10, '0')
  })
  const table = offsets.map((offset) => `${offset} 00000 n \n`).join('')
  // By now `source` holds the header and all objects, so its length is the position where the
  // table begins. The size is one higher than the number of objects because entry 0, the head of
  // the free list, counts too.
  const end = `trailer << /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${source.length}\n%%EOF`
  return new Blob([`${source}xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}${end}`])
}

// Runs after failed tests too, so that a faked interval or pixel ratio can't leak into the next
// test.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('shows one page at a time with its text, and keeps the focus on "Next page" at the end', async () => {
  const screen = await render(<PdfPreview name="a.pdf" blob={pdf(['First page', 'Second page'])} />)
  await expect.element(screen.getByText('Page 1 of 2')).toBeVisible()
  await expect.poll(() => screen.container.textContent).toContain('First page')
  const canvas = screen.container.querySelector('canvas')!
  expect(canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data).toContain(0)

  const next = screen.getByRole('button', { name: 'Next page' })
  await next.click()
  await expect.poll(() => screen.container.textContent).toContain('Second page')
  await expect.element(next).toHaveAttribute('aria-disabled', 'true')
  await expect.element(next).toHaveFocus()
  // The page is 300 wide, so 200% has to give 600 CSS pixels.
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('200%')
  await expect.poll(() => screen.container.querySelector('canvas')!.style.width).toBe('600px')
})

test('zooms into a building plan on a display with a high resolution', async () => {
  // With two device pixels per CSS pixel, this page at full resolution would need 6000 × 6000 = 36
  // million canvas pixels. The test asks only for the right size in CSS pixels.
  vi.stubGlobal('devicePixelRatio', 2)
  const screen = await render(<PdfPreview name="a.pdf" blob={pdf(['Plan'], 3_000)} />)
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('100%')
  await expect.poll(() => screen.container.querySelector('canvas')!.style.width).toBe('3000px')
})

test('keeps a swipe at the edge of an enlarged page from moving what is around it', async () => {
  const screen = await render(
    <div style={{ width: 400, overflow: 'auto' }}>
      <div style={{ width: 600 }}>
        <PdfPreview name="a.pdf" blob={pdf(['Plan'], 500)} />
      </div>
    </div>,
  )
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('200%')
  const page = screen.getByRole('region', { name: 'PDF page view' })
  // The swipes need something to scroll. At 200% the page is 1000 wide, but only once the new zoom
  // has been drawn.
  await expect.poll(() => page.element().scrollWidth).toBeGreaterThan(600)
  const around = screen.container.firstElementChild!
  around.scrollLeft = 50
  await userEvent.wheel(page, { delta: { x: -40 } })
  await userEvent.wheel(page, { delta: { x: 40 } })
  await expect.poll(() => page.element().scrollLeft).toBe(40)
  expect(around.scrollLeft).toBe(50)
})

test('shows an error for a page that is too large and for an invalid file', async () => {
  const screen = await render(<PdfPreview name="a.pdf" blob={pdf(['Huge'], 5_000)} />)
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('100%')
  await expect.element(screen.getByText(/^This page could not be displayed/)).toBeVisible()
  // Replaces the blob in the mounted component, so this also checks that the error of a page gives
  // way to the error of the next file.
  await screen.rerender(<PdfPreview name="a.pdf" blob={new Blob(['%PDF-1.4 nothing'])} />)
  await expect.element(screen.getByText(/^This PDF could not be opened/)).toBeVisible()
})

/** Creates a page of 100 by 100 with these entries and objects. */
const page = (entries: string, ...objects: string[]) =>
  file([
    '<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] >> >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] ${entries} >>`,
    ...objects,
  ])
/**
 * The length is counted in characters, so the content must be ASCII.
 */
const stream = (entries: string, content: string) =>
  `<< ${entries} /Length ${content.length} >>\nstream\n${content}\nendstream`

/**
 * Takes the position as fractions of the canvas, measured from its top left corner, so that tests
 * don't depend on the rendered size. Returns red, green, blue and alpha as text, such as
 * '255,0,0,255'.
 */
function colorAt(container: Element, x: number, y: number): string {
  const canvas = container.querySelector('canvas')!
  return String(canvas.getContext('2d')!.getImageData(x * canvas.width, y * canvas.height, 1, 1).data)
}

test('shows a form with its values and signature', async () => {
  const drawn = (color: string) =>
    stream('/Type /XObject /Subtype /Form /BBox [0 0 50 50]', `${color} rg 0 0 50 50 re f`)
  // The objects passed here are numbered from 4: the field and the stamp are 4 and 5, their
  // drawings 6 and 7, and the last three annotations 8 to 10.
  const form = page(
    '/Annots [4 0 R 5 0 R 8 0 R 9 0 R 10 0 R]',
    '<< /Type /Annot /Subtype /Widget /FT /Tx /T (Name) /V (Mira) /F 4 /Rect [0 0 50 50] /AP << /N 6 0 R >> >>',
    '<< /Type /Annot /Subtype /Stamp /F 4 /Contents (Approved) /Rect [50 50 100 100] /AP << /N 7 0 R >> >>',
    drawn('1 0 0'),
    drawn('0 0 1'),
    // A field without an appearance, a hidden note and a visible one.
    '<< /Type /Annot /Subtype /Widget /FT /Tx /T (City) /V (Oslo) /DA (/Helv 4 Tf) /F 4 /MK << /BG [0 1 0] >> /Rect [0 50 50 100] >>',
    '<< /Type /Annot /Subtype /Text /Contents (Refused) /F 2 /Rect [50 0 60 10] >>',
    '<< /Type /Annot /Subtype /Text /Contents (By Friday) /F 4 /Rect [60 20 80 40] >>',
  )
  const { container } = await render(<PdfPreview name="a.pdf" blob={form} />)
  // PDF coordinates start at the bottom left, but canvas positions at the top left. The field at
  // [0 0 50 50] is therefore found at (0.25, 0.75), and the stamp at [50 50 100 100] at (0.75,
  // 0.25). The last point lies inside the visible note.
  const places = [
    [0.25, 0.75],
    [0.75, 0.25],
    [0.25, 0.25],
    [0.65, 0.65],
  ] as const
  const colors = () => places.map(([x, y]) => colorAt(container, x, y))
  await expect.poll(colors).toEqual(['255,0,0,255', '0,0,255,255', '0,255,0,255', '250,204,21,255'])
  const text = () => container.querySelector('.pdf-text .file-text')?.textContent
  // "Refused" is absent because flag 2 hides its note. The contents of the annotations come before
  // the field values, although the field "Mira" is first in the list.
  await expect.poll(text).toBe('Approved\nBy Friday\nMira\nOslo')
})

test('reports images that are too large to be shown', async () => {
  // The image stream is empty, so the file stays tiny whatever size it declares. With 8000 a side
  // it claims 64 million pixels and has to be left out.
  const image = (side: number) =>
    page(
      '/Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >>',
      stream('', '100 0 0 100 0 0 cm /I Do'),
      stream(
        `/Type /XObject /Subtype /Image /Width ${side} /Height ${side} /BitsPerComponent 1 /ColorSpace /DeviceGray`,
        '',
      ),
    )
  const screen = await render(<PdfPreview name="a.pdf" blob={image(8_000)} />)
  await expect.element(screen.getByRole('button', { name: 'Download file' })).toBeVisible()
  await screen.rerender(<PdfPreview name="a.pdf" blob={image(7_000)} />)
  // The image has 49 million pixels.
  await expect.poll(() => colorAt(screen.container, 0.5, 0.5), { timeout: 25_000 }).toBe('0,0,0,255')
  await expect.element(screen.getByRole('button', { name: 'Download file' })).not.toBeInTheDocument()
})

/** Each form draws the next one ten times. */
function endlessForms(): Blob {
  // `inner` is the number of the object that the name /F stands for inside this form.
  const form = (inner: number, content: string) =>
    `<< /Type /XObject /Subtype /Form /BBox [0 0 9 9] /Length ${content.length} /Resources << /XObject << /F ${inner} 0 R >> >> >>\nstream\n${content}\nendstream`
  // The ten forms are objects 5 to 14, and each refers to the next number. Object 15 fills a
  // rectangle and doesn't draw its own /F, so the nesting does end, but only after 10 to the power
  // of 10 rectangles.
  return page(
    '/Contents 4 0 R /Resources << /XObject << /F 5 0 R >> >>',
    stream('', '/F Do'),
    ...Array.from({ length: 10 }, (_, depth) => form(6 + depth, '/F Do '.repeat(10))),
    form(5, '0 0 9 9 re f'),
  )
}

/** A single operation draws a hundred thousand triangles, each as large as the page. */
function endlessStep(): Blob {
  // A corner takes 8 bits for the flag, 8 for each of two coordinates and 16 for the color. That
  // makes 40 bits, or ten hexadecimal digits.
  const corners = ['00000000ff', '00ffff00ff', '00ff00ffff'].join('')
  const mesh = `/ShadingType 4 /ColorSpace /DeviceGray /BitsPerFlag 8 /BitsPerCoordinate 8 /BitsPerComponent 16 /Decode [0 100 0 100 0 1]`
  return page(
    '/Contents 4 0 R /Resources << /Shading << /S 5 0 R >> >>',
    stream('', '/S sh'),
    stream(`${mesh} /Filter /ASCIIHexDecode`, corners.repeat(100_000)),
  )
}

test.each([
  ['file', endlessForms],
  ['step', endlessStep],
])('stops a %s that would render forever, without blocking the page', async (_, endless) => {
  // Only the interval is faked, because the time limit counts with it. `setTimeout` stays real for
  // the wait below.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const screen = await render(<PdfPreview name="a.pdf" blob={endless()} />)
  await expect.element(screen.getByText('Rendering page...')).toBeVisible()
  // If the page itself rendered the file, it would have started by now.
  await new Promise((resolve) => setTimeout(resolve, 1_000))
  // Twenty ticks of one second, exactly the limit at which the preview gives up.
  vi.advanceTimersByTime(20_000)
  await expect.element(screen.getByText(/^This PDF could not be opened/)).toBeVisible()
})

test('lets people leaf through slow pages for longer than a single one may take', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const screen = await render(<PdfPreview name="a.pdf" blob={endlessForms()} />)
  await expect.element(screen.getByText('Rendering page...')).toBeVisible()
  vi.advanceTimersByTime(15_000)
  // Changing the zoom starts a new view and with it a new count. The two waits add up to 30
  // seconds, but neither view gets beyond 15 of its 20.
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('150%')
  vi.advanceTimersByTime(15_000)
  // Leaves real time for an error to appear. Without it, the check could pass before a wrongly
  // triggered timeout had been rendered.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(screen.getByText('Rendering page...').query()).not.toBeNull()
})
