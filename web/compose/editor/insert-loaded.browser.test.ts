/*
 * Checks where images and signatures end up when they are inserted through the handle of the
 * editor, and where the user goes on writing afterwards. Several tests capture a position first
 * and insert later, as with an upload that takes a while. The caret, the focus and the chosen
 * formatting have to survive that.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { isStoredUnchanged } from '../test-server-rules.ts'
import { open, picture } from './test-editor.tsx'

test.each([1, 2])('the line below a photo that was inserted after %i of 2 letters is visible', async (caret) => {
  const canvas = new OffscreenCanvas(16, 3000)
  // Chrome can't convert a canvas to a blob before it has a context.
  canvas.getContext('2d')
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  // The type and size have to be those of the photo, because `previewOf` rejects a file whose size
  // differs.
  const image = { ...picture('a'), type: photo.type, size: photo.size }
  const { text, handle } = await open('<p>ab</p>', { images: [image], localImages: new Map([[image.cid!, photo]]) })
  handle.focus(caret)
  handle.insertImage(image, 16)
  handle.insertText('See')
  // The photo has no height until it has loaded. Before that, the last line would be visible even
  // without scrolling.
  await expect.poll(() => text.element().clientHeight).toBeGreaterThan(3000)
  await expect.element(text.getByRole('paragraph').last()).toBeInViewport()
})

test('inserts images in order, and restores all copies of a removed one with a single undo', async () => {
  const images = [picture('a'), picture('b')]
  const { text, handle, button, written } = await open('<p>before</p>', { images })
  await text.click()
  await userEvent.keyboard('{End}')
  handle.captureImagePosition()
  for (const image of images) expect(handle.insertImage(image, 480)).toBe(true)
  // A second copy of the first image, so that removing it has to find both.
  handle.insertImage(images[0]!, 480)
  const tag = (cid: string) => `<img src="cid:${cid}@tavro.invalid" alt="${cid}.gif" width="480">`
  // The paragraphs separate them in other mail programs.
  const all = `<p>before</p>${['a', 'b', 'a'].map((cid) => `<p>${tag(cid)}</p>`).join('')}`
  expect(written()).toBe(all)
  expect(await isStoredUnchanged(all, images)).toBe(true)
  handle.removeImage(images[0]!.cid!)
  // With a single image left, there is no other one to separate it from, and the paragraphs are
  // gone.
  expect(written()).toBe(`<p>before</p>${tag('b')}`)
  await button('Undo formatting or typing').click()
  expect(written()).toBe(all)
})

test('chosen formatting is kept after a click into the text, and below inserted images', async () => {
  const { text, handle, button, written } = await open('', { images: [picture('a'), picture('b')] })
  await button('Bold').click()
  await text.click()
  await userEvent.keyboard('See')
  handle.captureImagePosition()
  // The line below the first image is empty, so its format exists only as stored marks.
  // `insertLoaded` has to pass them on for the second image, too.
  for (const cid of ['a', 'b']) handle.insertImage(picture(cid), 480)
  await userEvent.keyboard('sea')
  expect(written()).toMatch(/^<p><strong>See<\/strong><\/p>.*<p><strong>sea<\/strong><\/p>$/)
})

test.each(['at a selected image', 'between two images'])(
  'typing continues below what is inserted %s',
  async (place) => {
    const [a, b, c] = ['a', 'b', 'c'].map((cid) => `<img src="cid:${cid}@tavro.invalid" alt="${cid}.gif">`)
    const images = ['a', 'b', 'c'].map(picture)
    const { text, handle, button, written } = await open(`${a}${b}`, { images })
    const figure = text.element().querySelector('figure')!
    // The position counts from the corner of the first image. Its height plus 3 is just below it,
    // in the gap before the second one, and `force` allows a click there.
    const position = { x: 9, y: place === 'between two images' ? figure.offsetHeight + 3 : 9 }
    await userEvent.click(figure, { position, force: true })
    handle.captureImagePosition()
    handle.insertImage(images[2]!, 480)
    await userEvent.keyboard('Sea')
    const inserted = c!.replace('>', ' width="480">')
    // `leaveImage` first adds a line between a and b. The new image goes above that line, and Sea
    // into it.
    expect(written()).toBe(`<p>${a}</p><p>${inserted}</p><p>Sea</p>${b}`)
    await button('More formatting').click()
    await userEvent.click(figure)
    await button('Insert table').click()
    expect(written()).toMatch(new RegExp(`^${a}<table .*</table><p><br></p>${inserted}<p>Sea</p>${b}$`))
  },
)

test('an image or signature whose upload took a while does not interrupt what the user is writing', async () => {
  const { text, handle, written } = await open('<p>See</p>', { images: [picture('a')] })
  await text.click()
  await userEvent.keyboard('{End}')
  handle.captureImagePosition()
  await userEvent.keyboard('the')
  // The captured position is 4, after See, while the caret is at 7, after the new letters. They
  // differ, so `insertLoaded` maps the selection instead of moving it, and the caret stays behind
  // the letters as they move below the image.
  handle.insertImage(picture('a'), 480)
  await userEvent.keyboard('pond')
  expect(written()).toMatch(/^<p>See<\/p><img [^>]+><p>thepond<\/p>$/)

  const subject = document.body.appendChild(document.createElement('input'))
  subject.focus()
  // The focus is in a text field now, so `insertLoaded` runs the chain without `focus`.
  handle.insertImage(picture('a'), 480)
  handle.insertHtml('<p>Mira</p>', [], true)
  await userEvent.keyboard('Pond')
  expect(subject.value).toBe('Pond')
  subject.remove()
})

test('typing continues below an inserted signature, instead of replacing its logo', async () => {
  const images = [picture('a')]
  const { text, handle, written } = await open('<p>Hello</p><p>Below</p>', { images })
  const signature = '<p>Mira</p><img src="cid:a@tavro.invalid" alt="">'
  handle.focus(5)
  handle.captureImagePosition()
  handle.insertHtml(signature, images, true)
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard('PS')
  // The signature ends with its logo, so the words need a new line between it and Below.
  expect(written()).toBe(`<p>Hello</p>${signature}<p>PS</p><p>Below</p>`)
})

test('a signature from another mail program has the same lines as there', async () => {
  const { handle, written } = await open('<p>Hi</p>')
  // Line ends in HTML source count as spaces, so Oak and Lane 2 share a line. The one after the
  // break and the one between the paragraphs disappear, but the non-breaking space has to stay.
  handle.insertHtml('<p>Ann Lee<br>\nOak\nLane 2</p>\n<p>a&nbsp; b</p>', [], true)
  expect(written()).toContain('<p>Ann Lee<br>Oak Lane 2</p><p>a&nbsp; b</p>')
})
