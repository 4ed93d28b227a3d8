/*
 * Tests the whole editor in a real browser, mostly with real key presses and clicks. Most tests
 * open an editor with some HTML, act on it, and compare what it writes or check that `onChange`
 * wasn't called. Many type a letter at the end, because its place in the HTML reveals where the
 * caret or selection was.
 */
import { createRef } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { type Locator, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { isStoredUnchanged } from '../test-server-rules.ts'
import { RichTextEditor, type RichTextHandle } from './RichTextEditor.tsx'
import { open, picture } from './test-editor.tsx'

test('text, formatting and lists are written as the server stores them, and can be undone', async () => {
  const { text, button, onChange } = await open('')
  await text.click()
  await button('Bold').click()
  await userEvent.keyboard('Hello')
  await button('Bold').click()
  await userEvent.keyboard('  you{Enter}')
  await button('Bulleted list').click()
  await userEvent.keyboard('one{Enter}two')
  // The first of the two spaces is written as `&nbsp;`, since HTML would otherwise collapse them
  // into one. The second argument is the same message as plain text, with dashes for the list.
  expect(onChange).toHaveBeenLastCalledWith(
    '<p><strong>Hello</strong>&nbsp; you</p><ul><li>one</li><li>two</li></ul>',
    'Hello  you\n\n- one\n- two',
  )
  // Passes the HTML of the last call through the server's rules, which must not alter it.
  expect(await isStoredUnchanged(onChange.mock.lastCall![0])).toBe(true)
  // How many steps there are depends on how the typing was grouped, so this goes on until the
  // button is disabled.
  while (!(button('Undo formatting or typing').element() as HTMLButtonElement).disabled)
    await button('Undo formatting or typing').click()
  expect(onChange).toHaveBeenLastCalledWith('<p><br></p>', '')
})

test('italic text is slanted while it is written, although the font has no italics', async () => {
  const { text } = await open('<p><em>Hill</em></p>')
  // The computed style shows that the browser may slant the upright letters itself. With synthesis
  // turned off, the text would be marked as italic but look upright.
  const style = getComputedStyle(text.element().querySelector('em')!)
  expect(style).toMatchObject({ fontStyle: 'italic', fontSynthesisStyle: 'auto' })
})

test('the arrow keys reach each paragraph style, and the caret keeps its place', async () => {
  const { text, getByLabelText, written } = await open('<p>Wine</p><p>Cheese</p>')
  await text.click()
  // Puts the caret after "Wine", not at the end of the text, so a lost caret would be noticed. Tab
  // then reaches the first control of the toolbar, the style menu.
  await userEvent.keyboard('{Control>}{Home}{/Control}{End}{Tab}')
  const menu = getByLabelText('Paragraph style')
  for (const style of ['Heading', 'Subheading']) {
    // The menu must still have the focus after the first style, or the arrow keys couldn't go on
    // to the second.
    await menu.selectOptions(style)
    await expect.element(menu).toHaveFocus()
  }
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}s')
  expect(written()).toBe('<h3>Wines</h3><p>Cheese</p>')
})

test('with the keyboard, a text size is chosen by its digits, and the caret keeps its place after each change', async () => {
  const { text, button, getByLabelText, written } = await open('<p>Wine</p><p>Cheese</p>')
  await text.click()
  await button('More formatting').click()
  await text.click()
  await userEvent.keyboard('{Control>}{Home}{/Control}{Shift>}{End}{/Shift}')
  // Focuses the control without a click, so that the buttons are pressed by the keyboard alone and
  // the selection isn't touched by the mouse.
  const press = async (control: Locator, keys: string) => {
    ;(control.element() as HTMLElement).focus()
    await userEvent.keyboard(keys)
  }
  // The browser matches the typed digits with the labels: "1" already fits "10 px", and only "14"
  // fits "14 px". The menu therefore has to keep the focus between the two.
  await press(getByLabelText('Text size'), '14')
  await expect.element(getByLabelText('Text size')).toHaveValue('14px')
  await press(button('Apply text color'), '{Enter}')
  // The button is enabled only because a color was applied just before. Resetting disables it
  // again, so the focus has to move to the text.
  await press(button('Reset text color'), '{Enter}')
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard('{End}')
  await press(button('Code block'), '{Enter}')
  // The second press turns the code block back into a paragraph. A code block holds no text
  // formatting, so the size chosen above is gone from the expected HTML.
  await press(button('Code block'), '{Enter}{Shift>}{Tab}{/Shift}')
  await press(text, 's')
  expect(written()).toBe('<p>Wines</p><p>Cheese</p>')
})

test('opening a text that ends with a list or table, and moving the caret, changes nothing', async () => {
  // After such endings, the editor may need a place for the caret that isn't part of the message.
  // Merely opening the text or moving the caret must not count as a change, and the first letter
  // must count as exactly one.
  for (const html of ['<ul><li>one</li></ul>', '<table><tr><td>a</td></tr></table>', '<h2>Title</h2>']) {
    const { text, onChange, unmount } = await open(html)
    await text.click()
    await userEvent.keyboard('{ArrowDown}{End}')
    expect(onChange).not.toHaveBeenCalled()
    await userEvent.keyboard('x')
    expect(onChange).toHaveBeenCalledOnce()
    await unmount()
  }
})

test('a text that ends with a list can be continued in Safari', async () => {
  // Set before the editor opens, so that it sees Safari from the start. It is restored at the end,
  // or later tests would run as Safari too.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Version/26.0 Safari/605.1.15')
  const { text, handle, onChange } = await open('<ul><li>one</li></ul>')
  handle.focus()
  await expect.element(text).toHaveFocus()
  expect(onChange).not.toHaveBeenCalled()
  vi.restoreAllMocks()
})

test('shows HTML that the parent has changed, without calling onChange', async () => {
  const onChange = vi.fn()
  const screen = await render(<RichTextEditor html="<p>one</p>" onChange={onChange} />)
  await expect.element(screen.getByText('one')).toBeVisible()
  await screen.rerender(<RichTextEditor html="<p>two</p>" onChange={onChange} />)
  await expect.element(screen.getByText('two')).toBeVisible()
  expect(onChange).not.toHaveBeenCalled()
})

test('"Select all" in a menu includes an image at the beginning, also after formatting, but dragging over all of the text does not', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, button, written } = await open(`${image}<p>one</p><p>two</p>`, { images: [picture('a')] })
  const selectText = async () => {
    // Selects everything without a key press, as the command in a browser's menu does. The
    // selection may take a moment to arrive, hence the polling.
    document.execCommand('selectAll')
    await expect.poll(() => getSelection()!.type).toBe('Range')
  }
  await text.getByText('one').click()
  // With the pointer still down, selecting everything looks like dragging over the text. The image
  // is then not part of the selection, and typing "x" leaves it in place.
  text.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await selectText()
  await userEvent.keyboard('x')
  expect(written()).toBe(`${image}<p>x</p>`)
  // Once the pointer is up, the same selection counts as "Select all" and includes the image. It
  // has to survive the formatting, which is why "y" replaces the image as well.
  text.element().dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  await selectText()
  await button('Quote').click()
  expect(written()).toBe(`<blockquote>${image}<p>x</p></blockquote>`)
  await userEvent.keyboard('y')
  expect(written()).toBe('<blockquote><p>y</p></blockquote>')
})

test('the toolbar can be reached and left with the keyboard, and redo never undoes', async () => {
  const { text, button, written } = await open('<p>x</p>')
  await text.click()
  await userEvent.keyboard('{Tab}{ArrowRight}')
  await expect.element(button('Bold')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(text).toHaveFocus()
  // Typing leaves nothing to redo, so the shortcut for redo must not change the text.
  await userEvent.keyboard('bold{Control>}{Shift>}z{/Shift}{/Control}')
  expect(written()).toBe('<p>x<strong>bold</strong></p>')
  // Listens on the window, where the event arrives after the editor has handled it. False means
  // that the editor left Escape to the page around it.
  const around = vi.fn((event: Event) => event.defaultPrevented)
  addEventListener('keydown', around, { once: true })
  await userEvent.keyboard('{Escape}')
  expect(around).toHaveReturnedWith(false)
  // The first Tab goes to the control that was used last, here "Bold". The second must leave the
  // toolbar instead of going to the next button.
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.element(button('Bold')).not.toHaveFocus()
})

test('browsers that translate the page leave the message as it was written', async () => {
  const { text } = await open('<p>gift</p>')
  expect((text.element() as HTMLElement).translate).toBe(false)
})

test("the text can't be changed while the editor is disabled", async () => {
  const { text, handle, disable, button, onChange } = await open('<p>sent</p>')
  // The panel is opened first because its button can't be used once the editor is disabled.
  // "Cancel" still works then, and must not change the text.
  await button('Edit link').click()
  await disable()
  expect(handle.insertHtml('<p>x</p>')).toBe(false)
  expect(handle.insertImage(picture('a'), 480)).toBe(false)
  await expect.element(text).toHaveAttribute('contenteditable', 'false')
  await expect.element(button('Bold')).toBeDisabled()
  await button('Cancel').click()
  expect(onChange).not.toHaveBeenCalled()
})

test('people can go on writing as soon as the editor replaces the plain text', () => {
  const handle = createRef<RichTextHandle>()
  const root = createRoot(document.createElement('div'))
  // Renders synchronously and checks without waiting. If the editor were created only in a later
  // step, keys pressed in between would be lost.
  flushSync(() => root.render(<RichTextEditor ref={handle} html="" onChange={() => {}} />))
  expect(handle.current!.ready).toBe(true)
  root.unmount()
})
