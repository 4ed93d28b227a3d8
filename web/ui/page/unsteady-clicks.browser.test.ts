/*
 * Sends the events of a press and its release separately, because the code under test compares the
 * two places and elements. A click is only redirected to the pressed control if it ends less than
 * 15 px away, and if its `detail` isn't 0, which stands for the keyboard.
 */
import { expect, test, vi } from 'vitest'
import { acceptUnsteadyClicks } from './unsteady-clicks.ts'

acceptUnsteadyClicks()

test('a click that ends just outside a checkbox changes it instead of opening its row', () => {
  document.body.innerHTML = '<div style="padding: 40px"><input type="checkbox"></div>'
  const [row, checkbox] = [document.querySelector('div')!, document.querySelector('input')!]
  const open = vi.fn()
  row.onclick = ({ target }) => target === row && open()
  const { x, y } = checkbox.getBoundingClientRect()
  // The click goes to the row, as in browsers when a press begins on the checkbox and ends beside
  // it.
  const press = (clientX: number) => {
    checkbox.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX: x + 5, clientY: y + 5 }))
    row.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1, clientX, clientY: y + 5 }))
  }
  // From x + 5 to x - 5 are 10 px, so the checkbox gets the click. The row sees it bubble, but
  // with another target.
  press(x - 5)
  expect([checkbox.checked, open.mock.calls.length]).toEqual([true, 0])
  // People leave a button on purpose if they don't want to press it after all.
  press(x - 30)
  // This time, the mouse moved 35 px, so the row keeps its click and the checkbox stays as the
  // first press left it.
  expect([checkbox.checked, open.mock.calls.length]).toEqual([true, 1])
})

test('a click that ends on a dialog that has just opened does not press the button below it again', () => {
  document.body.innerHTML = '<main><button>Compose</button><dialog></dialog></main>'
  const [compose, dialog] = [document.querySelector('button')!, document.querySelector('dialog')!]
  const press = vi.fn()
  compose.onclick = press
  const { x, y } = compose.getBoundingClientRect()
  const place = { bubbles: true, clientX: x + 5, clientY: y + 5 }
  compose.dispatchEvent(new PointerEvent('pointerdown', place))
  dialog.showModal()
  // The place is the same as that of the press, and `main` surrounds the button, so the click
  // would be redirected. Only the dialog, which is now the topmost element there, prevents that.
  document.querySelector('main')!.dispatchEvent(new MouseEvent('click', { ...place, detail: 1 }))
  expect(press).not.toHaveBeenCalled()
})

test('a click that ends on the name of a checkbox changes it once', () => {
  document.body.innerHTML = '<label><input type="checkbox"> All day</label>'
  const [label, checkbox] = [document.querySelector('label')!, document.querySelector('input')!]
  // Sometimes, Chromium doesn't change the checkbox itself.
  label.onclick = (event) => {
    if (event.target === label) event.preventDefault()
  }
  checkbox.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  // The press began on the checkbox itself, so the click is sent to it. The click on the label has
  // to be cancelled as well, or it could switch the checkbox off again.
  label.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
  expect(checkbox.checked).toBe(true)
})

test('a file can be dropped on a number after a click into it while the mouse moved a little', () => {
  document.body.innerHTML = '<input type="number" value="3">'
  const field = document.querySelector('input')!
  const { x, y } = field.getBoundingClientRect()
  const drag = (type: string) =>
    field.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, clientX: x + 8, clientY: y + 8 }))
  drag('dragstart')
  // The selectionStart of a number field is null, and setSelectionRange would throw. The
  // remembered drag is cleared after that call, so it would remain, and the drop at the same place
  // would be cancelled.
  drag('dragend')
  expect(drag('drop')).toBe(true)
})
