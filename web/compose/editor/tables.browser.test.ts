/*
 * Drives tables of the editor in a browser, with clicks, drags, keys and paste events instead of
 * calls to its commands. A test gives `open` the initial HTML, acts on the rendered text, and then
 * mostly types a few letters, because where these end up in `written()` reveals the caret or
 * selection that the action left behind. Steps therefore depend on the ones before them: an extra
 * click before typing would hide a misplaced caret. Where the HTML can't tell, tests measure or
 * count the rendered elements.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { isStoredUnchanged } from '../test-server-rules.ts'
import { open, paste } from './test-editor.tsx'

test('typing after cells were pasted into a table adds to the last one, instead of replacing them', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td></td><td></td></tr></table>')
  // The caret goes into the second of three cells, so the two pasted ones fill the empty cells and
  // Ola stays. `pasteCells` then has to turn the selection of cells into a caret behind the 5, or
  // "+" would replace both numbers.
  await userEvent.click(text.element().querySelectorAll('td')[1]!)
  paste(text.element(), '<table><tr><td>4</td><td>5</td></tr></table>')
  await userEvent.keyboard('+')
  expect(written()).toMatch(/>Ola<.*>4<.*>5\+</)
})

test('a click right beside a number puts the caret there, although the border of its column is close', async () => {
  const { text, written } = await open(
    '<table><tr><td style="text-align: right">4</td><td>5</td></tr></table><p>Bye</p>',
  )
  // Moves the caret out of the table first, so that the 2 can only get beside the 4 through the
  // next click.
  await text.getByText('Bye').click()
  const cell = text.getByText('4').element().closest('td')!
  // Three pixels from the right edge is where a resizable column can also be grabbed. A drag of
  // the border would store a `colwidth`, which the last check rules out.
  await userEvent.click(cell, { position: { x: cell.offsetWidth - 3, y: 15 } })
  await userEvent.keyboard('2')
  expect(written()).toContain('>42</td>')
  expect(written()).not.toContain('colwidth')
})

test('a click near the next cell selects no cells, even if the mouse moves a little', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td>80</td></tr></table>')
  const [first, second] = text.element().querySelectorAll('td')
  // The press starts 7 pixels before the inner edge of the first cell and ends 3 pixels inside the
  // second. Treated as a selection of cells, this short way would let "!" replace both texts.
  const sourcePosition = { x: first!.clientWidth - 7, y: 15 }
  await userEvent.dragAndDrop(first!, second!, { sourcePosition, targetPosition: { x: 3, y: 15 } })
  await userEvent.keyboard('!')
  expect(written()).toMatch(/>Ola!<.*>80</)
})

test('the arrow keys lead to the end of the next mark in a column, to correct one after the other', async () => {
  const rows = ['Marks', 'Ola<br>15', '16', '17'].map((cell) => `<tr><td>${cell}</td><td>x</td></tr>`).join('')
  const { text, written } = await open(`<table>${rows}</table><p>Bye</p>`)
  await text.click()
  // Each cell has a paragraph, and so does the text below. Counted from the end, these are Bye,
  // the last x and 17, so -3 finds 17, and offset 2 is behind its last digit.
  getSelection()!.collapse([...text.element().querySelectorAll('p')].at(-3)!.firstChild, 2)
  // Each Backspace needs the caret behind a mark: 17 becomes 14, 16 becomes 13, and 15 becomes 12.
  // In the cell with two lines, the caret must reach the lower one, or a letter of Ola would be
  // deleted.
  await userEvent.keyboard('{Backspace}4{ArrowUp}{Backspace}3{ArrowUp}{Backspace}2')
  expect(
    written()
      ?.replace(/<[^>]+>/g, ' ')
      .match(/\w+/g),
  ).toEqual(['Marks', 'x', 'Ola', '12', 'x', '13', 'x', '14', 'x', 'Bye'])
})

// From the end of Ola, three presses select its letters and the fourth must not reach the 5 in the
// row above. From the end of 4, the first press selects the digit, the second both cells of the
// row, and the others must change nothing.
test.each([
  ['a name', 'Ola', '{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}', /^Ana 5 Iva 4/],
  ['cells', '4', '{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}', /^Ana 5 Iva Bye/],
])(
  'typing replaces %s also after one Shift+Arrow too many at the edge of the table',
  async (_, end, keys, expected) => {
    const { text, written } = await open(
      '<table><tr><td>Ana</td><td>5</td></tr><tr><td>Ola</td><td>4</td></tr></table><p>Bye</p>',
    )
    await text.click()
    getSelection()!.collapse(text.getByText(end).element().firstChild, end.length)
    await userEvent.keyboard(`{Shift>}${keys}{/Shift}Iva`)
    // A run of tags becomes a single space, so a cell that was emptied leaves no trace. That is
    // why Bye directly follows Iva in the second case.
    expect(
      written()
        ?.replace(/(<[^>]+>)+/g, ' ')
        .trim(),
    ).toMatch(expected)
  },
)

test('Arrow Up leads from a number in the first row to a new line above the table', async () => {
  const { text, written } = await open('<table><tr><td>15</td></tr></table><p>Bye</p>')
  await text.getByText('15').click({ position: { x: 15, y: 5 } })
  await userEvent.keyboard('{ArrowUp}{ArrowUp}Marks')
  expect(written()).toMatch(/^<p>Marks<\/p><table/)
})

test('typing continues below a table at the end of an inserted template', async () => {
  const { text, handle, written } = await open('<p></p><p>Mira</p>')
  handle.focus()
  await expect.element(text).toHaveFocus()
  handle.insertHtml('<p>Costs:</p><table><tr><td>Oar</td><td>12</td></tr></table>')
  // No click comes before this, so the word shows where `insertHtml` left the caret. It must be in
  // a paragraph of its own, neither in the cell with 12 nor in front of Mira.
  await userEvent.keyboard('below')
  expect(written()).toMatch(/^<p>Costs:.*>12<\/td>.*<\/table><p>below<\/p><p>Mira<\/p>$/)
})

test('tables have a limited size, and each change to them can be undone separately', async () => {
  const { text, button, getByRole, written } = await open('')
  await text.click()
  await userEvent.keyboard('x')
  await button('More formatting').click()
  // Zero, a number above the limit, a fraction and an empty field.
  for (const rows of ['0', '11', '2.5', '']) {
    await getByRole('spinbutton', { name: 'Table rows' }).fill(rows)
    await expect.element(button('Insert table')).toBeDisabled()
  }
  await getByRole('spinbutton', { name: 'Table rows' }).fill('2')
  await button('Insert table').click()
  expect(written()!.match(/<th/g)).toHaveLength(3)
  expect(await isStoredUnchanged(written()!)).toBe(true)
  await getByRole('combobox', { name: 'Table action' }).selectOptions('Row below')
  expect(written()!.match(/<tr/g)).toHaveLength(3)
  await button('Undo formatting or typing').click()
  expect(written()!.match(/<tr/g)).toHaveLength(2)
  // The x was typed just before the table was inserted. If both shared one step of the history,
  // this would remove the letter too.
  await button('Undo formatting or typing').click()
  expect(written()).toBe('<p>x</p>')
})

test('an arrow key opens the table actions, instead of adding a row', async () => {
  const { text, button, getByRole } = await open('<table><tr><td>Ola</td></tr></table>')
  await text.getByText('Ola').click()
  await button('More formatting').click()
  const menu = getByRole('combobox', { name: 'Table action' }).element() as HTMLSelectElement
  menu.focus()
  await userEvent.keyboard('{ArrowDown}')
  expect(text.element().querySelectorAll('tr')).toHaveLength(1)
  await userEvent.keyboard('{Escape}')
})

test('what is typed after a choice with the mouse belongs to the text', async () => {
  const { text, button, getByRole, getByLabelText, written } = await open('<table><tr><td>Ola</td></tr></table>')
  await text.getByText('Ola').click({ position: { x: 0, y: 5 } })
  await button('More formatting').click()
  const action = getByRole('combobox', { name: 'Table action' })
  // Marks the choice as one made with the mouse, unlike the one with keys in the test above.
  action.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await action.selectOptions('Row below')
  await userEvent.keyboard('Rebecca')
  // Nothing is selected, so the color applies to what is typed next: "!" gets this one, and "?"
  // the one chosen after it.
  await button('Apply highlight').click()
  await userEvent.keyboard('!')
  await getByLabelText('Text highlight color').fill('#ff0000')
  await userEvent.keyboard('?')
  expect(written()).toMatch(
    />Ola<.*>Rebecca<span style="background-color: #274c66">!<\/span><span style="background-color: #ff0000">\?<\/span></,
  )
})

// A bar precedes the text of each cell, so two bars in a row, or one at the end, show an empty
// cell. "Row above" adds two cells, and Dan must be in the first.
test.each([
  ['Row above', '|Dan||Ola|4|Pim|5'],
  ['Row below', '|Ola|4|Pim|5|Dan|'],
  ['Column before', '|Dan|Ola|4||Pim|5'],
  ['Column after', '|Ola|Dan|4|Pim||5'],
  ['Remove column', '|4|Dan5'],
])('typing after "%s" does not replace the selected cells', async (action, expected) => {
  const { text, button, getByRole } = await open(
    '<table><tr><td>Ola</td><td>4</td></tr><tr><td>Pim</td><td>5</td></tr></table>',
  )
  // Selects both cells of the first column. New rows therefore go above Ola or below Pim, and
  // "Remove column" leaves only 4 and 5.
  await userEvent.dragAndDrop(text.getByText('Ola'), text.getByText('Pim'))
  await button('More formatting').click()
  const actions = getByRole('combobox', { name: 'Table action' })
  actions.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await actions.selectOptions(action)
  await userEvent.keyboard('Dan')
  const cells = [...text.element().querySelectorAll('td')]
  expect(cells.map(({ textContent }) => `|${textContent}`).join('')).toBe(expected)
})

test('typing after Backspace below a table does not replace the table', async () => {
  const { text, written } = await open('<table><tr><td>Oar</td><td>12</td></tr></table><p>Mira</p>')
  await text.click()
  // Goes to the end of the text and then to the start of its last line, so that Backspace is
  // pressed directly below the table.
  await userEvent.keyboard('{Control>}{End}{/Control}{Home}{Backspace}x')
  expect(written()).toMatch(/>Oar<.*>12<.*<p>xMira<\/p>$/)
})

test('a long text in a table does not split the words in other columns', async () => {
  const marks = '<td>Prénom</td><td>Interrogation</td>'.repeat(2)
  const { text } = await open(`<table><tr>${marks}<td>${'Good work. '.repeat(40)}</td></tr></table>`)
  const words = document.createRange()
  words.selectNodeContents(text.getByText('Interrogation').first().element())
  // A range has a rectangle for each line its text is on, so a single one means that the word
  // wasn't broken.
  expect(words.getClientRects()).toHaveLength(1)
})

test('a table is inserted below selected text, instead of replacing it', async () => {
  const { text, button, written } = await open('<p>Marks</p><p>Mira</p>')
  await userEvent.tripleClick(text.getByText('Marks'))
  await button('More formatting').click()
  await button('Insert table').click()
  expect(written()).toMatch(/^<p>Marks<\/p><table/)
})

test('inserting a table above the signature adds an empty line below it', async () => {
  const { button, handle, written } = await open('<p></p><p>Mira</p>')
  handle.focus()
  await button('More formatting').click()
  await button('Insert table').click()
  expect(written()).toMatch(/<\/table><p><br><\/p><p>Mira<\/p>$/)
})

test('the first column of a Hebrew table that was copied from another program stays on the right', async () => {
  const { text, written } = await open('')
  await text.click()
  // The `dir` property of an element returns known values in lower case, so "RTL" is recognized
  // and written as "rtl".
  paste(text.element(), '<table dir="RTL"><tr><td>שעה</td><td>מושב</td></tr></table>')
  const [time, session] = [...text.element().querySelectorAll('td')].map((cell) => cell.getBoundingClientRect())
  expect(time!.left).toBeGreaterThan(session!.left)
  expect(written()).toMatch(/^<table dir="rtl"/)
  expect(await isStoredUnchanged(written()!)).toBe(true)
})
