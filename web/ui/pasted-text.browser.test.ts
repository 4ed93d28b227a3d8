import { expect, test } from 'vitest'
import { pasteWithoutControlCharacters } from './pasted-text.ts'

test('pastes the line breaks of PowerPoint and Keynote as ordinary ones, or as spaces if there is only one line', () => {
  document.body.innerHTML = '<textarea></textarea><input>'
  pasteWithoutControlCharacters()
  const values = Array.from(document.querySelectorAll('textarea, input'), (field) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'Frozen ponds\vDr. Weiß\u0002\r\nHall 2\u20289:00')
    ;(field as HTMLElement).focus()
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    return (field as HTMLInputElement).value
  })
  expect(values).toEqual(['Frozen ponds\nDr. Weiß\nHall 2\n9:00', 'Frozen ponds Dr. Weiß Hall 2 9:00'])
})
