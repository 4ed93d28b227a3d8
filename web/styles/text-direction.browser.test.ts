/*
 * Checks that an English line after a Hebrew one still runs from left to right.
 */
import { expect, test } from 'vitest'
import './index.css'

test('each line of a text has the direction of its own language', () => {
  const text = document.body.appendChild(document.createElement('p'))
  text.dir = 'auto'
  text.append('חנה לוי', document.createElement('br'), 'Hello!')
  const line = text.lastChild!
  // Compares "H" with "!". Punctuation follows the direction of its line, so in a right-to-left
  // line the "!" would move to the left of the word.
  const [start, end] = [0, 5].map((position) => {
    const range = new Range()
    range.setStart(line, position)
    range.setEnd(line, position + 1)
    return range.getBoundingClientRect()
  })
  expect(start!.left).toBeLessThan(end!.left)
  text.remove()
})
