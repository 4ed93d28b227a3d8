/*
 * Selects each element in turn and sends it a copy event with its own clipboard data, to see who
 * handles the copy.
 */
import { expect, test } from 'vitest'
import { copyWithoutFormatting } from './plain-copies.ts'

test('copies the text of the page without its formatting, but not that of an editor', () => {
  document.body.innerHTML = '<p style="color: white">Hello <b>Mira</b></p><div contenteditable><b>bold</b></div>'
  copyWithoutFormatting()
  const copied = Array.from(document.body.children, (element) => {
    getSelection()!.selectAllChildren(element)
    const clipboardData = new DataTransfer()
    const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true })
    // False means that the handler has called preventDefault and written the plain text. For the
    // editor, it returns before that.
    const isCopiedByBrowser = element.dispatchEvent(event)
    return isCopiedByBrowser ? 'by the browser' : clipboardData.getData('text/plain')
  })
  expect(copied).toEqual(['Hello Mira', 'by the browser'])
})
