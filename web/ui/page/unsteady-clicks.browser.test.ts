import { expect, test } from 'vitest'
import { acceptUnsteadyClicks } from './unsteady-clicks.ts'

test('a file can be dropped on a number after a click into it while the mouse moved a little', () => {
  acceptUnsteadyClicks()
  document.body.innerHTML = '<input type="number" value="3">'
  const field = document.querySelector('input')!
  const { x, y } = field.getBoundingClientRect()
  const drag = (type: string) =>
    field.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, clientX: x + 8, clientY: y + 8 }))
  drag('dragstart')
  drag('dragend')
  expect(drag('drop')).toBe(true)
})
