import { controlOf } from './control-state.ts'

const TOGGLES = '[type="checkbox"], [type="radio"]'
/** A shaking hand moves the mouse this far during a click. */
const CLICK_PX = 15

/** Whether the mouse was moved so little that people may have wanted to click. */
export function isUnsteadyClick(press: MouseEvent, { clientX, clientY }: MouseEvent): boolean {
  return Math.hypot(clientX - press.clientX, clientY - press.clientY) < CLICK_PX
}

/** Lets people click while the mouse moves a little. */
export function acceptUnsteadyClicks(): void {
  let press: PointerEvent | undefined
  let textDrag: DragEvent | undefined

  const pointerDown = (event: PointerEvent) => {
    press = event
  }
  const click = (event: MouseEvent) => {
    const { target, detail } = event
    const pressed = press && clickableOf(press.target)
    const isByKeyboard = detail === 0
    if (!press || !pressed || isByKeyboard || !isUnsteadyClick(press, event)) return
    // Browsers report the click for the element that surrounds both places. If that is the name of a checkbox, Chromium
    // doesn't always change it.
    const isAround = target instanceof Element && target !== pressed && target.contains(pressed)
    const isOnName = isAround && clickableOf(target) === pressed && press.target !== pressed
    if (!isAround || isOnName) return
    // On slow connections, the dialog that the first click of a double click opens can appear during the second one.
    const released = document.elementFromPoint(event.clientX, event.clientY)
    if (released?.closest('dialog') !== pressed.closest('dialog')) return
    event.preventDefault()
    event.stopImmediatePropagation()
    pressed.dispatchEvent(new MouseEvent('click', event))
  }

  // Otherwise, a click that ends just outside a star or a checkbox opens the message around it.
  window.addEventListener('pointerdown', pointerDown, true)
  window.addEventListener('click', click, true)
  // Otherwise, Chromium selects the name of a checkbox instead, and Firefox ignores the click.
  window.addEventListener('mousedown', (event) => {
    const control = event.target instanceof Element ? event.target.closest('label')?.control : null
    if (control?.matches(TOGGLES) && event.target !== control) event.preventDefault()
  })
  // Otherwise, a button whose text is selected is dragged instead, and can't be clicked again until the selection ends.
  window.addEventListener('dragstart', (event) => {
    const element = event.composedPath().find((target) => target instanceof Element)
    if (clickableOf(element ?? null)) event.preventDefault()
    const isText = !(event.target instanceof HTMLElement && event.target.draggable)
    textDrag = isText && !event.defaultPrevented ? event : undefined
  })
  // Otherwise, selected text is dropped on itself and stays selected, and the next letter would replace all of it.
  const drop = (event: DragEvent) => {
    if (!textDrag || !isUnsteadyClick(textDrag, event)) return
    event.preventDefault()
    event.stopPropagation()
  }
  const dragEnd = (event: DragEvent) => {
    if (textDrag && isUnsteadyClick(textDrag, event)) moveCaret(event)
    textDrag = undefined
  }
  window.addEventListener('drop', drop, true)
  window.addEventListener('dragend', dragEnd)
}

function clickableOf(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null
  return controlOf(target) ?? target.closest('.message-row, [role="option"]')
}

function moveCaret({ clientX, clientY }: MouseEvent): void {
  // Safari has this function since version 26.
  const position = document.caretPositionFromPoint?.(clientX, clientY)
  if (!position) return
  const { offsetNode, offset } = position
  const isField = offsetNode instanceof HTMLTextAreaElement || offsetNode instanceof HTMLInputElement
  if (!isField) getSelection()?.collapse(offsetNode, offset)
  // Scripts can't change the selection of numbers and email addresses.
  else if (offsetNode.selectionStart !== null) offsetNode.setSelectionRange(offset, offset)
}
