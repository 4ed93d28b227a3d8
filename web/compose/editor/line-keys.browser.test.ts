/*
 * Types real keys into an editor in a browser and compares the HTML that `written()` returns, or
 * the focus. The tests place the caret with a click and keys such as `{End}`, so the order of the
 * keys decides which command of `LineKeys` applies.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { open, picture } from './test-editor.tsx'

test('typing continues in a list after Tab, also if the item cannot be indented', async () => {
  const { text, written } = await open('')
  await text.click()
  // The first and last Tab can't indent the first item of a list, but must keep the focus, so that
  // "one" and "!" still arrive.
  await userEvent.keyboard('- {Tab}one{Enter}{Tab}two{Tab}!')
  expect(written()).toBe('<ul><li>one<ul><li>two!</li></ul></li></ul>')
})

test('Tab leaves the text from the line below a list', async () => {
  const { text } = await open('')
  await text.click()
  await userEvent.keyboard('- one{Enter}{Enter}{Tab}')
  expect(text.element().contains(document.activeElement)).toBe(false)
})

test('Enter below an image in a list starts the next item, and ends the list only in an empty one', async () => {
  const { text, handle, written } = await open('<ol><li>Garden</li></ol>', { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('li p')!)
  await userEvent.keyboard('{End}')
  handle.captureImagePosition()
  handle.insertImage(picture('a'), 480)
  // The first Enter is pressed in the empty line below the image. The one after "Bath" makes an
  // empty item, which the last Enter turns into the paragraph for "Bye".
  await userEvent.keyboard('{Enter}Bath{Enter}{Enter}Bye')
  expect(written()).toMatch(/^<ol><li><p[^>]*>Garden<\/p><img [^>]+><\/li><li>Bath<\/li><\/ol><p>Bye/)
})

test.each(['<img src="cid:a@tavro.invalid" alt="">', '<ul><li>Church</li></ul>'])(
  'Backspace corrects an Enter in a list above %s',
  async (below) => {
    const html = `<ol><li>Drive</li><li>Turn left${below}</li><li>Ring</li></ol>`
    const { text, written } = await open(html, { images: [picture('a')] })
    await userEvent.click(text.getByText('Turn left'))
    // The first Backspace joins the two items, the second removes the empty line that is left
    // between the text and the content below.
    await userEvent.keyboard('{End}!{Enter}{Backspace}{Backspace}')
    expect(written()!.replace(/<\/?p>/g, '')).toBe(html.replace('left', 'left!'))
  },
)

test.each(['</p><p>', '<br>'])(
  'Enter in an empty line between lines of a quote ends it there (%s)',
  async (lineEnd) => {
    const { text, written } = await open(`<blockquote><p>Near the sea?${lineEnd}Bye</p></blockquote>`)
    await text.click({ position: { x: 40, y: 30 } })
    // The first Enter adds the empty line, the second ends the quote there.
    await userEvent.keyboard('{Control>}{Home}{/Control}{End}{Enter}{Enter}Yes')
    expect(written()).toBe('<blockquote><p>Near the sea?</p></blockquote><p>Yes</p><blockquote><p>Bye</p></blockquote>')
  },
)

test('Enter replaces the selected lines of a quote, also if the first one is empty', async () => {
  const { text, written } = await open('<blockquote><p>a</p><p></p><p>b</p><p>c</p></blockquote>')
  await userEvent.click(text.getByText('a'))
  // Selects from the empty line to the end of "c". `answerQuote` must decline because the
  // selection isn't empty.
  await userEvent.keyboard('{ArrowDown}{Shift>}{ArrowDown}{ArrowDown}{End}{/Shift}{Enter}d')
  expect(written()).toBe('<blockquote><p>a</p><p><br></p><p>d</p></blockquote>')
})

test.each([
  ['<ul><li>one</li></ul><p>two</p>', '<ul><li>onetwo</li></ul>'],
  ['<blockquote><p>one</p></blockquote><p>two</p>', '<blockquote><p>onetwo</p></blockquote>'],
  ['<p>one</p><blockquote><p>two</p></blockquote><p>Bye</p>', '<p>onetwo</p><p>Bye</p>'],
])('Delete after "one" joins the lines in %s', async (html, joined) => {
  const { text, written } = await open(html)
  await text.getByText('one').click()
  await userEvent.keyboard('{End}{Delete}')
  expect(written()).toBe(joined)
})
