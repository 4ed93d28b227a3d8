/*
 * Checks which images are taken out of pasted HTML, and that the editor limits their width when it
 * writes the message.
 */
import { expect, test, vi } from 'vitest'
import { extractImages } from './embedded-images.ts'
import { MessageEditor } from './message-editor.ts'

/**
 * The width follows the six characters of the signature, low byte first. The high byte is 0, so
 * widths must stay below 256.
 */
const gif = (width: number) => `data:image/gif;base64,${btoa(`GIF89a${String.fromCharCode(width, 0)} a pond`)}`

test('takes the pictures out of pasted HTML, but not the icons of a web page', () => {
  const html = `<p>Hi <img src="${gif(16)}"></p><img alt="Pond" src="${gif(200)}"><img src="${gif(200)}">`
  const { images } = extractImages(html)
  // The icon is 16 pixels wide, within the limit of 32. Both larger images share one source, so
  // they become one file.
  expect(images.map(({ file }) => file.name)).toEqual(['Pond.gif'])
  const { cid } = images[0]!.record
  expect(extractImages(html, () => cid)).toEqual({ html: html.replaceAll(gif(200), `cid:${cid}`), images: [] })
})

test('limits the width of pasted photos, like that of inserted ones', async () => {
  const onChange = vi.fn()
  const { element } = new MessageEditor('', [], '', {
    onChange,
    onNotice() {},
    onPasteImages: (images) => images.map(({ record }) => record),
  })
  document.body.append(element)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', `<img src="${gif(200)}" alt="Pond">`)
  element.firstChild!.dispatchEvent(new ClipboardEvent('paste', { clipboardData }))
  await expect.poll(() => onChange.mock.lastCall?.[0]).toContain('alt="Pond" width="480">')
  element.remove()
})
