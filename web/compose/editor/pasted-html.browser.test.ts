import { expect, test } from 'vitest'
import { pastedHtml } from './pasted-html.ts'

test('text that another program has crossed out stays so', () => {
  expect(pastedHtml('at <strike>10:00</strike> <del>11:00</del>', '', [])).toBe('at <s>10:00</s> <s>11:00</s>')
})

test('centered lines stay separate', () => {
  expect(pastedHtml('<center>Hotel</center><center>Street</center>', '', [])).toBe('<div>Hotel</div><div>Street</div>')
})

test('restores the ordinary spaces that Safari has replaced', () => {
  const html = 'see<span class="Apple-converted-space">&nbsp;</span><b>this</b>'
  expect(pastedHtml(html, 'see this', [])).toBe('see <b>this</b>')
})

test('prices in a table that was copied from a message stay on the right', () => {
  const table = '<table><tr><td>Bus</td><td style="text-align: -webkit-right">8 €</td></tr></table>'
  expect(pastedHtml(table, '', [])).toContain('text-align: right">8 €')
})

test('leaves out hidden rows and comments of office programs', () => {
  const rows = '<tr><td>Ann</td><td>12</td></tr><tr height=0 style="display:none"><td>Bob</td><td>8</td></tr>'
  expect(pastedHtml(`<table>${rows}</table>`, '', [])).not.toContain('Bob')
  const cell = '<a class="comment-indicator"></a>\n<comment>cheated</comment>\nAnn'
  expect(pastedHtml(`<table><tr><td>${cell}</td><td>7</td></tr></table>`, '', [])).not.toContain('cheated')
  const anchor = '<span class=MsoCommentReference><a class=msocomanchor href="#_msocom_1">[AF1]</a></span>'
  const comment = '<div style="mso-element:comment-list"><hr><div style="mso-element:comment">Too weak</div></div>'
  expect(pastedHtml(`<p>Good work${anchor}.</p>${comment}`, '', [])).toBe('<p>Good work.</p>')
})

test('keeps emojis that another program shows as images', () => {
  const image = (alt: string) => `<img src="https://web.whatsapp.com/emoji.png" alt="${alt}">`
  expect(pastedHtml(`See you ${image('❤️')}${image('👍🏽')}${image('Photo 1')}`, '', [])).toBe('See you ❤️👍🏽')
})

test('text that was copied here stays without a color if Safari has added one', () => {
  const added = 'caret-color: #000; color: #000; -webkit-tap-highlight-color: #0006; -webkit-text-stroke-width: 0px'
  const html = `<p data-tavro-copy="" data-pm-slice="1 1 []" style="${added}"><strong>this</strong></p>`
  expect(pastedHtml(html, 'this', [])).toBe('<p><strong>this</strong></p>')
})

test('lists from a page have the same size as its paragraphs, but enlarged words stay large', () => {
  const copied = 'font-size: 13px; -webkit-text-stroke-width: 0px'
  const big = '<span style="font-size: 24px">big</span>'
  const html = `<p style="${copied}">a ${big}</p><ul style="${copied}"><li style="font-size: 13px">b</li></ul>`
  expect(pastedHtml(html, 'a big\nb', [])).toBe(`<p>a ${big}</p><ul><li>b</li></ul>`)
})
