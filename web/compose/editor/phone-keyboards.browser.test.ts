/*
 * Imitates the keyboards of phones by sending input through the DevTools protocol of Chromium,
 * since ordinary simulated keys don't produce compositions. Each test opens the editor with some
 * HTML, places the caret or a selection, sends the input and checks what `written()` returns. A
 * composed word arrives in steps: each `Input.imeSetComposition` replaces the previous state of
 * the word, and `Input.insertText` completes it. The selection must be in place before the first
 * step, because that step replaces it.
 */
import { expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { open, picture, visibleImages } from './test-editor.tsx'

/** Presses Backspace as on an Android keyboard. */
async function deleteOnPhone(): Promise<void> {
  // Key code 229 tells the page only that an input method handles the key, not which key it is.
  // The command makes Chromium delete by itself, so the editor has to deal with a change that it
  // didn't start.
  const commands = ['deleteBackward']
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229, commands })
}

/** Presses Enter as on an Android keyboard. */
async function enterOnPhone(): Promise<void> {
  // ProseMirror ignores the other events of this key on Android.
  await cdp().send('Input.dispatchKeyEvent', { type: 'char', key: 'Enter', text: '\r' })
}

test.each([
  ['the last one of a link', '<a href="https://a.test/">our page</a>!', '<a href="https://a.test/">our </a>plan!'],
  ['text across a line break', 'our p<br>it!', 'our plan!'],
])('the first letter is not repeated if a composed word replaces %s', async (_, html, expected) => {
  const { text, written } = await open(`<p>${html}</p>`)
  await text.click()
  // Selects the four characters before the exclamation mark. In the first case that is `page`, in
  // the second `p`, the line break and `it`.
  await userEvent.keyboard('{End}{ArrowLeft}{Shift>}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{/Shift}')
  for (const word of ['p', 'pl', 'pla'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
  // Takes the place of the composed `pla`. If the editor had lost track of the composition,
  // letters of it would remain in front of `plan`.
  await cdp().send('Input.insertText', { text: 'plan' })
  expect(written()).toBe(`<p>${expected}</p>`)
})

test('typing continues after a word that was composed before the end of a colored sentence', async () => {
  const { text, written } = await open('<p><span style="color: #ff0000">20 euros.</span></p>')
  await text.click()
  // The caret is now between `euros` and the period, at the end of the word but still within the
  // colored text.
  await userEvent.keyboard('{End}{ArrowLeft}')
  for (const word of [' e', ' ea', ' eac'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
  await cdp().send('Input.insertText', { text: ' each' })
  // Shows where the caret is after the composition: the character must land between `each` and the
  // period.
  await userEvent.keyboard('!')
  expect(written()).toContain('20 euros each!.')
})

test('formatting that is chosen while a word is composed applies to the next one', async () => {
  const { text, button, written } = await open('')
  await text.click()
  await cdp().send('Input.imeSetComposition', { text: 'now', selectionStart: 3, selectionEnd: 3 })
  // The click ends the composition, so `now` stays as it is. The text inserted next is separate
  // and gets the new format.
  await button('Bold').click()
  await cdp().send('Input.insertText', { text: ' 500' })
  expect(written()).toBe('<p>now<strong> 500</strong></p>')
})

test('an accent replaces the whole text after Ctrl+A', async () => {
  const html = '<ul><li>See</li></ul><img src="cid:a@tavro.invalid">'
  const { text, written } = await open(html, { images: [picture('a')] })
  await text.click()
  // The selection spans a list and an image. Both must be gone after the accent, including the
  // bullet.
  await userEvent.keyboard('{Control>}a{/Control}')
  await cdp().send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'Á' })
  expect(written()).toBe('<p>Á</p>')
})

test('the first letter is not repeated after a tap on the image in the last item of a list', async () => {
  const html = '<ul><li><p>See</p><img src="cid:a@tavro.invalid" alt="a"></li></ul>'
  const { getByRole, written } = await open(html, await visibleImages('a'))
  await getByRole('img', { name: 'a' }).click()
  for (const text of ['s', 'se'])
    await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await cdp().send('Input.insertText', { text: 'sea' })
  // The word must be in a paragraph of its own at the end of the same item, not in a new item or
  // below the list.
  expect(written()).toContain('<p>sea</p></li>')
})

test('the first letter is not repeated after a click into an empty line below an image', async () => {
  const { text, written } = await open('<img src="cid:a@tavro.invalid"><p></p><p>x</p>', { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('p')!)
  await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: '日' })
  // The composed character must be gone, and the line below must be unchanged. The start of the
  // pattern leaves the attributes of the image open.
  expect(written()).toMatch(/><p>日<\/p><p>x<\/p>$/)
})

test('an accent is not repeated below an image that was inserted into an empty quote', async () => {
  const { text, handle, written } = await open('<blockquote><p></p></blockquote>', { images: [picture('a')] })
  handle.focus()
  // The image is inserted at the caret, so the editor must have the focus first.
  await expect.element(text).toHaveFocus()
  handle.insertImage(picture('a'), 480)
  await cdp().send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'Á' })
  expect(written()).toMatch(/<p>Á<\/p><\/blockquote>$/)
})

// The last line joins the paragraph or list item above it. Below an image there is no text to
// join, so the empty line disappears and the image stays.
test.each([
  ['<p>Oars?</p><p>Sails?</p>', '<p>Oars?Sails?</p>'],
  ['<ul><li>Oars?</li></ul><p>Sails?</p>', '<ul><li>Oars?Sails?</li></ul>'],
  ['<p>Oars?</p><img src="cid:a@tavro.invalid" alt=""><p></p>', '<p>Oars?</p><img src="cid:a@tavro.invalid" alt="">'],
])('Backspace in the last line of the quote %s does not divide it', async (quote, joined) => {
  const { text, written } = await open(`<blockquote>${quote}</blockquote>`, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('blockquote > :last-child')!)
  await userEvent.keyboard('{Home}{Backspace}')
  expect(written()).toBe(`<blockquote>${joined}</blockquote>`)
})

test('phones select the image above before they delete it', async () => {
  const { text, written } = await open('<p>See</p><img src="cid:a@tavro.invalid"><p>x</p>', { images: [picture('a')] })
  await userEvent.click(text.getByText('x'))
  // The first press deletes the `x`, the second selects the image and the third deletes it. An
  // empty paragraph remains for the caret.
  for (const isSelected of [false, true, false]) {
    await deleteOnPhone()
    expect(text.element().querySelector('.selected') !== null).toBe(isSelected)
  }
  expect(written()).toBe('<p>See</p><p><br></p>')
})

test('phones select a tapped image also while a word is being composed', async () => {
  const { text, written } = await open('<img src="cid:a@tavro.invalid"><p>x</p>', { images: [picture('a')] })
  await userEvent.click(text.getByText('x'))
  // The event is dispatched by hand so that the editor regards a word as unfinished while the
  // image is clicked.
  text.element().dispatchEvent(new CompositionEvent('compositionstart'))
  await userEvent.click(text.element().querySelector('figure')!)
  text.element().dispatchEvent(new CompositionEvent('compositionend'))
  // Chromium does this when Android completes the word.
  getSelection()!.collapse(text.getByText('x').element().firstChild, 0)
  // Browsers report a changed selection with a delay. Typing before this event would not test
  // whether the editor ignores the moved caret. The text must go below the image, not in front of
  // the `x`.
  await new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  await userEvent.keyboard('See')
  expect(written()).toMatch(/><p>See<\/p><p>x<\/p>$/)
})

test('typing continues at the end of several lines that the keyboard of a phone has inserted', async () => {
  const { text, written } = await open('')
  await text.click()
  // All three lines arrive as one insertion, without any press of Enter. The caret must end up
  // after `50`, not after the first line.
  await cdp().send('Input.insertText', { text: 'Glue 20\nWood 30\nOars 50' })
  await userEvent.keyboard(' euros')
  expect(written()).toBe('<p>Glue 20<br>Wood 30<br>Oars 50 euros</p>')
})

test('Enter on a phone replaces selected lines', async () => {
  const { text, written } = await open('<p>Hi Ben</p><p>Oak chair</p>')
  await userEvent.click(text.getByText('Hi Ben'))
  // The first step to the right crosses the border between the paragraphs, the second selects the
  // `O`. Enter replaces both with a new border, which leaves `ak chair`.
  await userEvent.keyboard('{End}{Shift>}{ArrowRight}{ArrowRight}{/Shift}')
  await enterOnPhone()
  expect(written()).toBe('<p>Hi Ben</p><p>ak chair</p>')
})

test('Enter on a phone ends a quote in an empty line, too', async () => {
  const { text, written } = await open('<blockquote><p>Sea?</p><p>Bye</p></blockquote>')
  await userEvent.click(text.getByText('Sea?'))
  await userEvent.keyboard('{End}')
  await enterOnPhone()
  // The first Enter adds an empty line within the quote. The second one, in that empty line,
  // divides the quote, so `Yes` is outside and `Bye` stays quoted.
  await enterOnPhone()
  await userEvent.keyboard('Yes')
  expect(written()).toBe('<blockquote><p>Sea?</p></blockquote><p>Yes</p><blockquote><p>Bye</p></blockquote>')
})

test('Enter on a phone divides a list item with an image where the caret is', async () => {
  const image = '<img src="cid:a@tavro.invalid">'
  const { text, written } = await open(`<ul><li><p>b</p>${image}<p>c</p></li></ul>`, { images: [picture('a')] })
  await userEvent.click(text.getByText('b'))
  // The typed letter moves the caret just before Enter. The item must be divided after `ba`, with
  // the image and `c` moving to the second item.
  await userEvent.keyboard('{End}a')
  await enterOnPhone()
  expect(written()).toMatch(/^<ul><li>ba<\/li><li><p><br><\/p><img [^>]+><p>c<\/p><\/li><\/ul>$/)
})

test('phones keep the size of text that joins a line above an image', async () => {
  const { text, written } = await open('<p>abc</p><img src="cid:a@tavro.invalid"><p>def</p>', {
    images: [picture('a')],
  })
  await text.click()
  const [above, below] = ['abc', 'def'].map((line) => text.getByText(line).element().firstChild!)
  // The listener is added before the selection changes, and the test waits for it, so that the
  // editor knows the selection when Backspace arrives.
  const selected = new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  // Selects from behind `ab` to before `f`, including the image, so `abf` is left.
  getSelection()!.setBaseAndExtent(above!, 2, below!, 2)
  await selected
  await deleteOnPhone()
  expect(written()).toBe('<p>abf</p>')
  // When browsers join lines themselves, they can wrap the moved text in an element with a fixed
  // font size. This looks for one in the editor, not in the written HTML.
  expect(text.element().querySelector('[style*=size]')).toBeNull()
})

test('a digit that the keyboard of a phone inserts replaces a whole message with a table', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td>4</td></tr></table><p>Bye</p>')
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  // A single insertion without a composition. The selected table must not survive as an empty one,
  // nor may the digit end up in one of its cells.
  await cdp().send('Input.insertText', { text: '5' })
  expect(written()).toBe('<p>5</p>')
})
