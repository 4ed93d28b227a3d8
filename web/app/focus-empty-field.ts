/**
 * A ref callback that focuses the field if it is empty. The fields appear only after the list of servers has loaded, so
 * it leaves the focus alone if the user has moved on.
 */
export function focusEmptyField(field: HTMLInputElement | null): void {
  const { activeElement } = document
  const hasNoFocus = activeElement === document.body || activeElement instanceof HTMLDialogElement
  if (field && hasNoFocus && !field.value) field.focus()
}
