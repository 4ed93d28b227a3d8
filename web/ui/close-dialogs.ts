/** Asks every open dialog to close, as Escape does. One that is busy stays. */
export function closeDialogs(): void {
  for (const dialog of document.querySelectorAll('dialog:modal'))
    dialog.dispatchEvent(new Event('cancel', { cancelable: true }))
}
