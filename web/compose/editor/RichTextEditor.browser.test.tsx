import '../../styles/index.css'
import { cloneElement, createRef, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { cdp, type Locator, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { htmlSanitizer } from '../../safe-html/html-sanitizer.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { isStoredUnchanged } from '../test-server-rules.ts'
import { RichTextEditor, type RichTextEditorProps, type RichTextHandle } from './RichTextEditor.tsx'

/** Passes the changed HTML back to the editor, like the composer. */
function Parent({ html, onChange, ...props }: RichTextEditorProps) {
  const [text, setText] = useState(html)
  const change = (next: string, plain: string) => {
    onChange(next, plain)
    setText(next)
  }
  return <RichTextEditor {...props} html={text} onChange={change} />
}

async function open(html: string, props: Partial<RichTextEditorProps> = {}) {
  const handle = createRef<RichTextHandle>()
  const onChange = vi.fn<RichTextEditorProps['onChange']>()
  const editor = <Parent ref={handle} html={html} onChange={onChange} {...props} />
  const screen = await render(editor)
  const text = screen.getByRole('textbox', { name: 'Message body' })
  await expect.element(text).toBeVisible()
  return {
    ...screen,
    text,
    handle: handle.current!,
    onChange,
    button: (name: string) => screen.getByRole('button', { name, exact: true }),
    disable: () => screen.rerender(cloneElement(editor, { disabled: true })),
    /** The last change, as HTML without the margins of items and cells. */
    written: () => onChange.mock.lastCall?.[0].replace(/ style="margin: 0"|; margin: 0/g, ''),
  }
}

function paste(target: Element, content: string, type = 'text/html', plain = ''): void {
  const clipboardData = new DataTransfer()
  if (plain) clipboardData.setData('text/plain', plain)
  clipboardData.setData(type, content)
  target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}

/** Cuts the selection and pastes it again. The real clipboard is shared with other tests. */
function cutAndPaste(target: Element): void {
  const clipboardData = new DataTransfer()
  target.dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }))
  paste(target, clipboardData.getData('text/html'))
}

/** Drags the selection to a line, `offset` pixels from its start. */
function dragTo(line: Element, offset = 0): void {
  const { x, y } = line.getBoundingClientRect()
  const position = { clientX: x + offset, clientY: y + 5 }
  const options = { dataTransfer: new DataTransfer(), ...position, bubbles: true, cancelable: true }
  for (const type of ['dragstart', 'drop']) line.dispatchEvent(new DragEvent(type, options))
}

const wordLine = ([level, sign, text]: string[]) =>
  `<p style='text-indent:-18.0pt;mso-list:l0 ${level} lfo1'><![if !supportLists]><span style='font-family:Symbol'><span
  style='mso-list:Ignore'>${sign}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp; </span></span></span><![endif]>${text}<o:p></o:p></p>`

const requested = (name: string) => performance.getEntriesByType('resource').some((entry) => entry.name.includes(name))

test('text, formatting and lists are written as the server stores them, and can be undone', async () => {
  const { text, button, onChange } = await open('')
  await text.click()
  await button('Bold').click()
  await userEvent.keyboard('Hello')
  await button('Bold').click()
  await userEvent.keyboard('  you{Enter}')
  await button('Bulleted list').click()
  await userEvent.keyboard('one{Enter}two')
  expect(onChange).toHaveBeenLastCalledWith(
    '<p><strong>Hello</strong>&nbsp; you</p><ul><li>one</li><li>two</li></ul>',
    'Hello  you\n\n- one\n- two',
  )
  expect(await isStoredUnchanged(onChange.mock.lastCall![0])).toBe(true)
  while (!(button('Undo formatting or typing').element() as HTMLButtonElement).disabled)
    await button('Undo formatting or typing').click()
  expect(onChange).toHaveBeenLastCalledWith('<p><br></p>', '')
})

test('typing continues in a list after Tab, also if the item cannot be indented', async () => {
  const { text, written } = await open('')
  await text.click()
  await userEvent.keyboard('- {Tab}one{Enter}{Tab}two{Tab}!')
  expect(written()).toBe('<ul><li>one<ul><li>two!</li></ul></li></ul>')
})

test.each(['- ', '1. '])(
  '"%s" between the lines of a quoted message makes a list of the answer alone',
  async (marker) => {
    const { text, written } = await open('<p>&gt; Coat?<br>&gt; Lunch?<br>&gt; Bus?</p>')
    await text.click()
    await userEvent.keyboard(`{Control>}{Home}{/Control}{End}{Enter}${marker}Yes{Enter}No`)
    expect(written()).toMatch(
      /^<p>&gt; Coat\?<\/p><([uo]l)><li>Yes<\/li><li>No<\/li><\/\1><p>&gt; Lunch\?<br>&gt; Bus\?<\/p>$/,
    )
  },
)

test('the plain text of a list contains its bullets and numbers', async () => {
  const list = '<ol start="3"><li>row<ul><li><p>far</p><p>out</p></li></ul></li><li>rest</li></ol>'
  const { text, onChange } = await open(`${list}<p>Bye</p>`)
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  expect(onChange.mock.lastCall![1]).toBe('3. row\n   - far\n     out\n4. rest\n\nBye!')
})

test('the plain text of a table has the cells beside a merged one in their columns', async () => {
  const rows = '<tr><td>10:00</td><td rowspan="2">Workshop</td><td>Law</td></tr><tr><td>11:00</td><td>Money</td></tr>'
  const { text, onChange } = await open(`<table>${rows}</table><p>Bye</p>`)
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  expect(onChange.mock.lastCall![1]).toBe('10:00\tWorkshop\tLaw\n11:00\t\tMoney\n\nBye!')
})

test('the plain text of a signature keeps the lines beside the logo', async () => {
  const { text, onChange } = await open('<table><tr><td>Logo</td><td>Ann Lee<br>Oak Lane 2</td></tr></table><p>Bye</p>')
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  expect(onChange.mock.lastCall![1]).toBe('Logo\nAnn Lee\nOak Lane 2\n\nBye!')
})

test('lists and tables are copied without extra lines for programs that only accept plain text', async () => {
  const table = '<table><tr><td>Oar</td><td>12</td></tr><tr><td>Boat</td><td>900</td></tr></table>'
  const { text } = await open(`<p>Hello</p><ul><li>one</li><li>two</li></ul>${table}<p>Bye</p>`)
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  const copied = () => {
    const clipboardData = new DataTransfer()
    text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return clipboardData.getData('text/plain')
  }
  expect(copied()).toBe('Hello\n\none\ntwo\n\nOar\t12\nBoat\t900\n\nBye')
  await text.getByText('Oar').click()
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  expect(copied()).toBe('Oar\nBoat')
})

test('the plain text shows what is crossed out', async () => {
  const { text, onChange } = await open('<p>We are <s>not <b>at all</b></s> liable.</p>')
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  expect(onChange.mock.lastCall![1]).toBe('We are ~~not at all~~ liable.!')
})

test('the plain text contains the addresses of links, and marks quoted lines', async () => {
  const { text, onChange } = await open(
    `<blockquote><p>See <a href="https://a.test/b">the <strong>map</strong></a></p><p>Ann<br>Ben</p></blockquote>
<p><a href="https://c.test/">https://c.test</a> <a href="mailto:ann@far.test">Ann</a></p><p>Bye</p>`,
  )
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  expect(onChange.mock.lastCall![1]).toBe(
    '> See the map (https://a.test/b)\n> \n> Ann\n> Ben\n\nhttps://c.test Ann (ann@far.test)\n\nBye!',
  )
})

test('keeps empty lines and trailing spaces, even when the message is opened again', async () => {
  const { text, written, unmount } = await open('')
  await text.click()
  await userEvent.keyboard('a {Enter}{Enter}b{Shift>}{Enter}{/Shift}')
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
  const list = '<ul dir="rtl"><li>سلام</li><li><p dir="ltr">one</p></li></ul>'
  expect(written()).toBe(`<p dir="rtl">שלום Anna</p><p>Hello</p>${list}`)
  expect(await isStoredUnchanged(written()!)).toBe(true)
})

test('keeps tabs and leading spaces of lines', async () => {
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), 'Oak\t4 m', 'text/plain')
  await userEvent.keyboard('{Shift>}{Enter}{/Shift} Ash')
  expect(written()).toBe('<p>Oak&nbsp;&nbsp;&nbsp; 4 m<br>&nbsp;Ash</p>')
})

test('code keeps its lines for the recipient after its formatting was removed', async () => {
  const { text, button, written } = await open('<pre><code>Monday 9\nTuesday 10</code></pre><p>Bye</p>')
  await text.click()
  await button('Clear selected formatting').click()
  expect(written()).toBe('<p>Monday 9<br>Tuesday 10</p><p>Bye</p>')
})

test('pasted plain text keeps its empty lines and takes on the current formatting', async () => {
  const { text, button, onChange } = await open('')
  await text.click()
  await button('Bold').click()
  await userEvent.keyboard('To: ')
  paste(text.element(), 'all,\r\n\r\nfirst\r\nsecond', 'text/plain')
  const html = '<p><strong>To: all,</strong></p><p><strong>first</strong><br><strong>second</strong></p>'
  expect(onChange).toHaveBeenLastCalledWith(html, 'To: all,\n\nfirst\nsecond')
})

test('italic text is slanted while it is written, although the font has no italics', async () => {
  const { text } = await open('<p><em>Hill</em></p>')
  const style = getComputedStyle(text.element().querySelector('em')!)
  expect(style).toMatchObject({ fontStyle: 'italic', fontSynthesisStyle: 'auto' })
})

test('typed and pasted text is not read as Markdown, except for lists that are typed', async () => {
  const { text, written } = await open('')
  await text.click()
  const lines = ['10 * 20 * 30 cm', 'a_b_ c', '**abc** `x` ~~y~~ z', '# 1', '> so', '----------', '``` js']
  await userEvent.keyboard(lines.join('{Enter}'))
  expect(written()).toBe(lines.map((line) => `<p>${line.replace('>', '&gt;')}</p>`).join(''))
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  const pasted = '**abc** 10 * 20 * 30'
  for (const line of [pasted, '1. May', ' https://tavro.test/']) paste(text.element(), line, 'text/plain')
  const link = '<a href="https://tavro.test/">https://tavro.test/</a>'
  expect(written()).toBe(`<p>${pasted}1. May ${link}</p>`)
  await userEvent.keyboard('{Enter}- eggs{Enter}{Enter}15. May{Enter}1. row')
  expect(written()).toMatch('<ul><li>eggs</li></ul><p>15. May</p><ol><li>row</li></ol>')
})

test.each(['the button', 'a shortcut'])('each line of pasted text becomes a list item with %s', async (way) => {
  const { text, button, written } = await open('')
  await text.click()
  paste(text.element(), 'Bring:\neggs\nmilk\nThanks', 'text/plain')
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
      await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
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
  await userEvent.keyboard('{Control>}{Home}{/Control}{ArrowDown}{Home}')
  await format(editor)
  expect(editor.written()).toBe(`<p>Bring:</p>${changed}`)
})

test('choosing an alignment for an image leaves the lines above and below it together', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const html = `<p>Hi<br>Ada</p>${image}<p>Bye<br>Bo</p>`
  const { text, button, getByLabelText, written } = await open(html, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
  await button('More formatting').click()
  await getByLabelText('Paragraph alignment').selectOptions('Center')
  await text.getByText('Bye').click({ position: { x: 0, y: 5 } })
  await userEvent.keyboard('Good')
  expect(written()).toBe(html.replace('Bye', 'GoodBye'))
})

test('the arrow keys reach each paragraph style, and the caret keeps its place', async () => {
  const { text, getByLabelText, written } = await open('<p>Wine</p><p>Cheese</p>')
  await text.click()
  await userEvent.keyboard('{Control>}{Home}{/Control}{End}{Tab}')
  const menu = getByLabelText('Paragraph style')
  for (const style of ['Heading', 'Subheading']) {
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
  const press = async (control: Locator, keys: string) => {
    ;(control.element() as HTMLElement).focus()
    await userEvent.keyboard(keys)
  }
  await press(getByLabelText('Text size'), '14')
  await expect.element(getByLabelText('Text size')).toHaveValue('14px')
  await press(button('Apply text color'), '{Enter}')
  await press(button('Reset text color'), '{Enter}')
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard('{End}')
  await press(button('Code block'), '{Enter}')
  await press(button('Code block'), '{Enter}{Shift>}{Tab}{/Shift}')
  await press(text, 's')
  expect(written()).toBe('<p>Wines</p><p>Cheese</p>')
})

test.each(['Bulleted list', 'Quote'])(
  'a second click on "%s" removes it from a text that is selected as a whole',
  async (name) => {
    const html = '<p>one</p><p>two</p><img src="cid:a@tavro.invalid" alt="">'
    const { text, button, written } = await open(html, { images: [picture('a')] })
    await text.click()
    await userEvent.keyboard('{Control>}a{/Control}')
    await button(name).click()
    expect(written()).toMatch(/^<(ul|blockquote)>/)
    await button(name).click()
    expect(written()).toBe(html)
  },
)

test.each(['{Control>}a{/Control}', '{Home}', '{Shift>}{ArrowUp}{/Shift}'])(
  '"Quote" quotes a list after %s, and a second click removes the quote',
  async (keys) => {
    const list = '<ul><li>one</li><li>two</li></ul>'
    const { text, button, written } = await open(list)
    await text.getByText('two').click()
    await userEvent.keyboard(keys)
    await button('Quote').click()
    expect(written()).toBe(`<blockquote>${list}</blockquote>`)
    await button('Quote').click()
    expect(written()).toBe(list)
  },
)

test('the numbers of a list continue below a line that divides it, and without that line it is one list again', async () => {
  const { text, written } = await open('<ol><li>one</li><li>two</li><li>three</li></ol>')
  await text.getByText('two').click()
  await userEvent.keyboard('{Home}{Backspace}')
  expect(written()).toBe('<ol><li>one</li></ol><p>two</p><ol start="2"><li>three</li></ol>')
  await userEvent.keyboard('{Backspace}')
  expect(written()).toBe('<ol><li>onetwo</li><li>three</li></ol>')
})

test('a list starts at 1 again after the one whose numbers it continued was deleted', async () => {
  const { text, written } = await open('<ol><li>one</li></ol><p>x</p><ol start="2"><li>two</li></ol>')
  await userEvent.tripleClick(text.getByText('one'))
  await userEvent.keyboard('{Backspace}{Backspace}')
  expect(written()).toBe('<p><br></p><p>x</p><ol><li>two</li></ol>')
})

test('the questions in a quote keep their numbers when people answer between them', async () => {
  const { text, written } = await open('<blockquote><ol><li>Sea?</li><li>Dogs?</li><li>Cats?</li></ol></blockquote>')
  await userEvent.click(text.getByText('Dogs?'))
  await userEvent.keyboard('{End}{Enter}{Enter}{Enter}Yes')
  expect(written()).toMatch('</ol></blockquote><p>Yes</p><blockquote><ol start="3"><li>Cats?')
})

test('lists with numbers of their own keep them', async () => {
  const { text, written } = await open('<ol><li>go</li></ol><p></p><ol><li>back</li><li>home</li></ol>')
  await text.getByText('go').click()
  await userEvent.keyboard('{ArrowDown}{Backspace}')
  expect(written()).toBe('<ol><li>go</li></ol><ol><li>back</li><li>home</li></ol>')
  await userEvent.keyboard('{ArrowDown}{Home}{Backspace}')
  expect(written()).toBe('<ol><li>go</li></ol><p>back</p><ol><li>home</li></ol>')
})

/** The styles that Chromium and Safari add when copying from a dark page. */
const COMPUTED_STYLE =
  'color: #dce5ed; font-size: 15px; -webkit-text-stroke-width: 0px; background-color: rgb(16, 37, 41)'

test.each([
  ['Chromium or Safari', (text: string) => `<span style="${COMPUTED_STYLE}; white-space: pre-wrap">${text}</span>`],
  ['Firefox', (text: string) => text],
])('a message that was copied from the reader in %s keeps its lines', async (_, copied) => {
  const { text, written } = await open('')
  await text.click()
  const link = (text: string) => `<a href="https://a.test/">${text}</a>`
  const quote = `<blockquote>${copied('a\nb')}</blockquote>`
  const html = copied('Hello,\n') + quote + copied('  see ') + link('this') + copied('\n') + link('that')
  paste(text.element(), html, 'text/html', 'Hello,\n\n    a\n    b\n\n  see this\nthat')
  const links = `<p>&nbsp; see ${link('this')}<br>${link('that')}</p>`
  expect(written()).toBe(`<p>Hello,</p><blockquote><p>a<br>b</p></blockquote>${links}`)
  paste(text.element(), '<p>a source\n  in lines</p>', 'text/html', 'a source in lines')
  expect(written()).toContain('a source in lines')
})

test.each([
  [
    'a message in Thunderbird',
    '<p>Anna<br>\n      Pond Street 1<br>\n    </p>\n    <pre>a\nb</pre>',
    'Anna\nPond Street 1\n\na\nb',
  ],
  ['LibreOffice', '<p>Anna<br/>\nPond Street 1</p>', 'Anna\nPond Street 1'],
])('ignores the line breaks in the source of what was copied from %s', async (_, html, plain) => {
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), html, 'text/html', plain)
  expect(written()).toMatch(/^<p>Anna<br>Pond Street 1<\/p>(<pre>|$)/)
})

test('a list that was copied from a web page gets no empty items', async () => {
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), '<ul>\n<li>eggs</li>\n<li>milk</li>\n</ul>', 'text/html', 'eggs\nmilk')
  expect(written()).toBe('<ul><li>eggs</li><li>milk</li></ul>')
})

test('a pasted web table keeps its formatting, and loads nothing from the web', async () => {
  const { text, onChange, written, getByRole } = await open('<p>Above</p>')
  await text.click()
  paste(
    text.element(),
    `<style>td { background: url(/tracker-style.png) }</style>
    <table background="/tracker-table.png"><tr><th colspan="2" style="color: rgb(10, 20, 30)">Fares</th></tr>
    <tr><td><b>Bus</b> <img src="/tracker-image.png" onerror="alert(1)"></td><td><a href="https://tavro.test/">2 €</a></td></tr></table>`,
  )
  const html = written()!
  expect(html).toContain('<strong>Bus</strong>')
  expect(html).toContain('<a href="https://tavro.test/">2 €</a>')
  expect(html).toMatch(/<th [^>]*colspan="2"/)
  expect(html).not.toContain('img')
  expect(onChange.mock.lastCall![1]).toContain('Fares\nBus\t2 €')
  expect(await isStoredUnchanged(html)).toBe(true)
  await expect
    .element(getByRole('status'))
    .toHaveTextContent('Supported formatting is kept. Remote embedded media is omitted.')

  // Makes sure that the test would notice a request.
  new Image().src = '/control.png'
  await expect.poll(() => requested('control')).toBe(true)
  expect(requested('tracker')).toBe(false)
})

test.each([
  ['a web page', '<h1>News</h1><div>one</div><div>two</div>', '<h2>News</h2><p>one</p><p>two</p>'],
  [
    'a word processor',
    '<b style="font-weight: normal"><p>a <span style="font-weight: 700">b</span></p></b>',
    '<p>a <strong>b</strong></p>',
  ],
  [
    'an online document',
    '<p><span style="color: rgb(0, 0, 0)">a</span></p><br><p>b</p>',
    '<p>a</p><p><br></p><p>b</p>',
  ],
  [
    'a webmail page',
    '<div>a<div><br></div><div>b<br></div><div><span><br></span></div></div><br>c<br><p>d</p>',
    '<p>a</p><p><br></p><p>b</p><p><br></p><p><br></p><p>c</p><p>d</p>',
  ],
  [
    'a message with an empty line at the end of a paragraph',
    '<p>a<br>\n  <br>\n</p><p>b<br><br></p><p>c<span>d<br></span>\n</p>',
    '<p>a<br><br></p><p>b<br><br></p><p>cd</p>',
  ],
  ['a message without paragraphs', 'a<br>\n  <br>\n  b<br>\n', '<p>a<br><br>b</p>'],
  [
    'a dark page',
    '<p><span style="color: rgb(220, 229, 237)">light</span> <span style="color: #c00000">red</span></p>',
    '<p>light <span style="color: #c00000">red</span></p>',
  ],
  [
    'colored words in Word',
    `<p class=MsoNormal><span style='color:red'>a</span><span style='background:yellow'>b</span></p>`,
    '<p><span style="color: #ff0000">a</span><span style="background-color: #ffff00">b</span></p>',
  ],
  [
    'a code editor',
    '<div style="white-space: pre;"><div><span>if (a)</span></div><div><span>    </span><span>b()</span></div></div>',
    '<p>if (a)</p><p>&nbsp;&nbsp;&nbsp; b()</p>',
  ],
  [
    'a list in Word',
    `<p class=MsoNormal>Bring:<o:p></o:p></p>${[
      ['level1', '·', 'boots'],
      ['level2', 'o', 'dry ones'],
      ['level1', '·', 'tea'],
    ]
      .map(wordLine)
      .join('')}<p>Then:</p>${wordLine(['level1', '1.', 'row'])}`,
    '<p>Bring:</p><ul><li>boots<ul><li>dry ones</li></ul></li><li>tea</li></ul><p>Then:</p><ol><li>row</li></ol>',
  ],
  [
    'a contract in Word',
    [
      ['level1', '3.', 'Rent'],
      ['level2', '3.1', 'Due'],
      ['level3', '(a)', 'monthly'],
      ['level1', '4.', 'Boats'],
      ['level2', 'c)', 'red'],
      ['level2', 'd)', 'blue'],
      ['level2', 'ii.', 'new'],
    ]
      .map(wordLine)
      .join(''),
    '<ol start="3"><li><p>Rent</p><p>3.1 Due</p><p>(a) monthly</p></li><li>Boats<ol start="3" type="a"><li>red</li><li>blue</li></ol><ol start="2" type="i"><li>new</li></ol></li></ol>',
  ],
  [
    'a lettered list in Google Docs',
    `<ol start="3"><li style="list-style-type:lower-alpha"><p>m<span style="vertical-align:super">2</span></p></li><ol>
    <li style="list-style-type:upper-roman"><p>b</p></li></ol><li style="list-style-type:lower-alpha"><p>c</p></li></ol>`,
    '<ol start="3" type="a"><li>m²<ol type="I"><li>b</li></ol></li><li>c</li></ol>',
  ],
  [
    'a numbered list with an empty item in LibreOffice',
    '<ol>\n\t<li value="3"><p>Rent</p>\n\t<li><p>Boats</p>\n\t<li value="9"><font face="Arial"><br></font>\n</ol>',
    '<ol start="3"><li>Rent</li><li>Boats</li></ol><ol start="9"><li><p><br></p></li></ol>',
  ],
  [
    'Gmail, Thunderbird or LibreOffice',
    '<font color="#cc0000">red</font> <b><font color="blue">blue</font></b> 10<sup>3</sup>',
    '<p><span style="color: #cc0000">red</span> <span style="color: #0000ff"><strong>blue</strong></span> 10³</p>',
  ],
  [
    'a single cell in Excel',
    '<style>.xl65 { color: white; background: navy }</style><table><tr><td class=xl65>1250</td></tr></table>',
    '<p>1250</p>',
  ],
  [
    'a light heading on a dark page section',
    '<div style="background: #203864; color: white"><h2>News</h2></div>',
    '<h2><span style="background-color: #203864; color: #ffffff">News</span></h2>',
  ],
])('keeps the look of what was copied from %s', async (_, html, expected) => {
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), html)
  expect(written()).toBe(expected)
})

test('a table from Excel keeps its colors, bold headers and aligned numbers', async () => {
  const { text, written } = await open('')
  await text.click()
  const sheet = `<style><!--td { color: black } .xl65 { color: white; font-weight: 700; background: #4472C4 }
    .xl66 { border: .5pt solid windowtext }--></style>`
  paste(
    text.element(),
    `${sheet}<table><tr><td class=xl65>Boat</td><td class=xl66 align=right>1250</td></tr>
    <tr bgcolor="#000080"><td><font color="#FFFFFF">Oar</font></td></tr></table>`,
  )
  const parsed = new DOMParser().parseFromString(written()!, 'text/html')
  const [boat, price, oar] = parsed.querySelectorAll('td')
  expect(boat!.innerHTML).toBe('<span style="color: #ffffff"><strong>Boat</strong></span>')
  expect(boat!.style).toMatchObject({ backgroundColor: 'rgb(68, 114, 196)', borderStyle: 'solid' })
  expect(price!.style).toMatchObject({ textAlign: 'right', borderStyle: 'solid' })
  expect(oar!.innerHTML).toBe('<span style="color: #ffffff">Oar</span>')
  expect(oar!.style.backgroundColor).toBe('rgb(0, 0, 128)')
  expect(await isStoredUnchanged(written()!)).toBe(true)
})

test('the signature of another program looks the same after typing, and after it was cut and pasted', async () => {
  const { text, written } = await open(
    `<p>x</p><table style="width: 100%"><tr><td style="padding: 0 12px 0 0; color: #666666">Mira</td>
    <td style="background-color: #eeeeee"><p style="font-size: 12px; color: #1a1a1a">Tavro <a href="https://a.test/">a</a></p></td></tr></table>`,
  )
  const signature =
    '<td style="padding: 0 12px 0 0"><span style="color: #666666">Mira</span></td><td style="background-color: #eeeeee"><span style="color: #1a1a1a; font-size: 12px">Tavro </span><a href="https://a.test/"><span style="font-size: 12px">a</span></a></td>'
  await text.getByText('x').click()
  await userEvent.keyboard('y')
  expect(written()).toContain(signature)
  expect(written()).toContain('<table style="border-collapse: collapse; width: 100%">')
  await userEvent.keyboard('{Control>}a{/Control}')
  cutAndPaste(text.element())
  expect(written()).toContain(signature)
})

test('opening a text that ends with a list or table, and moving the caret, changes nothing', async () => {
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
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Version/26.0 Safari/605.1.15')
  const { text, handle, onChange } = await open('<ul><li>one</li></ul>')
  handle.focus()
  await expect.element(text).toHaveFocus()
  expect(onChange).not.toHaveBeenCalled()
  vi.restoreAllMocks()
})

test('a keystroke in a long reply sanitizes only the changed paragraph, once', async () => {
  const paragraph = `<p>${'quoted text '.repeat(80)}</p>`
  const { text, onChange } = await open(paragraph.repeat(210))
  await text.click()
  const sanitize = vi.spyOn(htmlSanitizer, 'sanitize')
  await userEvent.keyboard('abc')
  expect(onChange).toHaveBeenCalledTimes(3)
  expect(onChange.mock.lastCall![0].length).toBeGreaterThan(200_000)
  const checked = sanitize.mock.calls.reduce((sum, [html]) => sum + String(html).length, 0)
  expect(checked).toBeLessThan(3 * 1100)
  sanitize.mockRestore()
})

test('shows HTML that the parent has changed, without calling onChange', async () => {
  const onChange = vi.fn()
  const screen = await render(<RichTextEditor html="<p>one</p>" onChange={onChange} />)
  await expect.element(screen.getByText('one')).toBeVisible()
  await screen.rerender(<RichTextEditor html="<p>two</p>" onChange={onChange} />)
  await expect.element(screen.getByText('two')).toBeVisible()
  expect(onChange).not.toHaveBeenCalled()
})

/** Starts like a GIF, but can't be decoded. */
const gif = new Blob(['GIF89a', 'broken'], { type: 'image/gif' })
const picture = (cid: string): ComposerAttachment => ({
  blobId: cid,
  cid: `${cid}@tavro.invalid`,
  name: `${cid}.gif`,
  type: 'image/gif',
  size: gif.size,
})

/** Different small images that the editor can show. */
async function visibleImages(...cids: string[]): Promise<Partial<RichTextEditorProps>> {
  const localImages = new Map<string, Blob>()
  const images = cids.map(picture)
  for (const image of images) {
    const canvas = new OffscreenCanvas(16, 16 + localImages.size)
    canvas.getContext('2d')
    // Small PNG files that are pasted are taken for icons.
    const blob = await canvas.convertToBlob({ type: 'image/jpeg' })
    localImages.set(image.cid!, blob)
    Object.assign(image, { type: blob.type, size: blob.size })
  }
  return { images, localImages }
}

test.each([1, 2])('the line below a photo that was inserted after %i of 2 letters is visible', async (caret) => {
  const canvas = new OffscreenCanvas(16, 3000)
  canvas.getContext('2d')
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  const image = { ...picture('a'), type: photo.type, size: photo.size }
  const { text, handle } = await open('<p>ab</p>', { images: [image], localImages: new Map([[image.cid!, photo]]) })
  handle.focus(caret)
  handle.insertImage(image, 16)
  handle.insertText('See')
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
  handle.insertImage(images[0]!, 480)
  const tag = (cid: string) => `<img src="cid:${cid}@tavro.invalid" alt="${cid}.gif" width="480">`
  // The paragraphs separate them in other mail programs.
  const all = `<p>before</p>${['a', 'b', 'a'].map((cid) => `<p>${tag(cid)}</p>`).join('')}`
  expect(written()).toBe(all)
  expect(await isStoredUnchanged(all, images)).toBe(true)
  handle.removeImage(images[0]!.cid!)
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
  for (const cid of ['a', 'b']) handle.insertImage(picture(cid), 480)
  await userEvent.keyboard('sea')
  expect(written()).toMatch(/^<p><strong>See<\/strong><\/p>.*<p><strong>sea<\/strong><\/p>$/)
})

test('a line next to an image, or in its place, continues with the font of the text above', async () => {
  const style = '<span style="font-size: 18px">'
  const html = `<p>${style}See</span></p><img src="cid:a@tavro.invalid" alt=""><p>Mira</p>`
  const { text, written } = await open(html, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
  await userEvent.keyboard('sea')
  await userEvent.click(text.element().querySelector('figure')!)
  await userEvent.keyboard('{Backspace}the')
  const lines = ['See', 'the', 'sea'].map((word) => `<p>${style}${word}</span></p>`)
  expect(written()).toBe([...lines, '<p>Mira</p>'].join(''))
})

test('a word that is cut and pasted keeps the space before it', async () => {
  const { text, onChange } = await open('<p>see this</p>')
  await text.click()
  await userEvent.keyboard(`{End}{Shift>}${'{ArrowLeft}'.repeat(5)}{/Shift}`)
  cutAndPaste(text.element())
  expect(onChange.mock.calls.map(([changed]) => changed)).toEqual(['<p>see</p>', '<p>see this</p>'])
})

test.each([
  ['<p>one</p><p>two</p><h2>x</h2>', '<p>two</p><p>one</p><h2>x</h2>'],
  ['<p>one</p><ul><li>two</li></ul><p>x</p>', '<ul><li>two</li></ul><p>one</p><p>x</p>'],
  ['<p>one</p><ul><li>x</li></ul>', '<p>one</p><ul><li>x</li></ul>'],
  ['<ul><li>x</li><li>one</li></ul><p>two</p>', '<ul><li>one</li><li>x</li></ul><p>two</p>'],
  [
    '<ul><li>x</li><li>and<ul><li>one</li></ul></li><li>two</li></ul>',
    '<ul><li>one</li></ul><ul><li>x</li><li>and</li><li>two</li></ul>',
  ],
  [
    '<blockquote><p>one</p><p>two</p></blockquote><p>and</p><p>x</p>',
    '<blockquote><p>two</p></blockquote><p>and</p><blockquote><p>one</p></blockquote><p>x</p>',
  ],
])('all formats stay when the line "one" in %s is moved above "x"', async (html, moved) => {
  const { text, written } = await open(html)
  const goTo = async (line: string) => {
    await text.getByText(line).click({ position: { x: 0, y: 5 } })
    await expect.element(text).toHaveFocus()
  }
  await goTo('one')
  await userEvent.keyboard(`{Shift>}${'{ArrowRight}'.repeat(4)}{/Shift}`)
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }))
  await goTo('x')
  paste(text.element(), clipboardData.getData('text/html'))
  expect(written()).toBe(moved)
})

test('a line that was copied up to the start of a heading does not make a heading of the text behind it', async () => {
  const { text, written } = await open('<p>one</p><h2>two</h2><p>three</p>')
  await text.getByText('one').click({ position: { x: 0, y: 5 } })
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  await text.getByText('three').click()
  await userEvent.keyboard('{Home}{ArrowRight}')
  paste(text.element(), clipboardData.getData('text/html'))
  expect(written()).toBe('<p>one</p><h2>two</h2><p>tone</p><p>hree</p>')
})

test('a word from a heading or list that is pasted or dragged in front of a line does not change its format', async () => {
  const { text, written } = await open('<h2>Trip</h2><ul><li>coat</li><li>boots</li></ul><p>costs</p>')
  const line = text.getByText('costs')
  await userEvent.tripleClick(text.getByText('Trip'))
  await userEvent.copy()
  await userEvent.click(line, { position: { x: 0, y: 5 } })
  await userEvent.paste()
  await userEvent.tripleClick(text.getByText('boots'))
  dragTo(line.element())
  expect(written()).toMatch(/^<h2>Trip<\/h2><ul><li>coat<\/li><li>.*<br><\/p><\/li><\/ul><p>bootsTripcosts<\/p>$/)
})

test('selected lines that are dropped where they are stay as they were', async () => {
  const { text, written } = await open('<blockquote><p>coat<br>boots</p></blockquote><p>costs</p>')
  await text.getByText('costs').click()
  await userEvent.keyboard('{Control>}{Home}{/Control}{ArrowRight}{Control>}{Shift>}{End}{/Shift}{/Control}')
  dragTo(text.getByText('costs').element())
  await userEvent.keyboard('{ArrowRight}!')
  expect(written()).toBe('<blockquote><p>coat<br>boots</p></blockquote><p>costs!</p>')
})

test.each([
  ['before', { x: 0, y: 5 }, '<ul><li>coat</li><li>boots (old)</li></ul><p>Bring</p>'],
  ['after', undefined, '<p>Bring</p><ul><li>coat</li><li>boots (old)</li></ul>'],
])('a list that is pasted %s a line stays separate from it, and can be continued', async (_, position, expected) => {
  const { text, written } = await open('<p>Bring</p>')
  await text.getByText('Bring').click({ position })
  paste(text.element(), '<ul><li>coat</li><li>boots</li></ul>')
  await userEvent.keyboard(' (old)')
  expect(written()).toBe(expected)
})

test.each([
  ['after one of several lines', '', '', '<p>Hi</p><p>Bring</p><ul><li>coat</li><li>boots</li></ul><p>Bo</p>'],
  ['on a new line', '{Shift>}{Enter}{/Shift}', '', '<p>Hi<br>Bring</p><ul><li>coat</li><li>boots</li></ul><p>Bo</p>'],
  ['with text above it', '', '<p>ing:</p>', '<p>Hi</p><p>Bringing:</p><ul><li>coat</li><li>boots</li></ul><p>Bo</p>'],
])('a list that is pasted %s of a paragraph stays separate from all of them', async (_, keys, above, expected) => {
  const { text, written } = await open('<p>Hi<br>Bring<br>Bo</p>')
  await text.click()
  await userEvent.keyboard(`{Control>}{Home}{/Control}{ArrowDown}{End}${keys}`)
  paste(text.element(), `${above}<ul><li>coat</li><li>boots</li></ul>`)
  expect(written()).toBe(expected)
})

test('an image below the text of a cell stays below it', async () => {
  const cell = (html: string) => `<table><tr><td>${html}</td></tr></table><p>x</p>`
  const logo = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, written } = await open(cell(`<p>Mira</p>${logo}`), { images: [picture('a')] })
  await text.getByText('x').click()
  await userEvent.keyboard('y')
  expect(written()).toContain(`<p>Mira</p>${logo}</td>`)
})

test('an image that was cut can be pasted again', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="" width="120">'
  const { text, onChange } = await open(`<p>x</p>${image}<p>y</p>`, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
  cutAndPaste(text.element())
  const changes = ['', image].map((place) => `<p>x</p>${place}<p><br></p><p>y</p>`)
  expect(onChange.mock.calls.map(([changed]) => changed)).toEqual(changes)
})

test('"Select all" in a menu includes an image at the beginning, also after formatting, but dragging over all of the text does not', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, button, written } = await open(`${image}<p>one</p><p>two</p>`, { images: [picture('a')] })
  const selectText = async () => {
    document.execCommand('selectAll')
    await expect.poll(() => getSelection()!.type).toBe('Range')
  }
  await text.getByText('one').click()
  text.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await selectText()
  await userEvent.keyboard('x')
  expect(written()).toBe(`${image}<p>x</p>`)
  text.element().dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  await selectText()
  await button('Bold').click()
  await userEvent.keyboard('y')
  expect(written()).toBe('<p>y</p>')
})

test("an image that was copied with the browser's menu is left to the composer, also if the text contains it", async () => {
  const { text, getByRole, onChange } = await open(
    '<img src="cid:a@tavro.invalid" alt="a"><p>x</p>',
    await visibleImages('a'),
  )
  await expect.element(getByRole('img', { name: 'a' })).toBeVisible()
  const { src } = getByRole('img', { name: 'a' }).element() as HTMLImageElement
  await text.getByText('x').click()
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', `<img src="${src}" alt="a">`)
  clipboardData.items.add(new File(['PNG'], 'image.png', { type: 'image/png' }))
  text.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  expect(onChange).not.toHaveBeenCalled()
})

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
  expect(written()).toBe(`${image}<p>See${below && 'below'}</p>`)
})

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
  const { text, getByRole, written } = await open(`${a}${b}`, await visibleImages('a', 'b'))
  await getByRole('img', { name: 'a' }).click()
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
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}Hello')
  expect(written()).toBe(`<p>Hello</p>${a}<p>Bad</p><p>Küche</p>${b}`)
})

test('what people type is not lost when Firefox puts the caret into an image, as with Ctrl+Home', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, written } = await open(`${image}<p>x</p>`, { images: [picture('a')] })
  await text.click()
  getSelection()!.collapse(text.element().querySelector('figure'), 0)
  await expect.poll(() => text.element().querySelector('.selected')).not.toBeNull()
  await userEvent.keyboard('See')
  expect(written()).toBe(`${image}<p>See</p><p>x</p>`)
})

test.each([
  ['the last one of a link', '<a href="https://a.test/">our page</a>!', '<a href="https://a.test/">our </a>plan!'],
  ['text across a line break', 'our p<br>it!', 'our plan!'],
])('the first letter is not repeated if a composed word replaces %s', async (_, html, expected) => {
  const { text, written } = await open(`<p>${html}</p>`)
  await text.click()
  await userEvent.keyboard('{End}{ArrowLeft}{Shift>}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{/Shift}')
  for (const word of ['p', 'pl', 'pla'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
  await cdp().send('Input.insertText', { text: 'plan' })
  expect(written()).toBe(`<p>${expected}</p>`)
})

test('typing continues after a word that was composed before the end of a colored sentence', async () => {
  const { text, written } = await open('<p><span style="color: #ff0000">20 euros.</span></p>')
  await text.click()
  await userEvent.keyboard('{End}{ArrowLeft}')
  for (const word of [' e', ' ea', ' eac'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
  await cdp().send('Input.insertText', { text: ' each' })
  await userEvent.keyboard('!')
  expect(written()).toContain('20 euros each!.')
})

test('formatting that is chosen while a word is composed applies to the next one', async () => {
  const { text, button, written } = await open('')
  await text.click()
  await cdp().send('Input.imeSetComposition', { text: 'now', selectionStart: 3, selectionEnd: 3 })
  await button('Bold').click()
  await cdp().send('Input.insertText', { text: ' 500' })
  expect(written()).toBe('<p>now<strong> 500</strong></p>')
})

test('an accent replaces the whole text after Ctrl+A', async () => {
  const html = '<ul><li>See</li></ul><img src="cid:a@tavro.invalid">'
  const { text, written } = await open(html, { images: [picture('a')] })
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await cdp().send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'Á' })
  expect(written()).toBe('<p>Á</p>')
})

test('composed text is not lost after pressing Arrow Up several times below an image at the beginning', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const { text, handle, written } = await open(image, { images: [picture('a')] })
  text.element().before('New message')
  handle.focus()
  await expect.element(text).toHaveFocus()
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
  text.element().dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }))
  await userEvent.keyboard('!')
  expect(written()).toContain('<p>See!</p>')
})

test('typing continues where an image was removed, also if something else returns the focus to the text first', async () => {
  const html = '<p>See</p><img src="cid:a@tavro.invalid" alt="a"><p>Mira</p>'
  const { text, button, onChange, written } = await open(html, { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('figure')!)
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
  await userEvent.click(text, { position: { x: x - area.x + 100, y: clickedY - area.y } })
  await userEvent.keyboard('sea')
  expect(written()).toBe(`<p>See</p>${image}<p>sea</p><p>x</p>`)
})

test('the first letter is not repeated after a tap on the image in the last item of a list', async () => {
  const html = '<ul><li><p>See</p><img src="cid:a@tavro.invalid" alt="a"></li></ul>'
  const { getByRole, written } = await open(html, await visibleImages('a'))
  await getByRole('img', { name: 'a' }).click()
  for (const text of ['s', 'se'])
    await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await cdp().send('Input.insertText', { text: 'sea' })
  expect(written()).toContain('<p>sea</p></li>')
})

test('the first letter is not repeated after a click into an empty line below an image', async () => {
  const { text, written } = await open('<img src="cid:a@tavro.invalid"><p></p><p>x</p>', { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('p')!)
  await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: '日' })
  expect(written()).toMatch(/><p>日<\/p><p>x<\/p>$/)
})

test('an accent is not repeated below an image that was inserted into an empty quote', async () => {
  const { text, handle, written } = await open('<blockquote><p></p></blockquote>', { images: [picture('a')] })
  handle.focus()
  await expect.element(text).toHaveFocus()
  handle.insertImage(picture('a'), 480)
  await cdp().send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'Á' })
  expect(written()).toMatch(/<p>Á<\/p><\/blockquote>$/)
})

test.each(['at a selected image', 'between two images'])(
  'typing continues below what is inserted %s',
  async (place) => {
    const [a, b, c] = ['a', 'b', 'c'].map((cid) => `<img src="cid:${cid}@tavro.invalid" alt="${cid}.gif">`)
    const images = ['a', 'b', 'c'].map(picture)
    const { text, handle, button, written } = await open(`${a}${b}`, { images })
    const figure = text.element().querySelector('figure')!
    const position = { x: 9, y: place === 'between two images' ? figure.offsetHeight + 3 : 9 }
    await userEvent.click(figure, { position, force: true })
    handle.captureImagePosition()
    handle.insertImage(images[2]!, 480)
    await userEvent.keyboard('Sea')
    const inserted = c!.replace('>', ' width="480">')
    expect(written()).toBe(`<p>${a}</p><p>${inserted}</p><p>Sea</p>${b}`)
    await button('More formatting').click()
    await userEvent.click(figure)
    await button('Insert table').click()
    expect(written()).toMatch(new RegExp(`^${a}<table .*</table><p><br></p>${inserted}<p>Sea</p>${b}$`))
  },
)

test('Enter below an image in a list starts the next item, and ends the list only in an empty one', async () => {
  const { text, handle, written } = await open('<ol><li>Garden</li></ol>', { images: [picture('a')] })
  await userEvent.click(text.element().querySelector('li p')!)
  await userEvent.keyboard('{End}')
  handle.captureImagePosition()
  handle.insertImage(picture('a'), 480)
  await userEvent.keyboard('{Enter}Bath{Enter}{Enter}Bye')
  expect(written()).toMatch(/^<ol><li><p[^>]*>Garden<\/p><img [^>]+><\/li><li>Bath<\/li><\/ol><p>Bye/)
})

test.each(['<img src="cid:a@tavro.invalid" alt="">', '<ul><li>Church</li></ul>'])(
  'Backspace corrects an Enter in a list above %s',
  async (below) => {
    const html = `<ol><li>Drive</li><li>Turn left${below}</li><li>Ring</li></ol>`
    const { text, written } = await open(html, { images: [picture('a')] })
    await userEvent.click(text.getByText('Turn left'))
    await userEvent.keyboard('{End}!{Enter}{Backspace}{Backspace}')
    expect(written()!.replace(/<\/?p>/g, '')).toBe(html.replace('left', 'left!'))
  },
)

test.each(['</p><p>', '<br>'])(
  'Enter in an empty line between lines of a quote ends it there (%s)',
  async (lineEnd) => {
    const { text, written } = await open(`<blockquote><p>Near the sea?${lineEnd}Bye</p></blockquote>`)
    await text.click({ position: { x: 40, y: 30 } })
    await userEvent.keyboard('{Control>}{Home}{/Control}{End}{Enter}{Enter}Yes')
    expect(written()).toBe('<blockquote><p>Near the sea?</p></blockquote><p>Yes</p><blockquote><p>Bye</p></blockquote>')
  },
)

test('Enter replaces the selected lines of a quote, also if the first one is empty', async () => {
  const { text, written } = await open('<blockquote><p>a</p><p></p><p>b</p><p>c</p></blockquote>')
  await userEvent.click(text.getByText('a'))
  await userEvent.keyboard('{ArrowDown}{Shift>}{ArrowDown}{ArrowDown}{End}{/Shift}{Enter}d')
  expect(written()).toBe('<blockquote><p>a</p><p><br></p><p>d</p></blockquote>')
})

/** Presses Backspace as on an Android keyboard. */
async function deleteOnPhone(): Promise<void> {
  const commands = ['deleteBackward']
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229, commands })
}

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

test('phones select the image above before they delete it', async () => {
  const { text, written } = await open('<p>See</p><img src="cid:a@tavro.invalid"><p>x</p>', { images: [picture('a')] })
  await userEvent.click(text.getByText('x'))
  for (const isSelected of [false, true, false]) {
    await deleteOnPhone()
    expect(text.element().querySelector('.selected') !== null).toBe(isSelected)
  }
  expect(written()).toBe('<p>See</p><p><br></p>')
})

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

test('phones select a tapped image also while a word is being composed', async () => {
  const { text, written } = await open('<img src="cid:a@tavro.invalid"><p>x</p>', { images: [picture('a')] })
  await userEvent.click(text.getByText('x'))
  text.element().dispatchEvent(new CompositionEvent('compositionstart'))
  await userEvent.click(text.element().querySelector('figure')!)
  text.element().dispatchEvent(new CompositionEvent('compositionend'))
  // Chromium does this when Android completes the word.
  getSelection()!.collapse(text.getByText('x').element().firstChild, 0)
  await new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  await userEvent.keyboard('See')
  expect(written()).toMatch(/><p>See<\/p><p>x<\/p>$/)
})

test('typing continues at the end of several lines that the keyboard of a phone has inserted', async () => {
  const { text, written } = await open('')
  await text.click()
  await cdp().send('Input.insertText', { text: 'Glue 20\nWood 30\nOars 50' })
  await userEvent.keyboard(' euros')
  expect(written()).toBe('<p>Glue 20<br>Wood 30<br>Oars 50 euros</p>')
})

/** Presses Enter as on an Android keyboard. */
async function enterOnPhone(): Promise<void> {
  // ProseMirror ignores the other events of this key on Android.
  await cdp().send('Input.dispatchKeyEvent', { type: 'char', key: 'Enter', text: '\r' })
}

test('Enter on a phone replaces selected lines', async () => {
  const { text, written } = await open('<p>Hi Ben</p><p>Oak chair</p>')
  await userEvent.click(text.getByText('Hi Ben'))
  await userEvent.keyboard('{End}{Shift>}{ArrowRight}{ArrowRight}{/Shift}')
  await enterOnPhone()
  expect(written()).toBe('<p>Hi Ben</p><p>ak chair</p>')
})

test('Enter on a phone ends a quote in an empty line, too', async () => {
  const { text, written } = await open('<blockquote><p>Sea?</p><p>Bye</p></blockquote>')
  await userEvent.click(text.getByText('Sea?'))
  await userEvent.keyboard('{End}')
  await enterOnPhone()
  await enterOnPhone()
  await userEvent.keyboard('Yes')
  expect(written()).toBe('<blockquote><p>Sea?</p></blockquote><p>Yes</p><blockquote><p>Bye</p></blockquote>')
})

test('Enter on a phone divides a list item with an image where the caret is', async () => {
  const image = '<img src="cid:a@tavro.invalid">'
  const { text, written } = await open(`<ul><li><p>b</p>${image}<p>c</p></li></ul>`, { images: [picture('a')] })
  await userEvent.click(text.getByText('b'))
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
  const selected = new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  getSelection()!.setBaseAndExtent(above!, 2, below!, 2)
  await selected
  await deleteOnPhone()
  expect(written()).toBe('<p>abf</p>')
  expect(text.element().querySelector('[style*=size]')).toBeNull()
})

test('an image or signature whose upload took a while does not interrupt what the user is writing', async () => {
  const { text, handle, written } = await open('<p>See</p>', { images: [picture('a')] })
  await text.click()
  await userEvent.keyboard('{End}')
  handle.captureImagePosition()
  await userEvent.keyboard('the')
  handle.insertImage(picture('a'), 480)
  await userEvent.keyboard('pond')
  expect(written()).toMatch(/^<p>See<\/p><img [^>]+><p>thepond<\/p>$/)

  const subject = document.body.appendChild(document.createElement('input'))
  subject.focus()
  handle.insertImage(picture('a'), 480)
  handle.insertHtml('<p>Mira</p>', [], true)
  await userEvent.keyboard('Pond')
  expect(subject.value).toBe('Pond')
  subject.remove()
})

test('typing continues below a pasted table or image', async () => {
  const { text, handle, written } = await open('<p></p><p>Mira</p>', { images: [picture('a')] })
  handle.focus()
  await expect.element(text).toHaveFocus()
  paste(text.element(), '<table><tr><td>Oar</td><td>12</td></tr></table>')
  await userEvent.keyboard('below')
  paste(text.element(), '<img src="cid:a@tavro.invalid" alt="" data-tavro-copy>')
  await userEvent.keyboard('more')
  expect(written()).toMatch(/>12<\/td>.*<\/table><p>below<\/p><img [^>]+><p>more<\/p><p>Mira<\/p>$/)
  await userEvent.click(text.element().querySelector('td p')!)
  await userEvent.keyboard('{End}')
  paste(text.element(), '<img src="cid:a@tavro.invalid" alt="" data-tavro-copy>')
  await userEvent.keyboard('wood')
  expect(written()).toMatch(/>Oar<\/p><img [^>]+><p[^>]*>wood<\/p><\/td>/)
})

test.each([
  ['cells', 2, /<p>Marks:<\/p><table.*>4<.*>5<\/td><\/tr><\/tbody><\/table><p>Bye<\/p>$/],
  ['a single cell, as with a triple click,', 1, /<p>Marks:4Bye<\/p>$/],
])('typing continues after %s copied from a table', async (_, count, html) => {
  const { text, written } = await open('<table><tr><td>4</td><td>5</td></tr><tr><td>6</td></tr></table><p>Marks:</p>')
  const cells = text.element().querySelectorAll('td')
  if (count === 1) await userEvent.tripleClick(cells[0]!)
  else await userEvent.dragAndDrop(cells[0]!, cells[1]!)
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.click(text.getByText('Marks:'))
  await userEvent.keyboard('{End}')
  paste(text.element(), clipboardData.getData('text/html'))
  await userEvent.keyboard('Bye')
  expect(written()).toMatch(html)
})

test('typing after cells were pasted into a table adds to the last one, instead of replacing them', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td></td><td></td></tr></table>')
  await userEvent.click(text.element().querySelectorAll('td')[1]!)
  paste(text.element(), '<table><tr><td>4</td><td>5</td></tr></table>')
  await userEvent.keyboard('+')
  expect(written()).toMatch(/>Ola<.*>4<.*>5\+</)
})

test('a click right beside a number puts the caret there, although the border of its column is close', async () => {
  const { text, written } = await open(
    '<table><tr><td style="text-align: right">4</td><td>5</td></tr></table><p>Bye</p>',
  )
  await text.getByText('Bye').click()
  const cell = text.getByText('4').element().closest('td')!
  await userEvent.click(cell, { position: { x: cell.offsetWidth - 3, y: 15 } })
  await userEvent.keyboard('2')
  expect(written()).toContain('>42</td>')
  expect(written()).not.toContain('colwidth')
})

test('a triple click selects an answer between quoted lines, without the rest of the quote', async () => {
  const { text, written } = await open('<p>&gt; When?<br>Noon<br>&gt; Where?</p>')
  const lines = text.element().querySelector('p')!
  await userEvent.tripleClick(lines, { position: { x: 10, y: lines.offsetHeight / 2 } })
  await userEvent.keyboard('Eight')
  expect(written()).toBe('<p>&gt; When?<br>Eight<br>&gt; Where?</p>')
})

test.each(['{Shift>}{Tab}{/Shift}', 'a triple click'])(
  'Arrow Right leads to the end of a cell after %s',
  async (keys) => {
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

test.each([
  ['all cells', 'Ola', '|Ola|6|Pim|7|Mia|8|'],
  ['some cells', '4', '|Ola|Ola|6|Pim|Pim|7|-|Mia|8|'],
])('a longer list that replaces %s of a table is complete', async (_, first, expected) => {
  const rows = (...marks: string[]) =>
    marks.map((mark) => `<tr><td>${mark.replace(' ', '</td><td>')}</td></tr>`).join('')
  const { text, written } = await open(`<table>${rows('Ola 4', 'Pim 5')}</table>`)
  await userEvent.dragAndDrop(text.getByText(first), text.getByText('5'))
  paste(text.element(), `<table>${rows('Ola 6', 'Pim 7', 'Mia 8')}</table>`)
  const cells = written()!.replaceAll('<p><br></p>', '-')
  expect(cells.replace(/(<[^>]+>)+/g, '|')).toBe(expected)
})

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
  await new Promise((selected) => document.addEventListener('selectionchange', selected, { once: true }))
  await userEvent.keyboard('{Backspace}')
  expect(lines()).toBe(expected)
  await userEvent.keyboard('{Control>}z{/Control}{Backspace}')
  expect(lines()).toBe(expected)
})

test('the arrow keys lead to the end of the next mark in a column, to correct one after the other', async () => {
  const rows = ['Marks', 'Ola<br>15', '16', '17'].map((cell) => `<tr><td>${cell}</td><td>x</td></tr>`).join('')
  const { text, written } = await open(`<table>${rows}</table><p>Bye</p>`)
  await text.click()
  getSelection()!.collapse([...text.element().querySelectorAll('p')].at(-3)!.firstChild, 2)
  await userEvent.keyboard('{Backspace}4{ArrowUp}{Backspace}3{ArrowUp}{Backspace}2')
  expect(
    written()
      ?.replace(/<[^>]+>/g, ' ')
      .match(/\w+/g),
  ).toEqual(['Marks', 'x', 'Ola', '12', 'x', '13', 'x', '14', 'x', 'Bye'])
})

test('Arrow Up leads from a number in the first row to a new line above the table', async () => {
  const { text, written } = await open('<table><tr><td>15</td></tr></table><p>Bye</p>')
  await text.getByText('15').click({ position: { x: 15, y: 5 } })
  await userEvent.keyboard('{ArrowUp}{ArrowUp}Marks')
  expect(written()).toMatch(/^<p>Marks<\/p><table/)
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
  dragTo(text.getByText('Regards').element(), 22)
  await userEvent.keyboard('!')
  expect(written()).toMatch(/^<p>Hi<\/p>.*!/)
  expect(written()).toContain(line)
})

test('Enter replaces a table that is selected together with a part of the line below it', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td>4</td></tr></table><p>Bye</p>')
  await text.getByText('Bye').click()
  await userEvent.keyboard('{End}{ArrowLeft}{Control>}{Shift>}{Home}{/Shift}{/Control}{Enter}!')
  expect(written()).toBe('<p><br></p><p>!e</p>')
})

test('Delete keeps the last cell when only the empty line below the table is selected', async () => {
  const { text, written } = await open('<table><tr><td>4</td></tr></table><p></p><p>Bye</p>')
  await text.getByText('4').click()
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}{Delete}!')
  expect(written()).toContain('>4!</td>')
})

test('a digit that the keyboard of a phone inserts replaces a whole message with a table', async () => {
  const { text, written } = await open('<table><tr><td>Ola</td><td>4</td></tr></table><p>Bye</p>')
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await cdp().send('Input.insertText', { text: '5' })
  expect(written()).toBe('<p>5</p>')
})

test('typing continues below a table at the end of an inserted template', async () => {
  const { text, handle, written } = await open('<p></p><p>Mira</p>')
  handle.focus()
  await expect.element(text).toHaveFocus()
  handle.insertHtml('<p>Costs:</p><table><tr><td>Oar</td><td>12</td></tr></table>')
  await userEvent.keyboard('below')
  expect(written()).toMatch(/^<p>Costs:.*>12<\/td>.*<\/table><p>below<\/p><p>Mira<\/p>$/)
})

test("an image that is restored after its file was removed says that it won't be sent", async () => {
  const images = [picture('a')]
  const html = '<p>x</p><img src="cid:a@tavro.invalid" alt="">'
  const { handle, button, getByText, written, rerender } = await open(html, { images })
  handle.removeImage(images[0]!.cid!)
  await rerender(<Parent ref={{ current: null }} html={html} images={[]} onChange={() => {}} />)
  await button('Undo formatting or typing').click()
  await expect.element(getByText('This image is no longer part of the message')).toBeVisible()
  await expect.element(button('Retry image preview')).not.toBeInTheDocument()
  expect(written()).not.toContain('<img')
})

test('the toolbar can be reached and left with the keyboard, and redo never undoes', async () => {
  const { text, button, written } = await open('<p>x</p>')
  await text.click()
  await userEvent.keyboard('{Tab}{ArrowRight}')
  await expect.element(button('Bold')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard('bold{Control>}{Shift>}z{/Shift}{/Control}')
  expect(written()).toBe('<p>x<strong>bold</strong></p>')
  const around = vi.fn((event: Event) => event.defaultPrevented)
  addEventListener('keydown', around, { once: true })
  await userEvent.keyboard('{Escape}')
  expect(around).toHaveReturnedWith(false)
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.element(button('Bold')).not.toHaveFocus()
})

test("an image that can't be shown gives the reason and can be retried", async () => {
  const images = [picture('a'), { ...picture('b'), size: 5 }, { ...picture('c'), sourceId: 'm', partId: '2' }]
  const html = images.map(({ cid }) => `<img src="cid:${cid}">`).join('')
  const loadImage = vi.fn().mockRejectedValue(new Error('The server is away.'))
  const localImages = new Map(['a', 'b'].map((cid) => [`${cid}@tavro.invalid`, gif]))
  const { text, getByText, getByRole } = await open(html, { images, localImages, loadImage })
  for (const words of ['This image could not be decoded.', 'This file is not a supported', 'The server is away.'])
    await expect.element(getByText(words)).toBeVisible()
  await getByRole('button', { name: 'Retry image preview' }).last().click()
  await expect.poll(() => loadImage.mock.calls.length).toBe(2)
  expect(text.element().querySelectorAll('figure')).toHaveLength(3)
})

test('a small image is shown in its real size', async () => {
  const html = '<img src="cid:a@tavro.invalid" alt="Logo" width="16">'
  const { getByRole } = await open(html, await visibleImages('a'))
  await expect.element(getByRole('img', { name: 'Logo' })).toBeVisible()
  expect(getByRole('img', { name: 'Logo' }).element().getBoundingClientRect().width).toBe(16)
})

test('the description and size of a selected image can be changed while it stays selected', async () => {
  const { text, getByRole, getByLabelText, written } = await open('<img src="cid:a@tavro.invalid" alt="">', {
    images: [picture('a')],
  })
  await userEvent.click(text.element().querySelector('figure')!)
  await getByLabelText('Image description').fill('A pier')
  await getByRole('combobox', { name: 'Image display width' }).selectOptions('240 px')
  expect(written()).toBe('<img src="cid:a@tavro.invalid" alt="A pier" width="240">')
})

test('links accept only complete and harmless addresses', async () => {
  const { text, button, getByLabelText, getByRole, written } = await open('')
  await text.click()
  await button('Edit link').click()
  for (const address of [
    'ftp://tavro.test/',
    'javascript:alert(1)',
    'https://me:pw@tavro.test/',
    'https://a b.test/',
  ]) {
    await getByLabelText('Link address').fill(address)
    await button('Apply link').click()
    await expect.element(getByRole('alert')).toHaveTextContent('Enter a full https://, http:// or mailto: address.')
  }
  await getByLabelText('Link address').fill('  https://tavro.test/  ')
  await button('Apply link').click()
  await userEvent.keyboard(' and https://typed.test/ ')
  expect(written()).toBe('<p><a href="https://tavro.test/">https://tavro.test/</a> and https://typed.test/&nbsp;</p>')
  await getByRole('link', { name: 'https://tavro.test/' }).click()
  await expect.element(button('Edit link')).toHaveAttribute('aria-pressed', 'true')
  await button('Edit link').click()
  await expect.element(getByLabelText('Link address')).toHaveValue('https://tavro.test/')
  await button('Remove link').click()
  expect(written()).not.toContain('<a')
})

test('a link that is added while an image is selected appears below it', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="a">'
  const { getByRole, button, getByLabelText, written } = await open(image, await visibleImages('a'))
  await getByRole('img', { name: 'a' }).click()
  await button('Edit link').click()
  await getByLabelText('Link address').fill('https://tavro.test/')
  await button('Apply link').click()
  expect(written()).toBe(`${image}<p><a href="https://tavro.test/">https://tavro.test/</a></p>`)
})

test('typing continues after a word that was made a link', async () => {
  const { text, button, getByLabelText, written } = await open('<p>shop</p>')
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await button('Edit link').click()
  await getByLabelText('Link address').fill('https://tavro.test/')
  await button('Apply link').click()
  await userEvent.keyboard(' now')
  expect(written()).toBe('<p><a href="https://tavro.test/">shop</a> now</p>')
})

test('typing continues after a link that was removed', async () => {
  const { text, button, written } = await open('<p>our <a href="https://tavro.test/">shop</a></p>')
  await text.click()
  await userEvent.keyboard('{End}{ArrowLeft}')
  await button('Edit link').click()
  await button('Remove link').click()
  await userEvent.keyboard(' now')
  expect(written()).toBe('<p>our shop now</p>')
})

test('Enter applies a link, and typing continues in the text', async () => {
  const { text, button, written } = await open('<p>shop</p>')
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await button('Edit link').click()
  await userEvent.keyboard('https://tavro.test/{Enter}')
  await expect.element(text).toHaveFocus()
  await userEvent.keyboard(' now')
  expect(written()).toBe('<p><a href="https://tavro.test/">shop</a> now</p>')
})

test.each([
  ['https://a.test/26', 'https://a.test/26', '{Backspace}7.', '<a href="https://a.test/27">https://a.test/27</a>.'],
  ['https://a.test/(6)', 'https://a.test/(6)', '{ArrowLeft}7', '<a href="https://a.test/(67)">https://a.test/(67)</a>'],
  ['http://www.a.test/', 'www.a.test', '/b', '<a href="http://www.a.test/b">www.a.test/b</a>'],
  ['mailto:ann@a.test', 'ann@a.test', '{Backspace}x', '<a href="mailto:ann@a.tesx">ann@a.tesx</a>'],
  ['https://a.test/26', 'shop', '{Backspace}', '<a href="https://a.test/26">sho</a>'],
])('a link to %s that shows "%s" leads to what it shows after "%s"', async (href, label, keys, html) => {
  const { text, written } = await open(`<p><a href="${href}">${label}</a></p>`)
  await text.click()
  await userEvent.keyboard(`{End}${keys}`)
  expect(written()).toBe(`<p>${html}</p>`)
})

test('a link leads to the address that it shows after a word in it was composed on Android', async () => {
  const { text, written } = await open('<p><a href="https://a.test/26/b">https://a.test/26/b</a></p>')
  await text.click()
  await userEvent.keyboard('{Home}')
  const compose = (word: string, range = {}) =>
    cdp().send('Input.imeSetComposition', { text: word, selectionStart: 2, selectionEnd: 2, ...range })
  await compose('2', { replacementStart: 15, replacementEnd: 17 })
  await compose('27')
  await cdp().send('Input.insertText', { text: '27' })
  await vi.waitFor(() => expect(written()).toBe('<p><a href="https://a.test/27/b">https://a.test/27/b</a></p>'))
})

test('a Japanese sentence that continues right after a link does not change its address', async () => {
  const link = '<a href="https://a.test/26">https://a.test/26</a>'
  const { text, written } = await open(`<p>${link}</p>`)
  await text.click()
  await userEvent.keyboard('{End}')
  for (const word of ['を', 'をご覧'])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'をご覧' })
  await vi.waitFor(() => expect(written()).toBe(`<p>${link}をご覧</p>`))
  await userEvent.keyboard('。')
  expect(written()).toBe(`<p>${link}をご覧。</p>`)
})

test('links that touch after the space between them was deleted stay separate', async () => {
  const links = ['https://a.test/', 'https://b.test/'].map((address) => `<a href="${address}">${address}</a>`)
  const { text, written } = await open(`<p>${links.join(' ')}</p>`)
  await text.click()
  await userEvent.keyboard(`{End}${'{ArrowLeft}'.repeat(15)}{Backspace}`)
  expect(written()).toBe(`<p>${links.join('')}</p>`)
})

test('tables have a limited size, and each change to them can be undone separately', async () => {
  const { text, button, getByRole, written } = await open('')
  await text.click()
  await userEvent.keyboard('x')
  await button('More formatting').click()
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
  action.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await action.selectOptions('Row below')
  await userEvent.keyboard('Rebecca')
  await button('Apply highlight').click()
  await userEvent.keyboard('!')
  await getByLabelText('Text highlight color').fill('#ff0000')
  await userEvent.keyboard('?')
  expect(written()).toMatch(
    />Ola<.*>Rebecca<span style="background-color: #274c66">!<\/span><span style="background-color: #ff0000">\?<\/span></,
  )
})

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
  await userEvent.keyboard('{Control>}{End}{/Control}{Home}{Backspace}x')
  expect(written()).toMatch(/>Oar<.*>12<.*<p>xMira<\/p>$/)
})

test('a long text in a table does not split the words in other columns', async () => {
  const marks = '<td>Prénom</td><td>Interrogation</td>'.repeat(2)
  const { text } = await open(`<table><tr>${marks}<td>${'Good work. '.repeat(40)}</td></tr></table>`)
  const words = document.createRange()
  words.selectNodeContents(text.getByText('Interrogation').first().element())
  expect(words.getClientRects()).toHaveLength(1)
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
  expect(written()).toBe(`<p>Hello</p>${signature}<p>PS</p><p>Below</p>`)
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

test('browsers that translate the page leave the message as it was written', async () => {
  const { text } = await open('<p>gift</p>')
  expect((text.element() as HTMLElement).translate).toBe(false)
})

test("the text can't be changed while the editor is disabled", async () => {
  const { text, handle, disable, button, onChange } = await open('<p>sent</p>')
  await button('Edit link').click()
  await disable()
  expect(handle.insertHtml('<p>x</p>')).toBe(false)
  expect(handle.insertImage(picture('a'), 480)).toBe(false)
  await expect.element(text).toHaveAttribute('contenteditable', 'false')
  await expect.element(button('Bold')).toBeDisabled()
  await button('Cancel').click()
  expect(onChange).not.toHaveBeenCalled()
})
