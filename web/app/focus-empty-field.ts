/**
 * A ref callback that focuses the field if it is empty. The fields may appear only after the list of servers has
 * loaded, so it leaves the focus alone if the user has moved on.
 */
export function focusEmptyField(field: HTMLInputElement | null): void {
  if (!field || field.value) return
  const { activeElement } = document
  // The dialog focuses the first of these fields when it opens.
  if (field.closest('dialog')?.open === false) field.dataset.autofocus = ''
  else if (activeElement === document.body || activeElement instanceof HTMLDialogElement) field.focus()
}
