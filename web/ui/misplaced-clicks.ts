/**
 * Ignores the second click of a double click if the first one has opened or closed a dialog. It was meant for the same
 * button, but hits what is there now. On the backdrop, it would close the new dialog immediately.
 */
export function ignoreMisplacedClicks(): void {
  let clickedDialog: Element | null = null
  let isMisplaced = false

  const stop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const press = (event: MouseEvent) => {
    const dialog = event.target instanceof Element ? event.target.closest('dialog') : null
    isMisplaced = event.detail > 1 && dialog !== clickedDialog
    // The first field of the new dialog keeps the focus.
    if (isMisplaced) stop(event)
    else clickedDialog = dialog
  }
  const click = (event: MouseEvent) => {
    const isByKeyboard = event.detail === 0
    if (isMisplaced && !isByKeyboard) stop(event)
  }

  // Earlier than all other listeners.
  window.addEventListener('mousedown', press, true)
  window.addEventListener('click', click, true)
}
