/*
 * Opens an editor with some HTML, operates it with real clicks and keys, and compares the HTML
 * from `written()`, or what the toolbar shows, with what is expected. The texts often are single
 * paragraphs with `<br>`, because a format must then split off the selected lines and leave the
 * others together. The click gives the editor the focus, and keys such as Ctrl+Home then put the
 * caret at a known place, so the order of these steps matters.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { open, paste, picture } from './test-editor.tsx'

test.each(['- ', '1. '])(
  '"%s" between the lines of a quoted message makes a list of the answer alone',
  async (marker) => {
    const { text, written } = await open('<p>&gt; Coat?<br>&gt; Lunch?<br>&gt; Bus?</p>')
    await text.click()
    // Enter behind "Coat?" moves the rest into a new paragraph that starts with the line break
    // above "Lunch?". So the marker is typed into a paragraph that also holds the other quoted
    // lines, and these must not become part of the item.
    await userEvent.keyboard(`{Control>}{Home}{/Control}{End}{Enter}${marker}Yes{Enter}No`)
    // The group accepts both kinds of list, and `\1` requires the closing tag to fit the opening
    // one.
    expect(written()).toMatch(
      /^<p>&gt; Coat\?<\/p><([uo]l)><li>Yes<\/li><li>No<\/li><\/\1><p>&gt; Lunch\?<br>&gt; Bus\?<\/p>$/,
    )
  },
)

test('typed text is not read as Markdown', async () => {
  const { text, written } = await open('')
  await text.click()
  // Each line would be formatted in Markdown, for example as emphasis, a heading, a quote, a
  // horizontal line or a code block.
  const lines = ['10 * 20 * 30 cm', 'a_b_ c', '**abc** `x` ~~y~~ z', '# 1', '> so', '----------', '``` js']
  await userEvent.keyboard(lines.join('{Enter}'))
  // `replace` only escapes the first `>`, which is enough because no line has more than one.
  expect(written()).toBe(lines.map((line) => `<p>${line.replace('>', '&gt;')}</p>`).join(''))
})

test('pasted text is not read as Markdown, but typed lists are recognized', async () => {
  const { text, written } = await open('')
  await text.click()
  const pasted = '**abc** 10 * 20 * 30'
  // Nothing is typed between the pastes, so all three end up in one paragraph.
  for (const line of [pasted, '1. May', ' https://tavro.test/']) paste(text.element(), line, 'text/plain')
  const link = '<a href="https://tavro.test/">https://tavro.test/</a>'
  expect(written()).toBe(`<p>${pasted}1. May ${link}</p>`)
  // The second Enter after "eggs" leaves the empty item and ends the list. Then "15. " has to stay
  // text, while "1. " starts a list.
  await userEvent.keyboard('{Enter}- eggs{Enter}{Enter}15. May{Enter}1. row')
  expect(written()).toMatch('<ul><li>eggs</li></ul><p>15. May</p><ol><li>row</li></ol>')
})

test.each(['the button', 'a shortcut'])('each line of pasted text becomes a list item with %s', async (way) => {
  const { text, button, written } = await open('')
  await text.click()
  paste(text.element(), 'Bring:\neggs\nmilk\nThanks', 'text/plain')
  // After pasting, the caret is behind "Thanks". The first key moves it up to "milk", and the
  // second extends the selection to "eggs". It needn't cover both lines completely for both to
  // become items.
  await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowUp}{/Shift}')
  if (way === 'the button') await button('Bulleted list').click()
  else await userEvent.keyboard('{Control>}{Shift>}8{/Shift}{/Control}')
  expect(written()).toBe('<p>Bring:</p><ul><li>eggs</li><li>milk</li></ul><p>Thanks</p>')
})

test.each<[string, (editor: Awaited<ReturnType<typeof open>>) => Promise<unknown>, string]>([
  [
    'Heading',
    ({ getByLabelText }) => getByLabelText('Paragraph style').selectOptions('Heading'),
    '<h2>Wine</h2><p>Cheese<br>Thanks</p>',
  ],
  ['Quote', ({ button }) => button('Quote').click(), '<blockquote><p>Wine</p></blockquote><p>Cheese<br>Thanks</p>'],
  [
    'Center',
    async ({ button, getByLabelText }) => {
      // Extends the selection to the end of "Cheese". The break between the two selected lines
      // must survive, because an alignment only separates them from the lines around them.
      await userEvent.keyboard('{Shift>}{ArrowDown}{End}{/Shift}')
      await button('More formatting').click()
      await getByLabelText('Paragraph alignment').selectOptions('Center')
    },
    '<p style="text-align: center">Wine<br>Cheese</p><p>Thanks</p>',
  ],
  ['A typed bullet', () => userEvent.keyboard('- '), '<ul><li>Wine</li></ul><p>Cheese<br>Thanks</p>'],
  [
    'Ctrl+Shift+B',
    () => userEvent.keyboard('{Control>}{Shift>}b{/Shift}{/Control}'),
    '<blockquote><p>Wine</p></blockquote><p>Cheese<br>Thanks</p>',
  ],
  [
    'Ctrl+Shift+E',
    () => userEvent.keyboard('{Control>}{Shift>}e{/Shift}{/Control}'),
    '<p style="text-align: center">Wine</p><p>Cheese<br>Thanks</p>',
  ],
  ['Ctrl+Alt+2', () => userEvent.keyboard('{Control>}{Alt>}2{/Alt}{/Control}'), '<h2>Wine</h2><p>Cheese<br>Thanks</p>'],
])('%s only changes the selected lines of text that was written as plain text', async (_, format, changed) => {
  const editor = await open('<p>Bring:<br>Wine<br>Cheese<br>Thanks</p>')
  await editor.text.click()
  // Puts the caret before "Wine", at position 8. The breaks around this line are at 7 and 12 and
  // become borders of paragraphs. The one at 19 isn't next to the line, so "Cheese" and "Thanks"
  // stay together.
  await userEvent.keyboard('{Control>}{Home}{/Control}{ArrowDown}{Home}')
  await format(editor)
  expect(editor.written()).toBe(`<p>Bring:</p>${changed}`)
})

test.each<[string, (editor: Awaited<ReturnType<typeof open>>) => Promise<unknown>, string]>([
  [
    'Heading',
    ({ getByLabelText }) => getByLabelText('Paragraph style').selectOptions('Heading'),
    '<h2>one</h2><ul><li>two</li></ul>',
  ],
  ['Bulleted list', ({ button }) => button('Bulleted list').click(), '<p>one</p><ul><li>two</li></ul>'],
  ['Tab', () => userEvent.keyboard('{Tab}'), '<li>zero<ul><li>one</li></ul></li><li>two</li>'],
  [
    'Clear selected formatting',
    ({ button }) => button('Clear selected formatting').click(),
    '<p>one</p><ul><li>two</li></ul>',
  ],
])('"%s" leaves out the item at whose start the selection ends', async (_, format, changed) => {
  const editor = await open('<ul><li>zero</li><li>one</li><li>two</li></ul>')
  await editor.text.getByText('one').click()
  // Selects from the start of "one" to the start of "two". The selection thus ends within the last
  // item without containing any of its text.
  await userEvent.keyboard('{Home}{Shift>}{ArrowDown}{/Shift}')
  await format(editor)
  // `changed` is only the part of the list around "one", so it is searched for in the whole HTML.
  expect(editor.written()).toContain(changed)
})

test('the toolbar shows the style of a selected line, also if the selection ends at the start of the next one', async () => {
  const { text, getByLabelText } = await open('<h2>one</h2><p>two</p>')
  await text.click()
  await userEvent.keyboard('{Control>}{Home}{/Control}{Shift>}{ArrowDown}{/Shift}')
  await expect.element(getByLabelText('Paragraph style')).toHaveDisplayValue('Heading')
})

// The item "one" leaves its nested list behind, which moves up a level. The item "three" is two
// lists deep and has to be lifted out of both.
test.each([
  ['one', '<h2>one</h2><ul><li>two</li><li>three</li></ul>'],
  ['three', '<ul><li>one<ul><li>two</li></ul></li></ul><h2>three</h2>'],
])('makes a heading of the item "%s" alone', async (item, changed) => {
  const { text, getByLabelText, written } = await open('<ul><li>one<ul><li>two</li><li>three</li></ul></li></ul>')
  await text.getByText(item).click()
  await getByLabelText('Paragraph style').selectOptions('Heading')
  expect(written()).toBe(changed)
})

test('choosing an alignment for an image leaves the lines above and below it together', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const html = `<p>Hi<br>Ada</p>${image}<p>Bye<br>Bo</p>`
  const { text, button, getByLabelText, written } = await open(html, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
  await button('More formatting').click()
  await getByLabelText('Paragraph alignment').selectOptions('Center')
  // Clicks at the left edge, so that the caret is before "Bye". The typed "Good" must then be the
  // only difference from the original HTML, without an alignment or a split at either `<br>`.
  await text.getByText('Bye').click({ position: { x: 0, y: 5 } })
  await userEvent.keyboard('Good')
  expect(written()).toBe(html.replace('Bye', 'GoodBye'))
})

test.each(['Bulleted list', 'Quote'])(
  'a second click on "%s" removes it from a text that is selected as a whole',
  async (name) => {
    const html = '<p>one</p><p>two</p><img src="cid:a@tavro.invalid" alt="">'
    const { text, button, written } = await open(html, { images: [picture('a')] })
    await text.click()
    await userEvent.keyboard('{Control>}a{/Control}')
    await button(name).click()
    // Only the outer tag matters here. The check makes sure that the first click had an effect, as
    // the comparison below would also succeed if neither click did anything.
    expect(written()).toMatch(/^<(ul|blockquote)>/)
    await button(name).click()
    expect(written()).toBe(html)
  },
)

// The keys select everything, just put the caret into "two", or select across both items. In each
// case the whole list has to be quoted, not an item or its text.
test.each(['{Control>}a{/Control}', '{Home}', '{Shift>}{ArrowUp}{/Shift}'])(
  '"Quote" quotes a list after %s, and a second click removes the quote',
  async (keys) => {
    const list = '<ul><li>one</li><li>two</li></ul>'
    const { text, button, written } = await open(list)
    await text.getByText('two').click()
    await userEvent.keyboard(keys)
    await button('Quote').click()
    expect(written()).toBe(`<blockquote>${list}</blockquote>`)
    // After Ctrl+A, the quote can be the only block and be selected from outside. `toggleQuote`
    // then looks from positions inside it, or it would not find the quote to remove.
    await button('Quote').click()
    expect(written()).toBe(list)
  },
)
