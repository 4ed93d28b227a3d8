/** Whether the pointer is outside the dialog, on its backdrop. */
function isOutsideDialogBox(dialog: HTMLDialogElement, { clientX, clientY }: MouseEvent): boolean {
  const box = dialog.getBoundingClientRect()
  return clientX < box.left || clientX > box.right || clientY < box.top || clientY > box.bottom
}

/**
 * Makes clicks on the backdrop close a modal dialog, like Escape does. Both mouse down and mouse up must be on the
 * backdrop, so that selecting text past the edge of the dialog doesn't close it.
 */
export function enableBackdropClose(page: Document = document): () => void {
  let pressed: HTMLDialogElement | null = null

  const press = (event: MouseEvent) => {
    pressed = event.button === 0 ? backdropOf(event) : null
  }
  const release = (event: MouseEvent) => {
    const dialog = pressed
    pressed = null
    if (!dialog || backdropOf(event) !== dialog || dialog.dataset.backdropClose === 'off') return
    if (dialog.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close()
  }

  page.addEventListener('mousedown', press, true)
  page.addEventListener('click', release, true)
  return () => {
    page.removeEventListener('mousedown', press, true)
    page.removeEventListener('click', release, true)
  }
}

function backdropOf(event: MouseEvent): HTMLDialogElement | null {
  const target = event.target
  if (!(target instanceof HTMLDialogElement) || !target.matches(':modal')) return null
  return isOutsideDialogBox(target, event) ? target : null
}
