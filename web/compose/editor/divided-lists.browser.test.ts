/*
 * Checks in a browser which number a list starts with after a line divides it, the line goes away
 * or the list above is deleted. The tests open HTML, place the caret with clicks and keys, and
 * compare the HTML from `written()`. Each key press acts where the previous step left the caret,
 * so the order matters.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { open, paste } from './test-editor.tsx'

test('the numbers of a list continue below a line that divides it, and without that line it is one list again', async () => {
  const { text, written } = await open('<ol><li>one</li><li>two</li><li>three</li></ol>')
  await text.getByText('two').click()
  await userEvent.keyboard('{Home}{Backspace}')
  // One item remains above the line, so "three" continues at 2, not at its former 3.
  expect(written()).toBe('<ol><li>one</li></ol><p>two</p><ol start="2"><li>three</li></ol>')
  await userEvent.keyboard('{Backspace}')
  expect(written()).toBe('<ol><li>onetwo</li><li>three</li></ol>')
})

test('a list starts at 1 again after the one whose numbers it continued was deleted', async () => {
  const { text, written } = await open('<ol><li>one</li></ol><p>x</p><ol start="2"><li>two</li></ol>')
  await userEvent.tripleClick(text.getByText('one'))
  // The first Backspace empties the selected item, and the second turns it into a plain line.
  await userEvent.keyboard('{Backspace}{Backspace}')
  expect(written()).toBe('<p><br></p><p>x</p><ol><li>two</li></ol>')
})

test('the questions in a quote keep their numbers when people answer between them', async () => {
  const { text, written } = await open('<blockquote><ol><li>Sea?</li><li>Dogs?</li><li>Cats?</li></ol></blockquote>')
  await userEvent.click(text.getByText('Dogs?'))
  await userEvent.keyboard('{End}{Enter}{Enter}{Enter}Yes')
  // Two questions stay above the answer, hence 3. A string in `toMatch` only has to occur
  // somewhere in the HTML.
  expect(written()).toMatch('</ol></blockquote><p>Yes</p><blockquote><ol start="3"><li>Cats?')
})

test('lists with numbers of their own keep them, also if they are pasted', async () => {
  const { text, written } = await open('<ol><li>go</li></ol><p></p><ol><li>back</li><li>home</li></ol>')
  await text.getByText('go').click()
  await userEvent.keyboard('{ArrowDown}{Backspace}')
  // Though the lists now touch, "back" stays at 1 and they don't merge.
  expect(written()).toBe('<ol><li>go</li></ol><ol><li>back</li><li>home</li></ol>')
  await userEvent.keyboard('{ArrowDown}{Home}{Backspace}')
  expect(written()).toBe('<ol><li>go</li></ol><p>back</p><ol><li>home</li></ol>')
  await userEvent.keyboard('{Control>}a{/Control}')
  const html = '<ol><li>Ann</li><li>Ben</li></ol><p>and</p><ol><li>Cleo</li></ol>'
  paste(text.element(), html)
  expect(written()).toBe(html)
})

test('the numbers continue below an item with a list of its own that was taken out of the list', async () => {
  const { text, written } = await open('<ol><li>one</li><li>two<ol><li>a</li></ol></li><li>three</li></ol>')
  await text.getByText('two').click()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  // The nested "a" doesn't count: only "one" precedes "three", which gets 2.
  expect(written()).toBe('<ol><li>one</li></ol><p>two</p><ol><li>a</li></ol><ol start="2"><li>three</li></ol>')
})
