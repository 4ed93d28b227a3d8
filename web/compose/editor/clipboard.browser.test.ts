/*
 * Checks in a real browser what the editor puts on the clipboard, and what it makes of content
 * from other programs, from web pages and from itself. A test opens an editor with some HTML,
 * places the caret or a selection, and then copies, cuts, pastes or drags. The result is compared
 * with the HTML that the editor reports, or with the calls of `onChange`. Several tests go on
 * typing afterwards, because the position of the caret after pasting matters as much as the
 * content.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { isStoredUnchanged } from '../test-server-rules.ts'
import { cutAndPaste, dragTo, open, paste, picture, visibleImages } from './test-editor.tsx'

/**
 * Word writes list items as plain paragraphs. Only `mso-list` tells the level, and the bullet or
 * number is ordinary text in a span marked "Ignore". The line break within that style is
 * deliberate input, as the source of such HTML is wrapped anywhere. The list is `l0` in each line,
 * so the tests vary only the level, the sign and the text.
 */
const wordLine = ([level, sign, text]: string[]) =>
  `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 ${level} lfo1'><![if !supportLists]><span style='font-family:Symbol'><span
  style='mso-list:
  Ignore'>${sign}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp; </span></span></span><![endif]>${text}<o:p></o:p></p>`

/**
 * The browser lists the resources that the page has requested, so a part of the file name is
 * enough to find one.
 */
const requested = (name: string) => performance.getEntriesByType('resource').some((entry) => entry.name.includes(name))

/** The styles that Chromium and Safari add when copying from a dark page. */
const COMPUTED_STYLE =
  'color: #dce5ed; font-size: 15px; -webkit-text-stroke-width: 0px; background-color: rgb(16, 37, 41)'

test('lists and tables are copied without extra lines for programs that only accept plain text', async () => {
  const table = '<table><tr><td>Oar</td><td>12</td></tr><tr><td>Boat</td><td>900</td></tr></table>'
  const { text } = await open(`<p>Hello</p><ul><li>one</li><li>two</li></ul>${table}<p>Bye</p>`)
  await text.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  // The editor handles the dispatched event like a real one and fills this `DataTransfer`, so the
  // test can read the result without access to the system clipboard.
  const copied = () => {
    const clipboardData = new DataTransfer()
    text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return clipboardData.getData('text/plain')
  }
  // Blocks are separated by an empty line, list items and table rows by one line break, and cells
  // by a tab.
  expect(copied()).toBe('Hello\n\none\ntwo\n\nOar\t12\nBoat\t900\n\nBye')
  await text.getByText('Oar').click()
  // Extending the selection from one cell into the one below selects cells instead of text. So the
  // second column, with 12 and 900, must be missing from the copy.
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  expect(copied()).toBe('Oar\nBoat')
})

test('pasted plain text keeps its empty lines and takes on the current formatting', async () => {
  const { text, button, onChange } = await open('')
  await text.click()
  await button('Bold').click()
  await userEvent.keyboard('To: ')
  // The empty line starts a new paragraph, while the single line break becomes a `<br>`. Bold was
  // switched on before typing, so all of the pasted lines must be bold too.
  paste(text.element(), 'all,\r\n\r\nfirst\r\nsecond', 'text/plain')
  const html = '<p><strong>To: all,</strong></p><p><strong>first</strong><br><strong>second</strong></p>'
  expect(onChange).toHaveBeenLastCalledWith(html, 'To: all,\n\nfirst\nsecond')
})

test('a URL is linked completely if it replaces a word with the same ending', async () => {
  const { text, written } = await open('<p>See agenda</p>')
  await text.click()
  await userEvent.keyboard(`{End}{Shift>}${'{ArrowLeft}'.repeat(6)}{/Shift}`)
  paste(text.element(), 'https://a.test/agenda', 'text/plain')
  expect(written()).toBe('<p>See <a href="https://a.test/agenda">https://a.test/agenda</a></p>')
})

// The first row wraps each text in a span with computed styles, the second leaves it bare. Both
// must give the same result, so the light text color and the dark background of the page have to
// disappear.
test.each([
  ['Chromium or Safari', (text: string) => `<span style="${COMPUTED_STYLE}; white-space: pre-wrap">${text}</span>`],
  ['Firefox', (text: string) => text],
])('a message that was copied from the reader in %s keeps its lines', async (_, copied) => {
  const { text, written } = await open('')
  await text.click()
  const link = (text: string) => `<a href="https://a.test/">${text}</a>`
  const quote = `<blockquote>${copied('a\nb')}</blockquote>`
  const html = copied('Hello,\n') + quote + copied('  see ') + link('this') + copied('\n') + link('that')
  // The last argument is the plain text that comes with the HTML. It has a line break where the
  // HTML has one in "a\nb", which shows that the break belongs to the message.
  paste(text.element(), html, 'text/html', 'Hello,\n\n    a\n    b\n\n  see this\nthat')
  const links = `<p>&nbsp; see ${link('this')}<br>${link('that')}</p>`
  expect(written()).toBe(`<p>Hello,</p><blockquote><p>a<br>b</p></blockquote>${links}`)
  // Here, the plain text has a space where the HTML has a line break. So the break is only part of
  // the source, and the words must stay on one line.
  paste(text.element(), '<p>a source\n  in lines</p>', 'text/html', 'a source in lines')
  expect(written()).toContain('a source in lines')
})

// The HTML has a `<br>` and a line break in the source at the same place, but the plain text has
// only one break there. Counting both would put an empty line between "Anna" and "Pond Street 1".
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
  // Only the Thunderbird example goes on with a `<pre>`, so the pattern accepts that or the end.
  expect(written()).toMatch(/^<p>Anna<br>Pond Street 1<\/p>(<pre>|$)/)
})

test('a list that was copied from a web page gets no empty items', async () => {
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), '<ul>\n<li>eggs</li>\n<li>milk</li>\n</ul>', 'text/html', 'eggs\nmilk')
  expect(written()).toBe('<ul><li>eggs</li><li>milk</li></ul>')
})

// The HTML names an image in a style sheet, in a table attribute and in an `<img>`. All three have
// "tracker" in their names, so that one search finds a request for any of them.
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
  // The second argument of `onChange` is the plain text. The header that spans two columns gives
  // one line without a tab.
  expect(onChange.mock.lastCall![1]).toContain('Fares\nBus\t2 €')
  expect(await isStoredUnchanged(html)).toBe(true)
  await expect
    .element(getByRole('status'))
    .toHaveTextContent('Supported formatting is kept. Remote embedded media is omitted.')

  // Makes sure that the test would notice a request.
  new Image().src = '/control.png'
  // Requests are listed with a delay, hence the polling. Only once the control image has shown up
  // does the missing "tracker" below mean anything.
  await expect.poll(() => requested('control')).toBe(true)
  expect(requested('tracker')).toBe(false)
})

// Each row has the source, its HTML and the expected result. Paragraphs without a gap between them
// become lines of one paragraph: "Third floor" has no margin below it, so "Lincoln" follows after
// a `<br>`, but Lincoln's own 8pt make "Dear Ann" a new paragraph. Colors that only suit the page
// they came from are dropped, such as black text or the light gray of a dark page, while red
// stays. White text stays if its dark background comes along, as in the light heading, but a
// single Excel cell loses both.
test.each([
  ['a web page', '<h1>News</h1><div>one</div><p>two</p>', '<h2>News</h2><p>one</p><p>two</p>'],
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
    '<div>a<div><br></div><div>b<br></div><div>e</div><div><span><br></span></div></div><br>c<br><p>d</p>',
    '<p>a</p><p>b<br>e</p><p><br></p><p>c</p><p>d</p>',
  ],
  [
    'a signature in Outlook',
    `<style>p.MsoNormal, li.MsoNormal { margin: 0cm; margin-bottom: .0001pt }</style><p class=MsoNormal><b>Ann</b><o:p></o:p></p>
    <p class=MsoNormal>Main Street<o:p></o:p></p><p class=MsoNormal><o:p>&nbsp;</o:p></p><p class=MsoNormal>Tel. 12</p>
    <p class=MsoNormal align=right>Tavro</p>`,
    '<p><strong>Ann</strong><br>Main Street</p><p>Tel. 12</p><p style="text-align: right">Tavro</p>',
  ],
  [
    'a letter in Word',
    `<p class=MsoNormal align=right>2 January</p><h1 align=center>Lease</h1><p class=MsoNormal align=center>Pond Street</p>
    <p class=MsoNormal>Dear Ann</p>`,
    '<p style="text-align: right">2 January</p><h2 style="text-align: center">Lease</h2>' +
      '<p style="text-align: center">Pond Street</p><p>Dear Ann</p>',
  ],
  [
    'a template in Word, whose styles center the titles and make them bold',
    `<style>p.MsoTitle, li.MsoTitle { text-align: center; font-weight: bold } h1 { text-align: center; font-weight: bold }</style>
    <p class=MsoTitle>Affidavit</p><p class=MsoTitle>of <span style='font-weight:normal'>Ann</span></p>
    <h1>Facts</h1><p class=MsoNormal>I was there.</p>`,
    '<p style="text-align: center"><strong>Affidavit</strong></p><p style="text-align: center">of Ann</p><h2 style="text-align: center">Facts</h2><p>I was there.</p>',
  ],
  [
    'an address in Word, whose last line has a gap below it',
    `<style>p.MsoNormal { margin: 0in 0in 8.0pt 0in }</style><p class=MsoNormal style='margin-bottom:0in'>12 Pond Street</p>
    <p class=MsoNormal style='margin-bottom:0in'>Third floor</p><p class=MsoNormal>Lincoln</p><p class=MsoNormal>Dear Ann</p>`,
    '<p>12 Pond Street<br>Third floor<br>Lincoln</p><p>Dear Ann</p>',
  ],
  [
    'a list of addresses on a web page',
    [
      '<div style="color: red">Ann</div><div>Main Street</div>',
      '<p style="margin: 0">Ben</p><p style="margin: 0">Pond Street</p>',
    ]
      .map((address) => `<div style="margin-bottom: 16px">${address}</div>`)
      .join(''),
    '<p><span style="color: #ff0000">Ann</span><br>Main Street</p><p>Ben<br>Pond Street</p>',
  ],
  [
    'a web page with blocks around the items of a list',
    '<ul><div><li>one</li></div><div><li>two</li></div></ul>',
    '<ul><li>one</li><li>two</li></ul>',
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
    '<p>if (a)<br>&nbsp;&nbsp;&nbsp; b()</p>',
  ],
  [
    'a list in Word',
    `<style>p.MsoListParagraph { margin: 0cm }</style><p class=MsoNormal>Bring:<o:p></o:p></p>${[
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
    'a contract in Word with lists below labels',
    [
      ['level1', '1.1.', 'Rent'],
      ['level2', 'a)', 'monthly'],
      ['level2', 'b)', 'in advance'],
    ]
      .map(wordLine)
      .join(''),
    '<p>1.1. Rent</p><ol type="a"><li>monthly</li><li>in advance</li></ol>',
  ],
  [
    'a contract in Word, whose style makes the titles of its clauses bold',
    `<style>p.MsoListParagraph { font-weight: bold }</style>${wordLine(['level1', '1.', 'Rent'])}`,
    '<ol><li><strong>Rent</strong></li></ol>',
  ],
  [
    'a contract in Word with clauses in heading styles',
    `<style>p.MsoNormal, li.MsoNormal { font-size: 11pt } h1 { font-size: 11pt; font-weight: bold }
    h2 { font-size: 11pt; font-weight: normal } h3 { font-size: 13pt; font-weight: normal }
    h4 { font-size: 11pt; font-weight: normal; color: #1f3763 }</style>
    <h1>Rent</h1><h2>It is due monthly.</h2><h3>Boats</h3><h4>Oars</h4>`,
    '<h2>Rent</h2><p>It is due monthly.</p><h3>Boats</h3><h3>Oars</h3>',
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
  // The editor starts empty, so the result comes from the pasted HTML alone, and the comparison
  // below covers all of it.
  const { text, written } = await open('')
  await text.click()
  paste(text.element(), html)
  // List signs decide about the kind of list and its first number. In the long contract, "3."
  // gives `start="3"`, "c)" gives a lettered list that starts at 3, and "ii." a Roman one that
  // starts at 2, separate from the letters before it. The labels "3.1" and "(a)" stay as text in
  // the item above them. In the LibreOffice list, the jump from 4 to 9 needs a second list,
  // because the first would count on with 5.
  expect(written()).toBe(expected)
})

test('a table from Excel keeps its colors, bold headers and aligned numbers', async () => {
  const { text, written } = await open('')
  await text.click()
  // The rules are inside an HTML comment within the style element, and must be applied all the
  // same.
  const sheet = `<style><!--td { color: black } .xl65 { color: white; font-weight: 700; background: #4472C4 }
    .xl66 { border: .5pt solid windowtext }--></style>`
  // The colors come from three places: a class, the `bgcolor` of a row, and a `<font>` element.
  paste(
    text.element(),
    `${sheet}<table><tr><td class=xl65>Boat</td><td class=xl66 align=right>1250</td></tr>
    <tr bgcolor="#000080"><td><font color="#FFFFFF">Oar</font></td></tr></table>`,
  )
  const parsed = new DOMParser().parseFromString(written()!, 'text/html')
  // The cells come in document order: two from the first row, then the only one of the second.
  const [boat, price, oar] = parsed.querySelectorAll('td')
  expect(boat!.innerHTML).toBe('<span style="color: #ffffff"><strong>Boat</strong></span>')
  // #4472C4 is 68, 114 and 196 in decimal. The border is expected here too, although only the
  // class of the neighboring cell declares one.
  expect(boat!.style).toMatchObject({ backgroundColor: 'rgb(68, 114, 196)', borderStyle: 'solid' })
  expect(price!.style).toMatchObject({ textAlign: 'right', borderStyle: 'solid' })
  expect(oar!.innerHTML).toBe('<span style="color: #ffffff">Oar</span>')
  // The color was set on the row, as #000080, and has to end up on the cell.
  expect(oar!.style.backgroundColor).toBe('rgb(0, 0, 128)')
  expect(await isStoredUnchanged(written()!)).toBe(true)
})

test('the signature of another program looks the same after typing, and after it was cut and pasted', async () => {
  const { text, written } = await open(
    `<p>x</p><table style="width: 100%"><tr><td style="padding: 0 12px 0 0; color: #666666">Mira</td>
    <td style="background-color: #eeeeee"><p style="font-size: 12px; color: #1a1a1a">Tavro <a href="https://a.test/">a</a></p></td></tr></table>`,
  )
  // Text color and font size move from the cell and the paragraph to spans around the text, while
  // padding and background stay on the cell. The link gets the font size but not the color,
  // because links don't inherit the color of the text around them.
  const signature =
    '<td style="padding: 0 12px 0 0"><span style="color: #666666">Mira</span></td><td style="background-color: #eeeeee"><span style="color: #1a1a1a; font-size: 12px">Tavro </span><a href="https://a.test/"><span style="font-size: 12px">a</span></a></td>'
  await text.getByText('x').click()
  // Typing elsewhere in the text makes the editor report its HTML, including the signature that
  // nobody touched.
  await userEvent.keyboard('y')
  expect(written()).toContain(signature)
  expect(written()).toContain('<table style="border-collapse: collapse; width: 100%">')
  await userEvent.keyboard('{Control>}a{/Control}')
  // Everything is selected, so the whole table has to survive the way through the editor's own
  // clipboard format.
  cutAndPaste(text.element())
  expect(written()).toContain(signature)
})

test('a word that is cut and pasted keeps the space before it', async () => {
  const { text, onChange } = await open('<p>see this</p>')
  await text.click()
  // Five steps select " this" with the space in front. A space at the start of HTML is easily lost
  // when it is read again.
  await userEvent.keyboard(`{End}{Shift>}${'{ArrowLeft}'.repeat(5)}{/Shift}`)
  cutAndPaste(text.element())
  // Comparing all calls also makes sure that cutting and pasting report one change each.
  expect(onChange.mock.calls.map(([changed]) => changed)).toEqual(['<p>see</p>', '<p>see this</p>'])
})

// A line takes its format along. Moved out of a quote, "one" is still quoted, and moved out of a
// nested list, it becomes a list of its own above the other. Where "one" is already right above
// "x", the text must end up as it was.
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
    // A click at the left edge puts the caret in front of the first letter.
    await text.getByText(line).click({ position: { x: 0, y: 5 } })
    await expect.element(text).toHaveFocus()
  }
  await goTo('one')
  // Three steps select the letters, and the fourth goes on to the start of the next line. So the
  // selection includes the end of the line, and cutting removes the line itself instead of leaving
  // an empty one.
  await userEvent.keyboard(`{Shift>}${'{ArrowRight}'.repeat(4)}{/Shift}`)
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }))
  await goTo('x')
  // Only the HTML is handed over, so the format has to be recognizable from that alone.
  paste(text.element(), clipboardData.getData('text/html'))
  expect(written()).toBe(moved)
})

test('a line that was copied up to the start of a heading does not make a heading of the text behind it', async () => {
  const { text, written } = await open('<p>one</p><h2>two</h2><p>three</p>')
  await text.getByText('one').click({ position: { x: 0, y: 5 } })
  // The selection goes from the start of "one" to the start of "two". It touches the heading
  // without containing any of its text.
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  const clipboardData = new DataTransfer()
  text.element().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  await text.getByText('three').click()
  await userEvent.keyboard('{Home}{ArrowRight}')
  paste(text.element(), clipboardData.getData('text/html'))
  // The caret was behind the "t" of "three", so "one" joins the "t", and the copied line end
  // splits off "hree". That rest must stay a paragraph, although the copied selection ended in a
  // heading.
  expect(written()).toBe('<p>one</p><h2>two</h2><p>tone</p><p>hree</p>')
})

test('a word from a heading or list that is pasted or dragged in front of a line does not change its format', async () => {
  const { text, written } = await open('<h2>Trip</h2><ul><li>coat</li><li>boots</li></ul><p>costs</p>')
  const line = text.getByText('costs')
  // A triple click selects the text of the whole block, which must not be taken as a wish to copy
  // the heading itself.
  await userEvent.tripleClick(text.getByText('Trip'))
  await userEvent.copy()
  await userEvent.click(line, { position: { x: 0, y: 5 } })
  await userEvent.paste()
  await userEvent.tripleClick(text.getByText('boots'))
  dragTo(line.element())
  // "Trip" was copied and stays in its heading, while "boots" was dragged away and leaves an empty
  // item. Both end up in front of "costs", the one dropped last coming first, and the line is
  // still a paragraph.
  expect(written()).toMatch(/^<h2>Trip<\/h2><ul><li>coat<\/li><li>.*<br><\/p><\/li><\/ul><p>bootsTripcosts<\/p>$/)
})

test('selected lines that are dropped where they are stay as they were', async () => {
  const { text, written } = await open('<blockquote><p>coat<br>boots</p></blockquote><p>costs</p>')
  await text.getByText('costs').click()
  // Selects from behind the "c" of "coat" to the end of the text, across the quote and the
  // paragraph below it. The drop target "costs" is thus within the selection.
  await userEvent.keyboard('{Control>}{Home}{/Control}{ArrowRight}{Control>}{Shift>}{End}{/Shift}{/Control}')
  dragTo(text.getByText('costs').element())
  // The arrow key collapses the selection to its end. The exclamation mark after "costs" shows
  // that the selection was still in the right place after the drop.
  await userEvent.keyboard('{ArrowRight}!')
  expect(written()).toBe('<blockquote><p>coat<br>boots</p></blockquote><p>costs!</p>')
})

// With a position at the left edge, the caret is in front of "Bring". Without one, the click goes
// to the middle of the element and the caret ends up behind the word.
test.each([
  ['before', { x: 0, y: 5 }, '<ul><li>coat</li><li>boots (old)</li></ul><p>Bring</p>'],
  ['after', undefined, '<p>Bring</p><ul><li>coat</li><li>boots (old)</li></ul>'],
])('a list that is pasted %s a line stays separate from it, and can be continued', async (_, position, expected) => {
  const { text, written } = await open('<p>Bring</p>')
  await text.getByText('Bring').click({ position })
  paste(text.element(), '<ul><li>coat</li><li>boots</li></ul>')
  // The typed words have to land in the last item, "boots", and not in the paragraph next to the
  // list.
  await userEvent.keyboard(' (old)')
  expect(written()).toBe(expected)
})

// The paragraph has three lines, and the caret is at the end of the second. A list can't be inside
// a paragraph, so the paragraph has to be split there. In the second row, the new empty line makes
// way for the list. In the third, the pasted "ing:" first completes "Bring" to "Bringing:", and
// the list follows below.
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

test('an image that was cut can be pasted again', async () => {
  const image = '<img src="cid:a@tavro.invalid" alt="" width="120">'
  const { text, onChange } = await open(`<p>x</p>${image}<p>y</p>`, { images: [picture('a')] })
  // A click on the figure selects the image as a whole, so that cutting takes the image and no
  // text.
  await userEvent.click(text.element().querySelector('figure')!)
  cutAndPaste(text.element())
  // The first change is the text after cutting, with an empty line where the image was. The second
  // has the image back, above that empty line.
  const changes = ['', image].map((place) => `<p>x</p>${place}<p><br></p><p>y</p>`)
  expect(onChange.mock.calls.map(([changed]) => changed)).toEqual(changes)
})

test("an image that was copied with the browser's menu is left to the composer, also if the text contains it", async () => {
  const { text, getByRole, onChange } = await open(
    '<img src="cid:a@tavro.invalid" alt="a"><p>x</p>',
    await visibleImages('a'),
  )
  // The preview has to be loaded first, because its address is read from the element below.
  await expect.element(getByRole('img', { name: 'a' })).toBeVisible()
  const { src } = getByRole('img', { name: 'a' }).element() as HTMLImageElement
  await text.getByText('x').click()
  // This is what browsers put on the clipboard for a copied image: HTML that refers to it and the
  // picture as a file. The address in the HTML is the one on display here, so the editor could
  // mistake it for one of its own images.
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', `<img src="${src}" alt="a">`)
  clipboardData.items.add(new File(['PNG'], 'image.png', { type: 'image/png' }))
  text.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // No change may be reported, neither for the HTML nor for the file.
  expect(onChange).not.toHaveBeenCalled()
})

test('typing continues below a pasted table or image', async () => {
  const { text, handle, written } = await open('<p></p><p>Mira</p>', { images: [picture('a')] })
  // Without an argument, the caret goes to the start of the text, which is the empty paragraph
  // above "Mira".
  handle.focus()
  await expect.element(text).toHaveFocus()
  paste(text.element(), '<p style="text-align: right">Prices</p><table><tr><td>Oar</td><td>12</td></tr></table>')
  await userEvent.keyboard('below')
  paste(text.element(), '<img src="cid:a@tavro.invalid" alt="" data-tavro-copy>')
  await userEvent.keyboard('more')
  // "Prices" is aligned to the right, but "below" and "more" must be in plain paragraphs. Neither
  // may join "Mira", and no empty line may be left between them.
  expect(written()).toMatch(
    /^<p style="text-align: right">Prices<.*>12<\/td>.*<\/table><p>below<\/p><img [^>]+><p>more<\/p><p>Mira<\/p>$/,
  )
  // The first paragraph in a cell is "Oar". Within a table, typing has to continue below the image
  // in the same cell, not below the table.
  await userEvent.click(text.element().querySelector('td p')!)
  await userEvent.keyboard('{End}')
  paste(text.element(), '<img src="cid:a@tavro.invalid" alt="" data-tavro-copy>')
  await userEvent.keyboard('wood')
  expect(written()).toMatch(/>Oar<\/p><img [^>]+><p[^>]*>wood<\/p><\/td>/)
})
