import { expect, test } from 'vitest'
import { extractImages } from './embedded-images.ts'

const gif = (width: number) => `data:image/gif;base64,${btoa(`GIF89a${String.fromCharCode(width, 0)} a pond`)}`

test('takes the pictures out of pasted HTML, but not the icons of a web page', () => {
  const html = `<p>Hi <img src="${gif(16)}"></p><img alt="Pond" src="${gif(200)}"><img src="${gif(200)}">`
  const { images } = extractImages(html)
  expect(images.map(({ file }) => file.name)).toEqual(['Pond.gif'])
  const { cid } = images[0]!.record
  expect(extractImages(html, () => cid)).toEqual({ html: html.replaceAll(gif(200), `cid:${cid}`), images: [] })
})
