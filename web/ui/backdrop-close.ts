/** True when the pointer is beside the dialog, on its backdrop. */
function isOutsideDialogBox(dialog: HTMLDialogElement, { clientX, clientY }: MouseEvent): boolean {
  const box = dialog.getBoundingClientRect()
  return clientX < box.left || clientX > box.right || clientY < box.top || clientY > box.bottom
}

/**
 * A click beside any modal dialog asks it to close, as Escape does. Both the press and the release must be on the
 * backdrop: text selected past the dialog's edge is no wish to leave.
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
