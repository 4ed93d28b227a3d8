/*
 * Runs messages through the real document builder and layout code in a browser and measures the
 * rendered result. A helper builds the page around the frame, loads the message, hands the frame
 * to handleFrameLoad and returns the elements, the stubbed view and a switch between fitted and
 * actual size. The tests compare rectangles, offsets, scroll positions and copied text, and a few
 * act on the frame through keys, clicks or drags. The current layout is shared state: it is
 * disposed of after a test, before the page is emptied. The table classification is checked
 * directly, without a frame.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type FrameLayout, handleFrameLoad } from './frame-layout.ts'
import { buildMessageDocument, messageFrameSandbox } from './message-document.ts'
import { isLayoutTable } from './message-tables.ts'

/** Browsers don't shrink images that can't be loaded. */
const PHOTO =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const LOGO = Object.assign(document.createElement('canvas'), { width: 400, height: 200 }).toDataURL()
const LINE = 'A quiet week by the lake, with long walks, good bread and no telephone at all. '

let layout: FrameLayout | null = null
afterEach(() => {
  layout?.dispose()
  document.body.replaceChildren()
})

/** Shows a message in a pane of the given width, like the reader. */
async function show(html: string, width = 400) {
  // handleFrameLoad finds its surroundings through this structure: .live-body gives the available
  // width, the div directly around the frame gets the same size as the frame, and .reader-scroll
  // is what keys and links scroll. Without .live-body it returns null.
  document.body.innerHTML = `
    <div class="reader-scroll" style="width:${width}px;height:300px;overflow:auto">
      <div class="live-body"><div><iframe style="display:block;border:0"></iframe></div></div>
    </div>`
  const scroller = document.querySelector<HTMLElement>('.reader-scroll')!
  // A scrollbar that takes up space would make the pane narrower than the width the tests
  // calculate with.
  scroller.style.scrollbarWidth = 'none'
  const frame = document.querySelector('iframe')!
  const callbacks = { onWide: vi.fn(), onFailedImages: vi.fn(), onMailLink: vi.fn(), onContextMenu: vi.fn() }
  const view = { fit: true, fits: () => view.fit, ...callbacks }
  frame.sandbox.value = messageFrameSandbox(navigator.userAgent)
  frame.srcdoc = buildMessageDocument(html, new Map(Object.entries({ photo: PHOTO, logo: LOGO })))
  await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }))
  layout = handleFrameLoad(frame, view)
  const body = frame.contentDocument!.body
  const toggle = () => {
    view.fit = !view.fit
    // Not forced, and still measures although the width is the same, because fits() now differs
    // from the value used last.
    layout!.resize()
  }
  return { scroller, frame, body, view, toggle, wide: () => view.onWide.mock.lastCall![0] }
}

/**
 * Remeasuring is put off by a resize observer and an animation frame, so a change of size shows
 * only after a wait.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 100))

/**
 * The widths add up: two cells of 280 make 560, and 40 pixels of padding on both sides make 640,
 * far more than the 400 of the default pane.
 */
const NEWSLETTER = `<table width="640" cellpadding="0" role="presentation"><tr><td style="padding:40px">
  <table width="560" role="presentation"><tr>
    ${`<td width="280" style="padding:0 30px"><h2>News from the lake</h2><p>${LINE.repeat(3)}</p></td>`.repeat(2)}
  </tr></table></td></tr></table>`

test('reflows a newsletter in a narrow pane, can show its actual size, and gives the same result after ten toggles', async () => {
  const { scroller, frame, body, toggle, wide } = await show(NEWSLETTER)
  const [first, second] = [...body.querySelectorAll('h2')].map((heading) => heading.getBoundingClientRect())
  expect(wide()).toBe(true)
  expect(frame.offsetWidth).toBe(400)
  expect(second!.top).toBeGreaterThan(first!.bottom)
  expect(first!.width).toBeGreaterThan(300)
  const firstLayout = { html: body.outerHTML, height: frame.offsetHeight }

  toggle()
  expect(wide()).toBe(true)
  expect(frame.offsetWidth).toBeGreaterThanOrEqual(640)
  expect(frame.offsetWidth).toBeLessThan(660)
  // The position holds only if the pane can scroll sideways: a frame of at least 640 in a pane of
  // 400 leaves 240 pixels or more.
  scroller.scrollLeft = 100
  expect(scroller.scrollLeft).toBe(100)
  const actual = { html: body.outerHTML, height: frame.offsetHeight }

  for (let i = 0; i < 10; i++) {
    toggle()
    await settled()
    // The loop starts at actual size, so even rounds return to the fitted layout and odd ones to
    // the actual size. Comparing the HTML also reveals inline styles that a toggle leaves behind.
    expect({ html: body.outerHTML, height: frame.offsetHeight }).toEqual(i % 2 ? actual : firstLayout)
  }
})

test('a long link does not change the layout of a message that fits', async () => {
  const { body } = await show(
    `<table role="presentation"><tr><td><table role="presentation" width="120"><tr><td>Confirm</td></tr></table>
      <p>https://beekeepers.test/${'a1b2c3d4'.repeat(12)}</p></td></tr></table>`,
  )
  expect(body.querySelector('table table')!.getBoundingClientRect().width).toBe(120)
})

const ICON = '<table align="left" style="float: none; display: inline-table"><tr><td><p>News</p></table>'
const FLEXIBLE_COLUMN = '<div style="display: inline-block; width: 100%; max-width: 150px"><p>News</p></div>'
/**
 * Two halves fill the row exactly. The line break between them counts as a space, which has no
 * width only because the wrapper sets the font size to 0; the paragraph therefore sets its own.
 */
const COLUMN = '<div style="display: inline-block; width: 50%"><p style="font-size: 14px">News</p></div>'

test.each([
  ['inline blocks', `<div style="font-size: 0">${COLUMN}\n${COLUMN}</div>`],
  ['tables', '<table align="left"><tr><td><p>News</p></table><table align="right"><tr><td><p>News</p></table>'],
  ['inline tables', ICON + ICON],
  ['blocks with a limited width', FLEXIBLE_COLUMN + FLEXIBLE_COLUMN],
])('keeps the columns of a newsletter next to each other: %s', async (_, html) => {
  const { body } = await show(html)
  const [first, second] = [...body.querySelectorAll('p')].map((text) => text.getBoundingClientRect().top)
  expect(second).toBe(first)
})

test('shows a text below the columns of a newsletter', async () => {
  const column = (side: string) => `<table align="${side}"><tr><td>News</table>`
  const { body } = await show(`${column('left')}${column('right')}<p style="clear: both">Contact</p>`)
  const [columns, text] = ['table', 'p'].map((name) => body.querySelector(name)!.getBoundingClientRect())
  expect(text!.top).toBeGreaterThanOrEqual(columns!.bottom)
})

test('keeps the size of a small picture next to a cell that is as wide as possible', async () => {
  // The second cell claims the whole width, which presses the first one down to its minimum; that
  // minimum must still be the picture's 60 pixels.
  const { body } = await show(
    `<table><tr><td><img src="cid:photo" width="60"></td><td style="width: 100%">${LINE}</td></tr></table>`,
  )
  expect(body.querySelector('img')!.offsetWidth).toBe(60)
})

test.each(['width="120"', 'style="max-width: 120px; max-height: 120px"'])(
  'keeps the size of a picture with %s next to a long text',
  async (size) => {
    const { body } = await show(
      `<table><tr><td><img src="cid:photo" ${size}></td><td>${LINE.repeat(9)}</td></tr></table>`,
      600,
    )
    expect(body.querySelector('img')!.offsetWidth).toBe(120)
  },
)

test('keeps the picture buttons of a newsletter in one row', async () => {
  const button = '<td><table role="presentation"><tr><td><img src="cid:photo" width="100"></td></tr></table></td>'
  const { body } = await show(`<table role="presentation" width="600"><tr>${button.repeat(6)}</tr></table>`)
  const images = [...body.querySelectorAll('img')].map((image) => image.getBoundingClientRect())
  // Six pictures of 100 pixels need 600 in a pane of 400, so they fit in one row only if they get
  // smaller. The last one shares a row with the first if it starts above the first one's lower
  // edge.
  expect(images.at(-1)!.top).toBeLessThan(images[0]!.bottom)
})

test('shows logos and texts as narrow as the sender wants', async () => {
  const { body } = await show(
    `<div style="max-width: 300px"><img src="cid:photo" width="800" style="max-width: 150px"></div>
    <table width="100%" style="max-width: 400px"><tr><td><p>${LINE}</p></td></tr></table>`,
    600,
  )
  const elements = [...body.querySelectorAll<HTMLElement>('div, img, table')]
  expect(elements.map(({ offsetWidth }) => offsetWidth)).toEqual([300, 150, 400])
})

test.each([
  ['a gap that is a stretched pixel', 'width="300" height="10"', 10],
  ['a gap across the whole width', 'width="100%" height="10"', 10],
  ['an emoji', 'width="20" style="height: 1em"', 20],
])('keeps the height of %s', async (_, size, height) => {
  const { body } = await show(`<img src="cid:photo" ${size}>`)
  expect(body.querySelector('img')!.offsetHeight).toBe(height)
})

test.each([
  'height="40"',
  'style="width: auto; height: 40px"',
  'style="max-width: 200px; max-height: 40px"',
  'style="max-width: 80px; max-height: 80px"',
])('shows a logo with %s in this size', async (size) => {
  // Each row leads to the same size through the 2:1 proportions of the logo: a height of 40 gives
  // a width of 80, a limit of 200 by 40 is reached by the height first, and one of 80 by 80 by the
  // width.
  const { body } = await show(`<table><tr><td><img src="cid:logo" ${size}></td><td>${LINE.repeat(9)}</td></tr></table>`)
  const { offsetWidth, offsetHeight } = body.querySelector('img')!
  expect([offsetWidth, offsetHeight]).toEqual([80, 40])
})

test('photos that have only a height are as wide as the text where columns are shown below each other', async () => {
  const column = `<td><img src="cid:logo" style="max-height: 200px"><h3>News</h3><p>${LINE}</p></td>`
  const { body } = await show(`<table width="600"><tr>${column}${column}</tr></table>`, 300)
  // Next to each other, two columns in a pane of 300 would get about 150 each, so more than 250
  // shows that they are stacked and the picture fills its column.
  expect(body.querySelector('img')!.offsetWidth).toBeGreaterThan(250)
})

test('leaves room for the text of a long correspondence with Outlook on phones', async () => {
  // A margin of 30pt is 40 pixels, so nine nested quotes would take 360 and leave nothing of the
  // 350 in the pane.
  const { body } = await show(`${'<blockquote style="margin-left: 30pt">'.repeat(9)}<p>${LINE}</p>`, 350)
  expect(body.querySelector('p')!.offsetWidth).toBeGreaterThan(150)
})

test('keeps the distance between the texts of a newsletter', async () => {
  const column = '<td><table cellpadding="20"><tr><td>News</table></td>'
  const { body } = await show(`<table cellpadding="0"><tr>${column}${column}</table>`)
  expect([...body.querySelectorAll('td')].map((cell) => getComputedStyle(cell).padding)).toEqual([
    '0px',
    '20px',
    '0px',
    '20px',
  ])
})

test('the text is copied in dark colors, and then shown in light ones again', async () => {
  const { body } = await show('<p>Hello <a href="https://a.test/">you</a></p>')
  const field = document.createElement('div')
  field.contentEditable = 'true'
  document.body.append(field)
  const color = () => getComputedStyle(body).color
  const light = color()
  // The body can take the focus because the frame navigation gives it a tab index. Keys with
  // Control are not used for scrolling, so the browser selects and copies.
  body.focus()
  await userEvent.keyboard('{Control>}ac{/Control}')
  // The dark colors are removed in a timeout after the copy event, so the light color may return a
  // moment later.
  await expect.poll(color).toBe(light)
  // The listener is in place before the paste, and reads the data inside the event because the
  // clipboard data can't be read afterwards.
  const copied = new Promise<string>((resolve) =>
    field.addEventListener('paste', ({ clipboardData }) => resolve(clipboardData!.getData('text/html'))),
  )
  field.focus()
  await userEvent.keyboard('{Control>}v{/Control}')
  expect(await copied).toMatch(/color: rgb\(29, 35, 42\).*Hello.*color: rgb\(11, 87, 208\)/s)
  expect(await copied).not.toContain(light)
})

test('a file that is dropped on the message does not replace the page', async () => {
  const { body } = await show('<p>Hello</p>')
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['plan'], 'plan.pdf'))
  const drag = new DragEvent('dragover', { bubbles: true, cancelable: true, dataTransfer })
  // dispatchEvent returns false if a listener cancelled the event, which needs cancelable;
  // bubbling carries it up to the window of the frame.
  expect(body.dispatchEvent(drag)).toBe(false)
})

test('scales down a wide data table and keeps its columns', async () => {
  const cells = (tag: string) => Array.from({ length: 9 }, (_, i) => `<${tag}>Measurement${i}</${tag}>`).join('')
  const { frame, body, toggle } = await show(
    `<p>Hi</p><table><tr>${cells('th')}</tr><tr>${cells('td')}</tr></table><p>Bye</p>`,
  )
  const table = body.querySelector('table')!
  expect(frame.offsetWidth).toBe(400)
  // The rectangle is the size on screen, while offsetWidth keeps the width before scaling, so the
  // two together show that the table is scaled and not squeezed.
  expect(table.getBoundingClientRect().width).toBeCloseTo(392, 0)
  expect(table.offsetWidth).toBeGreaterThan(700)
  const after = body.lastElementChild!.getBoundingClientRect().top
  expect(after - table.getBoundingClientRect().bottom).toBeLessThan(20)
  toggle()
  expect(frame.offsetWidth).toBeGreaterThan(700)
})

test('the frame follows the size of the pane, without measuring again and again', async () => {
  const { scroller, frame, body } = await show(`<p>${LINE.repeat(10)}</p>`)
  const narrow = frame.offsetHeight
  scroller.style.width = '800px'
  await settled()
  expect(frame.offsetWidth).toBe(800)
  expect(frame.offsetHeight).toBeLessThan(narrow)

  const measured = vi.spyOn(body, 'getBoundingClientRect')
  await settled()
  expect(measured).not.toHaveBeenCalled()
  // A hidden pane reports a width of 0, which resize ignores, so the frame must still be 800 wide
  // as soon as the pane is back.
  scroller.style.display = 'none'
  await settled()
  scroller.style.display = ''
  expect(frame.offsetWidth).toBe(800)
})

test('keys, links and focus changes inside the message scroll the pane', async () => {
  const filler = `<p>${LINE}</p>`.repeat(20)
  const { scroller, frame, body, view } = await show(
    `<a href="#end">To the end</a> <a href="mailto:ann@example.org">Write</a>${filler}<h2 id="end">The end</h2>${filler}`,
  )
  const press = async (key: string, expected: number) => {
    await userEvent.keyboard(key)
    expect(scroller.scrollTop).toBe(expected)
  }
  body.querySelector('a')!.focus()
  await press('{ArrowDown}', 48)
  await press('{Shift>}{ArrowDown}{/Shift}', 48)
  // The pane is 300 high and has no footer, so a page is 300 minus two margins of 20, or 260: from
  // 48 to 308, and back with Shift and Space. Shift with an arrow key doesn't scroll.
  await press('{PageDown}', 308)
  await press('{Shift>} {/Shift}', 48)
  await press('{Home}', 0)

  const [fragment, mail] = body.querySelectorAll('a')
  fragment!.click()
  const end = body.querySelector('h2')!
  // Positions in the frame are relative to the frame, so its own offset is added before comparing
  // with the pane. The target ends up 20 pixels below the upper edge, the margin of the
  // navigation.
  const top = frame.getBoundingClientRect().top + end.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  expect(top).toBeCloseTo(20, 0)
  expect(frame.contentDocument!.activeElement).toBe(end)
  mail!.click()
  expect(view.onMailLink).toHaveBeenCalledWith(expect.objectContaining({ to: 'ann@example.org' }))
})

test('with caret browsing, keys move the caret through the message instead of scrolling it', async () => {
  const { body } = await show(`<p>${LINE}</p>`)
  // True means that no listener cancelled the key, so the browser may move the caret.
  const isLeftToBrowser = (key = 'ArrowDown') =>
    body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  expect(isLeftToBrowser()).toBe(false)
  body.ownerDocument.getSelection()!.collapse(body, 0)
  expect(isLeftToBrowser()).toBe(true)
  expect(isLeftToBrowser(' ')).toBe(false)
  // A click leaves a caret that nobody sees.
  body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  expect(isLeftToBrowser()).toBe(false)
})

test.each([
  ['an explicit role', '<table role="presentation"><caption>A</caption><tr><td>1</td></tr></table>', true],
  ['a header row', '<table><tr><th>A</th></tr><tr><td>1</td></tr></table>', false],
  ['one column of paragraphs', '<table><tr><td><p>A</p></td></tr><tr><td>B</td></tr></table>', true],
  ['a margin and a sentence', '<table><tr><td> </td><td>A whole sentence.</td></tr></table>', true],
  ['a grid of values', '<table><tr><td>A</td><td>1</td></tr><tr><td>B</td><td>2</td></tr></table>', false],
])('%s', (_, html, expected) => {
  document.body.innerHTML = html
  expect(isLayoutTable(document.querySelector('table')!)).toBe(expected)
})

// Each of these blocked the page for a minute or more, or crashed it.
test.each([
  ['unclosed elements', () => '<a><b><i>'.repeat(50_000)],
  [
    'unclosed formatting',
    () => `<p>${Array.from({ length: 2_000 }, (_, i) => `<b lang="a${i}">`).join('')}${'<p>a'.repeat(20_000)}`,
  ],
  ['a long table', () => `<table><tr><th>Name</th></tr>${'<tr><td>a</td><td>1</td></tr>'.repeat(15_000)}</table>`],
  [
    'a table with a huge number of columns',
    () => `<table>${'<tr><td colspan="1000" rowspan="60000">a</td></tr>'.repeat(5_000)}`,
  ],
  ['cells that span a huge grid', () => `<table>${'<tr><td colspan="99" rowspan="999">a</td></tr>'.repeat(1_000)}`],
  ['a single row with a huge number of columns', () => `<table><tr>${'<td colspan="99">a</td>'.repeat(9_000)}`],
  [
    'nested buttons',
    () => `<style>b { display: inline-block !important }</style>${'<i style="display: inline-table"><b>'.repeat(250)}a`,
  ],
  ['many tables', () => '<table role="presentation" width="640"><tr><td><p>Hello</p></td></tr></table>'.repeat(4_000)],
  [
    'a style sheet with sibling selectors',
    () => `<style>${'.x ~ i { width: 1px }'.repeat(99)}</style>${'<i>a</i>'.repeat(20_000)}`,
  ],
  [
    'a style sheet with descendant selectors',
    () =>
      `<style>${'.x > b b > b b > b i { width: 1px }'.repeat(199)}</style><b class="x"><u>${'<b>'.repeat(400)}${'<i>a</i>'.repeat(40_000)}`,
  ],
  ['a letter with thousands of accents', () => `a${'&#769;'.repeat(80_000)}`],
])('shows %s', async (_, html) => {
  // The rows hold functions, so that each huge message is built only when its test runs.
  const { frame } = await show(html())
  expect(frame.offsetHeight).toBeGreaterThan(0)
})

test.each([
  ['border="1"', ''],
  // As written by LibreOffice, Excel in Outlook, Outlook for other tables, Google Sheets, and Excel in Gmail.
  ['cellspacing="0" border="0"', ''],
  ['border="0" cellpadding="0"', 'padding:0cm 5.4pt'],
  ['border="0" cellpadding="0"', 'padding:.75pt .75pt .75pt .75pt'],
  ['border="1" cellpadding="0"', 'padding:2px 3px'],
  ['border="0" cellpadding="0"', 'padding-right:1px;padding-left:1px'],
  ['border="0" cellpadding="0" dir="rtl"', 'padding-right:1px;padding-left:1px'],
])('keeps the columns of <table %s> with "%s" apart', async (attributes, style) => {
  const cell = `<td style="${style}">`
  const { body } = await show(`<table ${attributes}><tr>${cell}disk</td>${cell}91%</td></tr></table>`)
  const [name, value] = [...body.querySelectorAll('td')].map((cell) => {
    const text = new Range()
    // Measures the text, as the edges of the cells can touch even where their padding keeps the
    // texts apart.
    text.selectNodeContents(cell)
    return text.getBoundingClientRect()
  })
  // Covers both directions, since the value is on the left in a right-to-left table. With a name
  // from 10 to 40 and a value from 48 to 70, the differences are 8 and -60, and the 8 counts.
  expect(Math.max(value!.left - name!.right, name!.left - value!.right)).toBeGreaterThan(6)
})

test.each([
  ['Google Sheets', '<table style="table-layout:fixed;width:0px"><td>'],
  ['Excel in Outlook', '<table width="60"><td width="60" nowrap valign="bottom" style="width:45pt">'],
  ['Excel in Gmail', '<table width="60"><td width="60" style="width:45pt;vertical-align:bottom;white-space:nowrap">'],
])("doesn't wrap the text of a table from %s", async (_, start) => {
  const { body } = await show(`${start}Opening session</td></table>`)
  const text = new Range()
  text.selectNodeContents(body.querySelector('td')!)
  // A range has a rectangle for each line of its text, so a single one means no wrapping.
  expect(text.getClientRects()).toHaveLength(1)
})

test("doesn't wrap the text of a wide table that is scaled down", async () => {
  // One of these widths is rounded down.
  const tables = [0.2, 0.4, 0.6, 0.8].map(
    (padding) => `<table><tr>${`<td style="padding-left:${padding}px">€ 1.850,00</td>`.repeat(7)}</tr></table>`,
  )
  const { body } = await show(tables.join(''))
  const heights = Array.from(body.querySelectorAll('table'), ({ offsetHeight }) => offsetHeight)
  // A wrapped row is about twice as high: 40 against 20 fails, as 40 is not below 2 × 20.
  expect(Math.max(...heights)).toBeLessThan(2 * Math.min(...heights))
})

test.each([
  ['from Excel', `<table width="1000">${'<td nowrap valign="bottom" style="width:45pt">€ 1.850,00</td>'.repeat(5)}`],
  ['beside a long text', `<table><td nowrap>€ 1.850,00</td><td>${LINE.repeat(9)}</td>`],
])("doesn't wrap amounts %s", async (_, table) => {
  const { body } = await show(`${table}</table>`)
  const text = new Range()
  text.selectNodeContents(body.querySelector('td')!)
  expect(text.getClientRects()).toHaveLength(1)
})

test('keeps the width of an invoice whose amounts may not wrap', async () => {
  const { body } = await show('<table width="300"><td>Total</td><td nowrap valign="bottom">€ 1.850,00</td></table>')
  expect(body.querySelector('table')!.offsetWidth).toBe(300)
})
