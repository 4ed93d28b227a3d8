/*
 * Feeds clipboard HTML, plain text and attachments to `pastedHtml` and compares the returned
 * string with the HTML that the editor should get. The cases need a browser, because the
 * conversion relies on its HTML parser and on parsed styles. They share no state, so they can run
 * in any order. Exact comparisons pin the whole result, while `toContain` and `toMatch` leave room
 * for the cell styles, whose text is defined elsewhere.
 */
import { expect, test } from 'vitest'
import { pastedHtml } from './pasted-html.ts'

test('text that another program has crossed out stays so', () => {
  expect(pastedHtml('at <strike>10:00</strike> <del>11:00</del>', '', [])).toBe('at <s>10:00</s> <s>11:00</s>')
})

test('centered lines stay separate', () => {
  // `center` has to survive the sanitizer until the lines are settled. It becomes a `div` in the
  // last step.
  expect(pastedHtml('<center>Hotel</center><center>Street</center>', '', [])).toBe('<div>Hotel</div><div>Street</div>')
})

test('an image in a paragraph of its own has no empty line above it', () => {
  const image = '<img src="cid:a@tavro.invalid" alt="">'
  const images = [{ blobId: 'a', name: 'a.gif', type: 'image/gif', size: 9, cid: 'a@tavro.invalid' }]
  // The line break after the image matters: whitespace beside an image must not count as a line of
  // text, or an empty paragraph would remain.
  expect(pastedHtml(`<p>See</p><p class="MsoNormal">${image}\n</p>`, '', images)).toBe(`<p>See</p>${image}`)
})

test('restores the ordinary spaces that Safari has replaced', () => {
  // The span is replaced if it holds exactly one non-breaking space. This happens before the HTML
  // is compared with the plain text, which has an ordinary space there.
  const html = 'see<span class="Apple-converted-space">&nbsp;</span><b>this</b>'
  expect(pastedHtml(html, 'see this', [])).toBe('see <b>this</b>')
})

test('prices in a table that was copied from a message stay on the right', () => {
  // The prefix is cut off, so `-webkit-right` becomes `right`.
  const table = '<table><tr><td>Bus</td><td style="text-align: -webkit-right">8 €</td></tr></table>'
  expect(pastedHtml(table, '', [])).toContain('text-align: right">8 €')
})

test('rows that Safari has copied without their table stay rows', () => {
  const rows = '<tr><td>Tax</td><td>25</td></tr><tr><td>Sum</td><td>318</td></tr>'
  const table = pastedHtml(`<table>${rows}</table>`, '', [])
  // Without this check, the comparison below would also pass if both results had lost their rows.
  // The HTML parser drops `tr` and `td` outside of a table.
  expect(table).toContain('<tr>')
  expect(pastedHtml(`<meta charset="UTF-8">${rows}`, '', [])).toBe(table)
})

test('a table has lines and a distance to them, except in a signature, where it only arranges the logo and the text', () => {
  const table = '<table><tr><td>Logo</td><td style="padding: 0 15px">Ann Lee</td></tr></table>'
  expect(pastedHtml(table, '', [])).toContain('border: 1px solid')
  expect(pastedHtml(table, '', [])).not.toContain('padding: 0 15px')
  expect(pastedHtml(table, '', [], true)).not.toContain('border')
})

test('a row of a spreadsheet gets lines, also if it has an empty cell', () => {
  // Three cells without a block or an image among them count as data. The `br` in the empty cell
  // must not change that.
  const row = '<table><tr><td>Rent until June</td><td><br></td><td>1200</td></tr></table>'
  expect(pastedHtml(row, '', [])).toContain('border:')
})

test('tables that arrange a newsletter get no lines, unless they have borders, nor do they center its texts', () => {
  // Both tables have a single cell, which is enough to count as layout. Since there are two cells
  // in total, the text isn't taken out of them as it would be for one copied cell.
  const newsletter = (table = '<table>', cell = '<td>') =>
    `<table><tr><td style="text-align: -webkit-center">${table}<tr>${cell}<p>Dates</p></td></tr></table></td></tr></table>`
  // The alignment is cleared because the cell contains another table. In a cell without one, it
  // would become `center`.
  expect(pastedHtml(newsletter(), '', [])).not.toMatch(/border:|center/)
  expect(pastedHtml(newsletter('<table border="1">'), '', [])).toContain('border:')
  expect(pastedHtml(newsletter('<table>', '<td style="border: solid windowtext 1pt">'), '', [])).toContain('border:')
})

test('leaves out hidden rows and comments of office programs', () => {
  const rows = '<tr><td>Ann</td><td>12</td></tr><tr height=0 style="display:none"><td>Bob</td><td>8</td></tr>'
  expect(pastedHtml(`<table>${rows}</table>`, '', [])).not.toContain('Bob')
  const cell = '<a class="comment-indicator"></a>\n<comment>cheated</comment>\nAnn'
  expect(pastedHtml(`<table><tr><td>${cell}</td><td>7</td></tr></table>`, '', [])).not.toContain('cheated')
  const anchor = '<span class=MsoCommentReference><a class=msocomanchor href="#_msocom_1">[AF1]</a></span>'
  // The selector for comments matches part of the `style` attribute, so it also finds
  // `comment-list` and removes the `hr` along with the comment.
  const comment = '<div style="mso-element:comment-list"><hr><div style="mso-element:comment">Too weak</div></div>'
  expect(pastedHtml(`<p>Good work${anchor}.</p>${comment}`, '', [])).toBe('<p>Good work.</p>')
})

test('keeps emojis that another program shows as images', () => {
  const image = (alt: string) => `<img src="https://web.whatsapp.com/emoji.png" alt="${alt}">`
  expect(pastedHtml(`See you ${image('❤️')}${image('👍🏽')}${image('Photo 1')}`, '', [])).toBe('See you ❤️👍🏽')
})

// Parentheses appear where a part contains more than letters, digits, commas and periods: `x−3`
// gets them below the fraction line, `1` and the exponent `aπ` don't.
test.each([
  [
    '<msup><mi>x</mi><mn>2</mn></msup><mo>+</mo><mfrac><mn>1</mn><mrow><mi>x</mi><mo>−</mo><mn>3</mn></mrow></mfrac>',
    'x²+1/(x−3)',
  ],
  ['<msup><mn>90</mn><mo>∘</mo></msup><msup><mn>2</mn><mrow><mi>a</mi><mi>π</mi></mrow></msup>', '90°2^aπ'],
  [
    '<msqrt><mn>2</mn></msqrt><msub><mi>v</mi><mtext>max</mtext></msub><mi>sin</mi><mo>\u2061</mo><mi>x</mi>',
    '√2vₘₐₓsin x',
  ],
])('a formula on a web page stays correct as text: %s', (formula, text) => {
  // This copy directly follows the MathML, which is how it is recognized and removed. If it
  // stayed, `x2` would appear after the converted formula.
  const shown = '<span class="katex-html" aria-hidden="true"><span>x</span><span>2</span></span>'
  const html = `<span class="katex-mathml"><math><semantics><mrow>${formula}</mrow></semantics></math></span>${shown}`
  expect(pastedHtml(html, '', [])).toBe(`<span>${text}</span>`)
})

test('text that was copied here stays without a color if Safari has added one', () => {
  const added = 'caret-color: #000; color: #000; -webkit-tap-highlight-color: #0006; -webkit-text-stroke-width: 0px'
  const html = `<p data-tavro-copy="" data-pm-slice="1 1 []" style="${added}"><strong>this</strong></p>`
  expect(pastedHtml(html, 'this', [])).toBe('<p><strong>this</strong></p>')
})

test('lists from a page have the same size as its paragraphs, but enlarged words stay large', () => {
  const copied = 'font-size: 13px; -webkit-text-stroke-width: 0px'
  const big = '<span style="font-size: 24px">big</span>'
  // The stroke width on the paragraph marks the styles as computed by a browser. Then all styled
  // elements except inline ones lose their font size, also the `li`, which lacks the mark. The
  // span is inline and keeps its 24px.
  const html = `<p style="${copied}">a ${big}</p><ul style="${copied}"><li style="font-size: 13px">b</li></ul>`
  expect(pastedHtml(html, 'a big\nb', [])).toBe(`<p>a ${big}</p><ul><li>b</li></ul>`)
})

test('a link brings no color or underline that the words typed after it would have, unless it is a button', () => {
  const style = 'color: rgb(17, 85, 204); text-decoration: underline'
  const docs = `<a href="https://tavro.test/"><span style="${style}">form</span></a>`
  const page = `<a href="https://tavro.test/" style="${style}">form</a>`
  // Here the styled elements surround the link. They are treated like the link because their text
  // is the same as its text.
  const around = `<p style="color: rgb(0, 0, 238)"><span style="${style}"><a href="https://tavro.test/">form</a></span></p>`
  const button = page.replace(style, 'background-color: rgb(0, 112, 186); color: rgb(255, 255, 255)')
  expect(pastedHtml(docs, 'form', [])).toBe('<a href="https://tavro.test/"><span>form</span></a>')
  expect(pastedHtml(page, 'form', [])).toBe('<a href="https://tavro.test/">form</a>')
  expect(pastedHtml(around, 'form', [])).toBe('<p><span><a href="https://tavro.test/">form</a></span></p>')
  expect(pastedHtml(button, 'form', [])).toContain('rgb(255, 255, 255)')
  // Signatures skip the removal of link styles, so the chosen color stays.
  expect(pastedHtml(page, 'form', [], true)).toContain('rgb(17, 85, 204)')
})

test('words that a web page separates with styles alone stay separate', () => {
  // `10<b>115</b>` has no space in the plain text either, so the bold part must not be split off.
  const address = '<div class="address"><span>12 Main Street</span><span>10<b>115</b> Berlin</span></div>'
  const total = '<div style="display: flex"><a href="https://tavro.test/">Total</a><span>12 €</span></div>'
  expect(pastedHtml(address + total, '12 Main Street\n10115 Berlin\nTotal\n12 €', [])).toBe(
    '<div><span>12 Main Street</span><br><span>10<b>115</b> Berlin</span><br>' +
      '<a href="https://tavro.test/">Total</a> <span>12 €</span></div>',
  )
})

test('a selection with a hundred thousand empty cells at its end is pasted quickly', () => {
  const start = performance.now()
  // The only cell is replaced by its text. The tabs must not keep it from being recognized.
  expect(pastedHtml('<table><tr><td>Oars</td></tr></table>', `Oars${'\t'.repeat(100_000)}`, [])).toBe('Oars')
  // Work that starts again at each tab would take billions of steps for 100,000 of them and exceed
  // this limit by far.
  expect(performance.now() - start).toBeLessThan(1000)
})
