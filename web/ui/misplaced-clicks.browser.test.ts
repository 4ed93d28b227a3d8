/*
 * Sends synthetic mouse events and checks which of them reach a dialog button that has appeared
 * under the pointer.
 */
import { expect, test, vi } from 'vitest'
import { ignoreMisplacedClicks } from './misplaced-clicks.ts'

test('the second click of a slow double click does not hit the dialog that the first one has opened', () => {
  ignoreMisplacedClicks()
  document.body.innerHTML = '<button>Reply</button><dialog><button>Send</button></dialog>'
  const [reply, send] = document.querySelectorAll('button')
  const sent = vi.fn()
  reply!.onclick = () => document.querySelector('dialog')!.showModal()
  send!.onclick = sent
  const click = (target: Element, clientX: number) => {
    for (const type of ['mousedown', 'click'])
      target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail: 1, clientX }))
  }
  click(reply!, 100)
  // Only 4 px away and almost at once, but now in a dialog that wasn't open at the first click, so
  // press and click are both stopped.
  click(send!, 104)
  expect(sent).not.toHaveBeenCalled()
  // After a canceled "pointerdown" event, there is no "mousedown".
  send!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1, clientX: 160 }))
  expect(sent).toHaveBeenCalledTimes(1)
  // Same place again, but the dialog was already open at the previous click, so this one counts.
  click(send!, 160)
  expect(sent).toHaveBeenCalledTimes(2)
})
