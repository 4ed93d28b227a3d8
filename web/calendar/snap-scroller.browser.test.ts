/*
 * Drives a real `SnapScroller` with synthetic presses and scroll positions, to tell scrolling by
 * the user from scrolling by the page. The same press and scroll happen twice: first as part of a
 * double click, then on their own.
 */
import { expect, test, vi } from 'vitest'
import { ignoreMisplacedClicks } from '../ui/page/misplaced-clicks.ts'
import { SnapScroller } from './snap-scroller.ts'

ignoreMisplacedClicks()

test('the second click of a double click on "Save event" does not show another week if it hits the scrollbar', async () => {
  document.body.innerHTML = `
    <div id="weeks" style="width: 100px; overflow: scroll"><p style="width: 300px">Weeks</p></div>
    <dialog><button>Save event</button></dialog>`
  const [weeks, dialog] = [document.querySelector<HTMLElement>('#weeks')!, document.querySelector('dialog')!]
  const showWeek = vi.fn()
  new SnapScroller({ axis: 'x', visibleSteps: 1, hiddenSteps: 1, onSettle: showWeek }).attach(weeks)
  // With one hidden step of 100 pixels before the visible one, the middle is at 100.
  await expect.poll(() => weeks.scrollLeft).toBe(100)
  dialog.showModal()
  dialog.onclick = () => dialog.close()
  const press = (element: Element) => {
    for (const type of ['pointerdown', 'mousedown'])
      element.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true }))
  }
  const save = dialog.querySelector('button')!
  press(save)
  save.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  press(weeks)
  // One step past the middle. The scroller has noticed no user, so it centers again without
  // calling `onSettle`.
  weeks.scrollLeft = 200
  await expect.poll(() => weeks.scrollLeft).toBe(100)
  expect(showWeek).not.toHaveBeenCalled()
  // After any key, a press is no longer the second one of a double click.
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Shift' }))
  press(weeks)
  weeks.scrollLeft = 200
  // This time the press counts, and the offset is 200 / 100 - 1 = 1.
  await expect.poll(() => showWeek.mock.calls).toEqual([[1]])
})
