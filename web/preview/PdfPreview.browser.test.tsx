import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import PdfPreview from './PdfPreview.tsx'

/** A document with one line of text on each page, each page `side` wide and high. */
function pdf(texts: string[], side = 300): Blob {
  const kids = texts.map((_, i) => `${4 + i * 2} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${texts.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...texts.flatMap((text, i) => {
      const content = `BT /F1 24 Tf 20 100 Td (${text}) Tj ET`
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${side} ${side}] /Contents ${5 + i * 2} 0 R /Resources << /Font << /F1 3 0 R >> >> >>`,
        `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
      ]
    }),
  ]
  return file(objects)
}

function file(objects: string[]): Blob {
  let source = '%PDF-1.4\n'
  const offsets = objects.map((object, i) => {
    const offset = source.length
    source += `${i + 1} 0 obj\n${object}\nendobj\n`
    return String(offset).padStart(10, '0')
  })
  const table = offsets.map((offset) => `${offset} 00000 n \n`).join('')
  const end = `trailer << /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${source.length}\n%%EOF`
  return new Blob([`${source}xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}${end}`])
}

afterEach(() => vi.useRealTimers())

test('shows one page at a time, with its text', async () => {
  const screen = await render(<PdfPreview blob={pdf(['First page', 'Second page'])} />)
  await expect.element(screen.getByText('Page 1 of 2')).toBeVisible()
  await expect.poll(() => screen.container.textContent).toContain('First page')
  const canvas = screen.container.querySelector('canvas')!
  expect(canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data).toContain(0)

  await screen.getByRole('button', { name: 'Next page' }).click()
  await expect.poll(() => screen.container.textContent).toContain('Second page')
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('200%')
  await expect.poll(() => screen.container.querySelector('canvas')!.style.width).toBe('600px')
  await expect.element(screen.getByRole('button', { name: 'Next page' })).toBeDisabled()
})

test('a page too large to draw and a file that is none say so', async () => {
  const screen = await render(<PdfPreview blob={pdf(['Huge'], 5_000)} />)
  await screen.getByRole('combobox', { name: 'Zoom' }).selectOptions('100%')
  await expect.element(screen.getByText(/^This page could not be displayed/)).toBeVisible()
  await screen.rerender(<PdfPreview blob={new Blob(['%PDF-1.4 nothing'])} />)
  await expect.element(screen.getByText(/^This PDF could not be opened/)).toBeVisible()
})

test('a small file that never ends to draw is given up', async () => {
  const form = (inner: number, content: string) =>
    `<< /Type /XObject /Subtype /Form /BBox [0 0 9 9] /Length ${content.length} /Resources << /XObject << /F ${inner} 0 R >> >> >>\nstream\n${content}\nendstream`
  const endless = file([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Contents 4 0 R /Resources << /XObject << /F 5 0 R >> >> >>',
    '<< /Length 5 >>\nstream\n/F Do\nendstream',
    // Each draws the next one ten times.
    ...Array.from({ length: 10 }, (_, depth) => form(6 + depth, '/F Do '.repeat(10))),
    form(5, '0 0 9 9 re f'),
  ])
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const screen = await render(<PdfPreview blob={endless} />)
  await expect.element(screen.getByText('Rendering page...')).toBeVisible()
  vi.advanceTimersByTime(10_000)
  await expect.element(screen.getByText(/^This PDF could not be opened/)).toBeVisible()
})
