/*
 * Checks in a real browser which text stays, moves or disappears when a selection touches table
 * cells or quoted lines. A test mounts the editor with `open`, selects by mouse, keys or the DOM
 * selection, then types, pastes or deletes, and compares the HTML of the last change from
 * `written`. Copied content travels from a `copy` or `cut` event to `paste` in a `DataTransfer`
 * object of the test.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { dragTo, open, paste, picture } from './test-editor.tsx'

test.each([
  ['cells', 2, /<p>Marks:<\/p><table.*>4<.*>5<\/td><\/tr><\/tbody><\/table><p>Bye<\/p>$/],
  ['a single cell, as with a triple click,', 1, /<p>Marks:4Bye<\/p>$/],
])('typing continues after %s copied from a table', async (_, count, html) => {
  const { text, written } = await open('<table><tr><td>4</td><td>5</td></tr><tr><td>6</td></tr></table><p>Marks:</p>')
  const cells = text.element().querySelectorAll('td')
  // A drag across two cells copies a table, which is pasted below the line. A triple click copies
  // just the text "4", which joins the line.
  if (count === 1) await userEvent.tripleClick(cells[0]!)
  else await userEvent.dragAndDrop(cells[0]!, cells[1]!)
  const clipboardData = new DataTransfer()
  // The event is dispatched synchronously, so the data that the editor puts into it can be read
  // right afterwards.
  text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.click(text.getByText('Marks:'))
  await userEvent.keyboard('{End}')
  paste(text.element(), clipboardData.getData('text/html'))
  await userEvent.keyboard('Bye')
  expect(written()).toMatch(html)
})

test('a triple click selects an answer between quoted lines, without the rest of the quote', async () => {
  const { text, written } = await open('<p>&gt; When?<br>Noon<br>&gt; Where?</p>')
  const lines = text.element().querySelector('p')!
  // Half the height is the second of the three lines. `selectLine` extends the click to the line
  // breaks on both sides, which gives "Noon".
  await userEvent.tripleClick(lines, { position: { x: 10, y: lines.offsetHeight / 2 } })
  await userEvent.keyboard('Eight')
  expect(written()).toBe('<p>&gt; When?<br>Eight<br>&gt; Where?</p>')
})

test.each(['{Shift>}{Tab}{/Shift}', 'a triple click'])(
  'Arrow Right leads to the end of a cell after %s',
  async (keys) => {
    // The second cell matters: without `isBrowserKey`, Arrow Right would lead there from the
    // selected "Ola".
    const { text, written } = await open('<table><tr><td>Ola</td><td>4</td></tr></table>')
    await text.getByText('4').click()
    if (keys.startsWith('{')) await userEvent.keyboard(keys)
    else await userEvent.tripleClick(text.getByText('Ola'))
    await userEvent.keyboard('{ArrowRight} Lind')
    expect(written()).toContain('>Ola Lind</td>')
  },
)

test('typing continues after text that replaced a cell', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td>4</td></tr></table>')
  await userEvent.tripleClick(text.getByText('Ola'))
  paste(text.element(), 'Pim', 'text/plain')
  await userEvent.keyboard(' Lind')
  expect(written()).toContain('>Pim Lind</td>')
})

// In the results, `|` is a run of tags and `-` an empty cell. From "4" to "5", only the second
// column is selected. The two pasted columns begin there, so the table grows to three columns, and
// its new third row starts with an empty cell.
test.each([
  ['all cells', 'Ola', '|Ola|6|Pim|7|Mia|8|'],
  ['some cells', '4', '|Ola|Ola|6|Pim|Pim|7|-|Mia|8|'],
])('a longer list that replaces %s of a table is complete', async (_, first, expected) => {
  const rows = (...marks: string[]) =>
    marks.map((mark) => `<tr><td>${mark.replace(' ', '</td><td>')}</td></tr>`).join('')
  const { text, written } = await open(`<table>${rows('Ola 4', 'Pim 5')}</table>`)
  await userEvent.dragAndDrop(text.getByText(first), text.getByText('5'))
  paste(text.element(), `<table>${rows('Ola 6', 'Pim 7', 'Mia 8')}</table>`)
  // Empty cells are marked first, because the next step would swallow them in a run of tags.
  const cells = written()!.replaceAll('<p><br></p>', '-')
  expect(cells.replace(/(<[^>]+>)+/g, '|')).toBe(expected)
})

// The selection starts after the first letter of `first` and ends `lastOffset` letters into
// `last`. From "Ola" to "Bye" with 1, "O" and "ye" stay, and the other two cells are emptied but
// not removed.
test.each([
  ['in two cells, as on a phone,', 'Ola', '4', 1, '|Ada|O|-|5|Bye|'],
  ['from a cell to the text below', 'Ola', 'Bye', 1, '|Ada|O|-|-|ye|'],
  ['from a cell to the start of a line', 'Ola', 'Bye', 0, '|Ada|O|-|-|Bye|'],
  ['from the text above to a cell', 'Ada', '4', 1, '|A|-|-|5|Bye|'],
])('deleting text that was selected %s leaves the rest in its place', async (_, first, last, lastOffset, expected) => {
  const table = '<table><tr><td>Ola</td><td>4</td><td>5</td></tr></table>'
  const html = `<p>Ada</p>${table}<img src="cid:a@tavro.invalid" alt=""><p>Bye</p>`
  const { text, written } = await open(html, { images: [picture('a')] })
  const lines = () =>
    written()
      ?.replaceAll('<p><br></p>', '-')
      .replace(/(<[^>]+>)+/g, '|')
  await text.getByText(first).click()
  const [start, end] = [first, last].map((line) => text.getByText(line).element().firstChild!)
  getSelection()!.setBaseAndExtent(start!, 1, end!, lastOffset)
  // The editor learns of the new selection through this event. The browser sends it later, so the
  // listener can still be added after the selection was set.
  await new Promise((selected) => document.addEventListener('selectionchange', selected, { once: true }))
  await userEvent.keyboard('{Backspace}')
  expect(lines()).toBe(expected)
  // Undo restores the selection with the text. `selectCells` has to divide it into cells again, or
  // the second Backspace would join the lines.
  await userEvent.keyboard('{Control>}z{/Control}{Backspace}')
  expect(lines()).toBe(expected)
})

test('Shift and Arrow Down select text together with the table below it', async () => {
  const { text, written } = await open('<p>Ada</p><table><tr><td>Ola</td><td>4</td></tr></table><p>Bye</p>')
  await text.getByText('Ada').click({ position: { x: 0, y: 5 } })
  await userEvent.keyboard(`{Shift>}${'{ArrowDown}'.repeat(5)}{/Shift}{Delete}!`)
  expect(written()).toBe('<p>!</p>')
})

test('a table is moved together with the line above it, and no other text gets into its cells', async () => {
  const { text, written } = await open(
    '<p>Marks</p><table><tr><td>Ola</td><td>4</td><td></td></tr></table><p>Bye</p><p>Ada</p>',
  )
  await text.getByText('Marks').click()
  const [start, end] = ['Marks', '4'].map((line) => text.getByText(line).element().firstChild!)
  // The selection ends after "4", but only an empty cell follows. `edgeOf` therefore counts the
  // table as complete, and it is cut as a whole instead of cell by cell.
  getSelection()!.setBaseAndExtent(start!, 0, end!, 1)
  await new Promise((selected) => document.addEventListener('selectionchange', selected, { once: true }))
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('Up')
  await text.getByText('Ada').click({ position: { x: 0, y: 5 } })
  paste(text.element(), clipboardData.getData('text/html'))
  expect(written()).toMatch(
    /^<p>Up<\/p><p>Bye<\/p><p>Marks<\/p><table.*>4<\/td><td>.*<\/td><\/tr><\/tbody><\/table><p>Ada<\/p>$/,
  )
})

test('marks that were copied on a phone do not get the text that they are pasted in front of', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td></tr><tr><td>Pim</td></tr></table><p>Bye</p>')
  await text.getByText('Ola').click()
  const [start, end] = ['Ola', 'Pim'].map((name) => text.getByText(name).element().firstChild!)
  getSelection()!.setBaseAndExtent(start!, 0, end!, 3)
  await new Promise((selected) => document.addEventListener('selectionchange', selected, { once: true }))
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  await text.getByText('Bye').click({ position: { x: 0, y: 5 } })
  paste(text.element(), clipboardData.getData('text/html'))
  expect(written()).toMatch(/>Pim<\/td><\/tr><\/tbody><\/table><p>Bye<\/p>$/)
})

test.each([
  ['the text of a cell', 'Ola', '<p>Re!gards</p>'],
  ['a row', '5', '<p>Regards</p>'],
  ['a table and the line below it', 'Ada', '<p>Regards</p>'],
])('typing after %s was dragged into a line changes nothing else', async (_, last, line) => {
  const { text, written } = await open(
    '<p>Hi</p><table><tr><td>Ola</td><td>5</td></tr></table><p>Ada</p><p>Regards</p>',
  )
  await text.getByText('Hi').click()
  const [start, end] = ['Ola', last].map((line) => text.getByText(line).element().firstChild!)
  getSelection()!.setBaseAndExtent(start!, 0, end!, last.length)
  await new Promise((selected) => document.addEventListener('selectionchange', selected, { once: true }))
  // The first case expects the "!" at this offset, between "Re" and "gards". In the other two,
  // "Regards" has to stay in one piece.
  dragTo(text.getByText('Regards').element(), 22)
  await userEvent.keyboard('!')
  expect(written()).toMatch(/^<p>Hi<\/p>.*!/)
  expect(written()).toContain(line)
})

test('Enter replaces a table that is selected together with a part of the line below it', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td>4</td></tr></table><p>Bye</p>')
  await text.getByText('Bye').click()
  // The caret goes between "By" and "e", and the selection from there to the start covers the
  // table and "By". `deleteWholeTable` deletes both but leaves Enter unhandled, so the line break
  // is still added before "e".
  await userEvent.keyboard('{End}{ArrowLeft}{Control>}{Shift>}{Home}{/Shift}{/Control}{Enter}!')
  expect(written()).toBe('<p><br></p><p>!e</p>')
})

test('Delete keeps the last cell when only the empty line below the table is selected', async () => {
  const { text, written } = await open('<table><tr><td>4</td></tr></table><p></p><p>Bye</p>')
  await text.getByText('4').click()
  // The selection begins behind "4", so `edgeOf` finds text in the table that is left out and
  // doesn't extend the selection to the whole table.
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}{Delete}!')
  expect(written()).toContain('>4!</td>')
})
