import { expect, test } from 'vitest'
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
