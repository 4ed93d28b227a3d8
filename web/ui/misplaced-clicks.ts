/**
 * Ignores the second click of a double click if the first one has opened or closed a dialog, or has hidden what was
 * clicked, such as a message that covers the list. It was meant for the same place, but hits what is there now. On the
 * backdrop, it would close the new dialog immediately.
 */
export function ignoreMisplacedClicks(): void {
  let clicked: Element | null = null
  let clickedDialog: Element | null = null
  let isMisplaced = false

  const stop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const press = (event: MouseEvent) => {
    const element = event.target instanceof Element ? event.target : null
    const dialog = element?.closest('dialog') ?? null
    isMisplaced = event.detail > 1 && (dialog !== clickedDialog || isHidden(clicked))
    // The first field of the new dialog keeps the focus.
    if (isMisplaced) {
      stop(event)
      return
    }
    // What the first click has opened, such as a folder, would be selected as text.
    if (event.detail > 1 && element !== clicked) event.preventDefault()
    clicked = element
    clickedDialog = dialog
  }
  const click = (event: MouseEvent) => {
    const isByKeyboard = event.detail === 0
    if (isMisplaced && !isByKeyboard) stop(event)
  }

  // Earlier than all other listeners.
  window.addEventListener('mousedown', press, true)
  window.addEventListener('click', click, true)
}

/** An element that was removed doesn't count: people quickly archive one message after the other. */
function isHidden(element: Element | null): boolean {
  return element?.isConnected === true && !element.checkVisibility()
}
