/*
 * Sends paste events to a textarea and an input and compares what both contain afterwards. The
 * listener is registered once on the window, so it also serves the fields that are created anew
 * for each case.
 */
import { beforeAll, expect, test } from 'vitest'
import { pasteWithoutControlCharacters } from './pasted-text.ts'

beforeAll(pasteWithoutControlCharacters)

test.each([
  [
    'PowerPoint',
    'Frozen ponds\vDr. Weiß\u0002\r\nHall 2',
    'Frozen ponds\nDr. Weiß\nHall 2',
    'Frozen ponds Dr. Weiß Hall 2',
  ],
  ['Keynote', 'Frozen ponds\u2028Hall 2', 'Frozen ponds\nHall 2', 'Frozen ponds Hall 2'],
  [
    'a long file of Word',
    `${'Tom & <Jo>\n'.repeat(4000)}\fEnd`,
    `${'Tom & <Jo>\n'.repeat(4000)}\nEnd`,
    expect.any(String),
  ],
  ['LibreOffice', 'Jonas\tWeiß\n', undefined, 'Jonas Weiß'],
])('pastes the line breaks and cells of %s as a text or a line', (_, pasted, text, line) => {
  document.body.innerHTML = '<textarea></textarea><input>'
  const values = Array.from(document.querySelectorAll('textarea, input'), (field) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', pasted)
    ;(field as HTMLElement).focus()
    // This is false once the listener has prevented the default. Otherwise the browser would paste
    // by itself, which counts as undefined, as for the tab in a textarea.
    const isPastedByBrowser = field.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
    return isPastedByBrowser ? undefined : (field as HTMLInputElement).value
  })
  expect(values).toEqual([text, line])
})
