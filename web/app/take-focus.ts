/** The fields come late, after the list of servers; somebody may be elsewhere by then. The first empty one is next. */
export function takeFocus(field: HTMLInputElement | null): void {
  const { activeElement } = document
  const isWaiting = activeElement === document.body || activeElement instanceof HTMLDialogElement
  if (field && isWaiting && !field.value) field.focus()
}
