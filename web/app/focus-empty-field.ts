/**
 * A ref callback that focuses the field if it is empty. The fields may appear only after the list of servers has
 * loaded. Until then, a button next to them may have the focus, so it is only left alone in another field.
 */
export function focusEmptyField(field: HTMLInputElement | null): void {
  if (!field || field.value) return
  // The dialog focuses the first of these fields when it opens.
  if (field.closest('dialog')?.open === false) field.dataset.autofocus = ''
  else if (!document.activeElement?.matches('input, select')) field.focus()
}
