/** Closes all open dialogs like Escape does, except those that are busy. */
export function closeDialogs(): void {
  for (const dialog of document.querySelectorAll('dialog:modal'))
    dialog.dispatchEvent(new Event('cancel', { cancelable: true }))
}
