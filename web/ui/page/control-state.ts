const CONTROLS = 'button, summary, input[type="checkbox"]'

/** Returns the button, the summary or the checkbox that a press on this element belongs to. */
export function controlOf(element: EventTarget | null): Element | null {
  const closest = element instanceof Element ? element.closest(`label, ${CONTROLS}`) : null
  const control = closest instanceof HTMLLabelElement ? closest.control : closest
  return control?.matches(CONTROLS) ? control : null
}

export function isCheckbox(element: Element | null): element is HTMLInputElement {
  return element instanceof HTMLInputElement && element.type === 'checkbox'
}

/**
 * Describes what the next press does: "Show images" becomes "Hide images". Pass `isToggled` for a checkbox that has just
 * been changed, to get its previous state.
 */
export function stateOf(control: Element | null, isToggled = false): string {
  if (!control) return ''
  const { ariaLabel, ariaExpanded, ariaPressed, textContent } = control
  const isChecked = isCheckbox(control) && control.checked !== isToggled
  return [ariaLabel ?? textContent, ariaExpanded, ariaPressed, control.closest('details')?.open, isChecked].join()
}
