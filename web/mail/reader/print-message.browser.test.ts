/*
 * Checks the print copy of a message in a real browser, since column widths, line breaks and focus
 * need actual layout. The first tests parse the output of buildPrintDocument, the table test loads
 * it into a frame and measures it, and the last one goes through printMessage as a whole.
 */
import { expect, test } from 'vitest'
import { buildMessageDocument } from '../../safe-html/message-document.ts'
import { testMessage } from '../test-mail.ts'
import { buildPrintDocument, fitTableColumns, printMessage } from './print-message.ts'

test("prints the displayed document with a header that can't inject HTML", () => {
  const message = testMessage({ subject: '<img src=x onerror=x()>' })
  const shown = buildMessageDocument('<img src="https://a.invalid/a.png"><p>Hello</p>', new Map(), true)
  const print = new DOMParser().parseFromString(buildPrintDocument(message, shown), 'text/html')
  expect(print.querySelector('h1')!.textContent).toBe(message.subject)
  // A single image also proves that the one in the subject stayed text.
  expect([...print.images].map((image) => [image.src, image.getAttribute('loading')])).toEqual([
    ['https://a.invalid/a.png', null],
  ])
  expect(print.querySelector('[http-equiv]')!.outerHTML).toContain("script-src 'none'")
  expect(print.body.lastElementChild!.outerHTML).toBe('<p>Hello</p>')
})

test('prints messages in plain text', () => {
  const print = buildPrintDocument(testMessage({ body: ['a < b', 'שלום!\n\nc\n'] }))
  const { body } = new DOMParser().parseFromString(print, 'text/html')
  expect([...body.querySelectorAll('.tavro-plain')].map((text) => text.textContent)).toEqual(['a < b', 'שלום!c'])
  // One line comes from the first text and three from the second: the Hebrew word, the blank line
  // and "c". The final line break adds none.
  expect(body.querySelectorAll('[dir="auto"]')).toHaveLength(4)
})

test('prints tables without breaking words, unless they would be wider than the paper', async () => {
  const print = async (text: string, columns: number) => {
    const cell = `<td nowrap valign="bottom" style="width: 30pt">${text}</td>`
    const cells = `<td>Rent until June, then a new contract</td>${cell.repeat(columns)}`
    const shown = buildMessageDocument(`<table><tr>${cells}</tr><tr>${cells}</tr></table>`, new Map(), true)
    const frame = document.createElement('iframe')
    // The same width as the frame in printMessage: 210 mm of A4 paper minus two margins of 16 mm.
    frame.style.width = '178mm'
    frame.srcdoc = buildPrintDocument(testMessage(), shown)
    const loaded = new Promise((resolve) => frame.addEventListener('load', resolve))
    document.body.append(frame)
    await loaded
    const page = frame.contentDocument!
    fitTableColumns(page)
    const lines = new Range()
    lines.selectNodeContents(page.querySelector('td:last-child')!)
    // A range has one rectangle per line of text. Wrapping between words gives at most as many
    // lines as there are words, so "€ 11.137,50" may take two, and a third would mean a broken
    // word.
    const hasBrokenWords = lines.getClientRects().length > text.split(' ').length
    return { hasBrokenWords, isCutOff: page.documentElement.scrollWidth > frame.clientWidth }
  }
  expect(await print('Mathematik', 5)).toEqual({ hasBrokenWords: false, isCutOff: false })
  expect(await print('€ 11.137,50', 7)).toEqual({ hasBrokenWords: false, isCutOff: false })
  expect(await print('Mathematik', 20)).toEqual({ hasBrokenWords: true, isCutOff: false })
})

test('returns the focus after printing', async () => {
  const row = document.createElement('button')
  document.body.append(row)
  row.focus()
  printMessage(testMessage())
  const frame = document.querySelector<HTMLIFrameElement>('iframe[data-tavro-print]')!
  // The frame loads after printMessage has returned, so its focus has to be awaited. By then, the
  // listener for "afterprint" is in place, because it is added before the focus moves.
  await expect.poll(() => document.activeElement).toBe(frame)
  frame.contentWindow!.dispatchEvent(new Event('afterprint'))
  expect(document.activeElement).toBe(row)
})
