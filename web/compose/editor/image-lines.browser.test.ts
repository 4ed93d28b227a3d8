/*
 * Runs the editor in a real browser and checks what becomes of an image and the lines around it
 * when people type, press keys, click, paste or compose accents. The tests open some HTML, bring
 * the caret or the selection to the image, act, and mainly compare the HTML from `written` with
 * what should remain. An image that is selected has to survive the next words, and one that is
 * removed has to leave a line for them.
 */
import { expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { cutAndPaste, open, paste, picture, visibleImages } from './test-editor.tsx'

// The first click selects the image, so the typed word goes through `typeBelowImage`, and
// `continueAt` adds a line in the style of See, the nearest text above. Mira has no style, so one
// taken from below would show as a missing span.
test('a line next to an image, or in its place, continues with the font of the text above', async () => {
  const style = '<span style="font-size: 18px">'
  const html = `<p>${style}See</span></p><img src="cid:a@tavro.invalid" alt=""><p>Mira</p>`
  const { text, written } = await open(html, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
  await userEvent.keyboard('sea')
  await userEvent.click(text.element().querySelector('figure')!)
  // There is text on both sides of the image by now, so `keepLineOfImage` finds no empty line to
  // reuse and has to add one.
  await userEvent.keyboard('{Backspace}the')
  const lines = ['See', 'the', 'sea'].map((word) => `<p>${style}${word}</span></p>`)
  expect(written()).toBe([...lines, '<p>Mira</p>'].join(''))
})

test('an image below the text of a cell stays below it', async () => {
  const cell = (html: string) => `<table><tr><td>${html}</td></tr></table><p>x</p>`
  const logo = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, written } = await open(cell(`<p>Mira</p>${logo}`), { images: [picture('a')] })
  await text.getByText('x').click()
  await userEvent.keyboard('y')
  // The cell has to end directly after the image, which rules out a paragraph added below it.
  expect(written()).toContain(`<p>Mira</p>${logo}</td>`)
})

// The image is put between the two strings of each row. With an empty line above, no line is
// added: the image is at position 2, after a paragraph of size 2, so `continueAt` goes back to 0
// and puts the caret at 1, inside that paragraph. With a line break, the words go in front of it.
test.each([
  ['text', ['<p>See</p>', '<p>Mira</p>'], '<p>See</p><p>the pond</p><p>Mira</p>'],
  ['an empty line above', ['<p></p>', '<p>Mira</p>'], '<p>the pond</p><p>Mira</p>'],
  ['an empty line below', ['<p>See</p>', '<p></p><p>Mira</p>'], '<p>See</p><p>the pond</p><p>Mira</p>'],
  ['a line break', ['<p>See</p>', '<p><br>Mira</p>'], '<p>See</p><p>the pond<br>Mira</p>'],
  [
    'other items of a list',
    ['<ul><li>See', '</li><li>Mira</li></ul>'],
    '<ul><li><p>See</p><p>the pond</p></li><li>Mira</li></ul>',
  ],
])('typing continues in the place of an image that was removed next to %s', async (_, html, expected) => {
  const { text, button, written } = await open(html.join('<img src="cid:a@tavro.invalid">'), { images: [picture('a')] })
  const remove = async (keys: string) => {
    await userEvent.click(text.element().querySelector('figure')!)
    await userEvent.keyboard(keys)
  }
  await remove('{Backspace}')
  // Undo brings the image back, so that Delete is tried at the same place as Backspace.
  await button('Undo formatting or typing').click()
  await remove('{Delete}the pond')
  expect(written()).toBe(expected)
})

test("a logo on its own line in a signature doesn't add an empty line", async () => {
  const logo = '<img src="cid:a@tavro.invalid" alt="Logo">'
  const { text, written } = await open(`<p>x</p><p><a href="https://a.test/">${logo}</a></p><p>y</p>`, {
    images: [picture('a')],
  })
  await text.click()
  // The click may land anywhere in the text, so Ctrl+End is needed to reach the y.
  await userEvent.keyboard('{Control>}{End}{/Control}z')
  expect(written()).toBe(`<p>x</p>${logo}<p>yz</p>`)
})

test.each([
  ['is at the end of the text', '', /<img [^>]+><p>below<\/p>$/],
  ['is above the signature', '<p></p><p><b>Mira</b></p>', /<img [^>]+><p>below<\/p><p><strong>Mira<\/strong><\/p>$/],
])('typing continues below an image that %s', async (_, html, expected) => {
  const { text, handle, written } = await open(html, { images: [picture('a')] })
  handle.focus()
  await expect.element(text).toHaveFocus()
  handle.insertImage(picture('a'), 480)
  await userEvent.keyboard('below')
  expect(written()).toMatch(expected)
})

test.each(['<p>below</p>', ''])('the first words do not replace an image above "%s"', async (below) => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, handle, written } = await open(image + below, { images: [picture('a')] })
  handle.focus()
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard('See')
  // If `below` is empty, so is the result of `&&`, and See gets a line of its own. Otherwise, the
  // caret is at the start of the line that exists, which gives Seebelow.
  expect(written()).toBe(`${image}<p>See${below && 'below'}</p>`)
})

// The first Backspace deletes the x. The line is empty then, so `selectNextImage` leaves the
// second one to the default handling, which selects the image. After Arrow Up, the x is still
// there, and the y needs a new line between it and the image.
test.each([
  ['{Backspace}{Backspace}', '<p>y</p>'],
  ['{ArrowUp}', '<p>y</p><p>x</p>'],
])('typing after %s below an image does not replace it', async (keys, expected) => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, handle, written } = await open(image, { images: [picture('a')] })
  handle.focus()
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard(`x${keys}`)
  expect(text.element().querySelector('.selected')).not.toBeNull()
  await userEvent.keyboard('y')
  expect(written()).toBe(image + expected)
})

test('accents, phone keyboards, the clipboard and Shift+Enter do not replace an image', async () => {
  const [a, b] = ['a', 'b'].map((cid) => `<img src="cid:${cid}@tavro.invalid" alt="${cid}">`)
  // The images need a preview here, because the view hides the `img` element without one, and
  // `getByRole` doesn't find hidden elements.
  const { text, getByRole, written } = await open(`${a}${b}`, await visibleImages('a', 'b'))
  await getByRole('img', { name: 'a' }).click()
  // Each call replaces the composed text without committing it, as a dead key or a phone keyboard
  // does. `Input.insertText` then commits the word.
  for (const word of ['K', 'Kü'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
  await cdp().send('Input.insertText', { text: 'Küche' })
  expect(written()).toBe(`${a}<p>Küche</p>${b}`)
  await getByRole('img', { name: 'b' }).click()
  cutAndPaste(text.element())
  await getByRole('img', { name: 'a' }).click()
  paste(text.element(), 'Bad', 'text/plain')
  expect(written()).toBe(`${a}<p>Bad</p><p>Küche</p>${b}`)
  await getByRole('img', { name: 'a' }).click()
  // `createParagraphNear` adds the line above a block that comes first in its parent, so Hello is
  // above the image and not below it.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}Hello')
  expect(written()).toBe(`<p>Hello</p>${a}<p>Bad</p><p>Küche</p>${b}`)
})

test('what people type is not lost when Firefox puts the caret into an image, as with Ctrl+Home', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, written } = await open(`${image}<p>x</p>`, { images: [picture('a')] })
  await text.click()
  getSelection()!.collapse(text.element().querySelector('figure'), 0)
  // ProseMirror learns of a caret that was moved in the DOM from a later event, so typing has to
  // wait until the image is selected.
  await expect.poll(() => text.element().querySelector('.selected')).not.toBeNull()
  await userEvent.keyboard('See')
  expect(written()).toBe(`${image}<p>See</p><p>x</p>`)
})

test('composed text is not lost after pressing Arrow Up several times below an image at the beginning', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, handle, written } = await open(image, { images: [picture('a')] })
  text.element().before('New message')
  handle.focus()
  await expect.element(text).toHaveFocus()
  // The first key selects the image, the second puts the caret above it, and the third has nowhere
  // left to go in the text.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowUp}')
  await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: '日' })
  expect(written()).toMatch(`<p>日</p>${image}`)
})

test('the caret above an image at the beginning is in editable text, without which Safari would lose accents', async () => {
  const { text, handle } = await open('<img src="cid:a@tavro.invalid" alt="">', { images: [picture('a')] })
  handle.focus()
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  // The element of the image has `contentEditable` set to false, so this fails if the image is
  // still the first child and no line has been added above it.
  expect((text.element().firstChild as HTMLElement).isContentEditable).toBe(true)
})

test.each([
  ['Arrow Right after Ctrl+A', '{Control>}a{/Control}', { key: 'ArrowRight' }],
  ['Cmd+Right after Ctrl+A', '{Control>}a{/Control}', { key: 'ArrowRight', metaKey: true }],
  ['Ctrl+End', '{ArrowUp}', { key: 'End', ctrlKey: true }],
  ['Cmd+Down', '{ArrowUp}', { key: 'ArrowDown', metaKey: true }],
])('%s goes to the end, also if the browser ignores it, as Safari does at an image', async (_, keys, init) => {
  const { text, written } = await open('<img src="cid:a@tavro.invalid"><p></p><p>See</p>', { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('p')!)
  await userEvent.keyboard(keys)
  // Browsers don't act on key events that a script dispatches, so only the editor's own handlers
  // can move the caret. If they didn't, the next key would replace the whole selection or go to a
  // line at the image.
  text.element().dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }))
  await userEvent.keyboard('!')
  expect(written()).toContain('<p>See!</p>')
})

test('typing continues where an image was removed, also if something else returns the focus to the text first', async () => {
  const html = '<p>See</p><img src="cid:a@tavro.invalid" alt="a"><p>Mira</p>'
  const { text, button, onChange, written } = await open(html, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
  // The click on the button takes the focus out of the text. The mock gives it back as soon as the
  // change is reported, and the caret must still be in the line that the image left.
  onChange.mockImplementation(() => text.element().focus())
  await button('Remove image').click()
  await userEvent.keyboard('sea')
  expect(written()).toBe('<p>See</p><p>sea</p><p>Mira</p>')
})

test.each(['beside', 'just below'])('typing continues below an image after a click %s it', async (place) => {
  const image = '<img src="cid:a@tavro.invalid" alt="a">'
  const { text, getByRole, written } = await open(`<p>See</p>${image}<p>x</p>`, await visibleImages('a'))
  await expect.element(getByRole('img', { name: 'a' })).toBeVisible()
  const { x, y, bottom } = getByRole('img', { name: 'a' }).element().getBoundingClientRect()
  const area = text.element().getBoundingClientRect()
  const clickedY = place === 'beside' ? y + 8 : bottom + 3
  // The position counts from the corner of the text, but the rectangles count from the viewport.
  // If the image starts at 40 and the text at 10, a click beside the image is at 40 + 8 - 10 = 38.
  await userEvent.click(text, { position: { x: x - area.x + 100, y: clickedY - area.y } })
  await userEvent.keyboard('sea')
  expect(written()).toBe(`<p>See</p>${image}<p>sea</p><p>x</p>`)
})

// The words are needed because `selectNextImage` ignores empty lines. After See, the offset 3
// equals the size of the line, which is the edge for Delete. After Home, it is 0, the edge for
// Backspace.
test.each(['See{Delete}', 'Mira{Home}{Backspace}'])(
  '%s next to an image selects it before it is deleted',
  async (keys) => {
    const image = '<img src="cid:a@tavro.invalid" alt="">'
    const { text, written } = await open(`<p></p>${image}<p></p>`, { images: [picture('a')] })
    await userEvent.click(text.element().querySelectorAll('p')[keys.startsWith('See') ? 0 : 1]!)
    await userEvent.keyboard(keys)
    expect(text.element().querySelector('.selected')).not.toBeNull()
    expect(written()).toContain(image)
  },
)

test('a link that is added while an image is selected appears below it', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="a">'
  const { getByRole, button, getByLabelText, written } = await open(image, await visibleImages('a'))
  await getByRole('img', { name: 'a' }).click()
  await button('Edit link').click()
  await getByLabelText('Link address').fill('https://tavro.test/')
  await button('Apply link').click()
  // Without selected text, the address itself becomes the text of the link. It gets its own line,
  // and the image is neither replaced nor linked.
  expect(written()).toBe(`${image}<p><a href="https://tavro.test/">https://tavro.test/</a></p>`)
})
