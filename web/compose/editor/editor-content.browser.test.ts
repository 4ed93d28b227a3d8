/*
 * Drives a real editor in the browser and checks the message it reports: the HTML from `written()`
 * or the first argument of `onChange`, the plain text from the second. The plain-text tests type a
 * character at the end, because they read the last reported change. Where the HTML must also
 * survive storage, `isStoredUnchanged` has to accept it.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { htmlSanitizer } from '../../safe-html/html-sanitizer.ts'
import { isStoredUnchanged } from '../test-server-rules.ts'
import { open, paste } from './test-editor.tsx'

test('the plain text of a list contains its bullets and numbers', async () => {
  const list = '<ol start="3"><li>row<ul><li><p>far</p><p>out</p></li></ul></li><li>rest</li></ol>'
  const { text, onChange } = await open(`${list}<p>Bye</p>`)
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  // Lines inside an item are indented by the width of its marker: three for "3. ", and two more
  // for "- ", which puts "out" behind five spaces.
  expect(onChange.mock.lastCall![1]).toBe('3. row\n   - far\n     out\n4. rest\n\nBye!')
})

test('the plain text of a table has the cells beside a merged one in their columns', async () => {
  const rows = '<tr><td>10:00</td><td rowspan="2">Workshop</td><td>Law</td></tr><tr><td>11:00</td><td>Money</td></tr>'
  const { text, onChange } = await open(`<table>${rows}</table><p>Bye</p>`)
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  // The merged cell leaves a gap in the second row, so two tabs keep "Money" in the third column.
  expect(onChange.mock.lastCall![1]).toBe('10:00\tWorkshop\tLaw\n11:00\t\tMoney\n\nBye!')
})

test('the plain text of a signature keeps the lines beside the logo', async () => {
  const { text, onChange } = await open('<table><tr><td>Logo</td><td>Ann Lee<br>Oak Lane 2</td></tr></table><p>Bye</p>')
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  // A table with a single row and a line break in a cell is joined by lines instead of tabs.
  expect(onChange.mock.lastCall![1]).toBe('Logo\nAnn Lee\nOak Lane 2\n\nBye!')
})

test('the plain text shows what is crossed out', async () => {
  const { text, onChange } = await open('<p>We are <s>not <b>at all</b></s> liable.</p>')
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  // The bold words are a separate node, but marks are written only where the neighbor isn't
  // crossed out.
  expect(onChange.mock.lastCall![1]).toBe('We are ~~not at all~~ liable.!')
})

test('the plain text contains the addresses of links, and marks quoted lines', async () => {
  const { text, onChange } = await open(
    `<blockquote><p>See <a href="https://a.test/b">the <strong>map</strong></a></p><p>Ann<br>Ben</p></blockquote>
<p><a href="https://c.test/">https://c.test</a> <a href="mailto:ann@far.test">Ann</a></p><p>Bye</p>`,
  )
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  // The bold word divides the link into two nodes, and the address follows the last one. It isn't
  // repeated where the text already shows it, apart from the final slash.
  expect(onChange.mock.lastCall![1]).toBe(
    '> See the map (https://a.test/b)\n> \n> Ann\n> Ben\n\nhttps://c.test Ann (ann@far.test)\n\nBye!',
  )
})

test('keeps empty lines and trailing spaces, even when the message is opened again', async () => {
  const { text, written, unmount } = await open('')
  await text.click()
  await userEvent.keyboard('a {Enter}{Enter}b{Shift>}{Enter}{/Shift}')
  // An empty paragraph needs one `br`, and a break at the end of a line a second one. Opening the
  // message removes the last `br` of each paragraph again, so "c" lands directly below "b".
  const html = '<p>a&nbsp;</p><p><br></p><p>b<br><br></p>'
  expect(written()).toBe(html)
  expect(await isStoredUnchanged(html)).toBe(true)
  await unmount()
  const reopened = await open(html)
  await reopened.text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}c')
  expect(reopened.onChange).toHaveBeenLastCalledWith('<p>a&nbsp;</p><p><br></p><p>b<br>c</p>', 'a \n\n\n\nb\nc')
})

test("sets the direction of right-to-left text, because mail programs don't detect it", async () => {
  const { text, button, written } = await open('')
  await text.click()
  await userEvent.keyboard('שלום Anna{Enter}Hello{Enter}')
  await button('Bulleted list').click()
  await userEvent.keyboard('سلام{Enter}one')
  // The item "one" differs from its list, so a span carries the direction and the bullet stays on
  // the right.
  const list = '<ul dir="rtl"><li>سلام</li><li><span dir="ltr">one</span></li></ul>'
  expect(written()).toBe(`<p dir="rtl">שלום Anna</p><p>Hello</p>${list}`)
  expect(text.element().querySelector('ul:dir(rtl)')).not.toBeNull()
  expect(await isStoredUnchanged(written()!)).toBe(true)
})

test('keeps the order of phone numbers in right-to-left text', async () => {
  const { text, written } = await open('<table dir="rtl"><tr><td>052 123 4567</td><td>Ann</td></tr></table>')
  await text.getByText('Ann').click()
  // Control+End leaves the table, so these three lines form one paragraph below it.
  await userEvent.keyboard(
    '{Control>}{End}{/Control}חנה{Shift>}{Enter}{/Shift}052 123 4567{Shift>}{Enter}{/Shift}۰۲۱ ۱۲۳',
  )
  expect(written()).toContain('<p dir="ltr">052 123 4567</p>')
  expect(written()).toContain(
    '<p dir="rtl">חנה<br><span dir="ltr">052 123 4567</span><br><span dir="ltr">۰۲۱ ۱۲۳</span></p>',
  )
  expect(await isStoredUnchanged(written()!)).toBe(true)
})

test('shows phone numbers below a Hebrew name in the right order', async () => {
  const { text } = await open('<p>חנה<br>052 123 4567</p>')
  const number = document.createTreeWalker(text.element().querySelector('br ~ *')!, NodeFilter.SHOW_TEXT).nextNode()!
  // Measures "052" and "456", the characters from 0 and from 8. In the wrong order, the second
  // would be on the left.
  const [start, end] = [0, 8].map((position) => {
    const range = new Range()
    range.setStart(number, position)
    range.setEnd(number, position + 3)
    return range.getBoundingClientRect()
  })
  expect(start!.right).toBeLessThan(end!.left)
})

test('keeps tabs and leading spaces of lines', async () => {
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), 'Oak\t4 m', 'text/plain')
  await userEvent.keyboard('{Shift>}{Enter}{/Shift} Ash')
  // The tab becomes four spaces. Those followed by another space turn non-breaking, which leaves
  // the fourth as it is.
  expect(written()).toBe('<p>Oak&nbsp;&nbsp;&nbsp; 4 m<br>&nbsp;Ash</p>')
})

test('code keeps its lines for the recipient after its formatting was removed', async () => {
  const { text, button, written } = await open('<pre><code>Monday 9\nTuesday 10</code></pre><p>Bye</p>')
  await text.click()
  await button('Clear selected formatting').click()
  expect(written()).toBe('<p>Monday 9<br>Tuesday 10</p><p>Bye</p>')
})

test('a keystroke in a long reply sanitizes only the changed paragraph, once', async () => {
  const paragraph = `<p>${'quoted text '.repeat(80)}</p>`
  const { text, onChange } = await open(paragraph.repeat(210))
  await text.click()
  // Spying starts after the message was opened, so its first conversion doesn't count.
  const sanitize = vi.spyOn(htmlSanitizer, 'sanitize')
  await userEvent.keyboard('abc')
  expect(onChange).toHaveBeenCalledTimes(3)
  expect(onChange.mock.lastCall![0].length).toBeGreaterThan(200_000)
  const checked = sanitize.mock.calls.reduce((sum, [html]) => sum + String(html).length, 0)
  // A paragraph has about 970 characters, so three keystrokes need about 2,900. Sanitizing it even
  // once more would exceed the limit of 3,300.
  expect(checked).toBeLessThan(3 * 1100)
  sanitize.mockRestore()
})
