import { isTouchScreen } from '../lib/touch-screen.ts'

export const FOCUSABLE =
  ':is(:is(button, input, select, textarea):enabled, summary, [href], [tabindex]:not([tabindex="-1"], :disabled)):not([aria-disabled="true"])'

/** Where people write. */
export const TEXT_FIELD = 'input, textarea, [contenteditable="true"]'

/** Returns the element itself if it is focusable, otherwise the first focusable element inside it. */
export function focusableIn(element: Element): HTMLElement | null {
  const controls = element.matches(FOCUSABLE) ? [element] : [...element.querySelectorAll(FOCUSABLE)]
  return controls.find((control): control is HTMLElement => control.checkVisibility()) ?? null
}

/**
 * Whether the keyboard of a phone would cover the page again, for example after a quick reply was sent. In a dialog, such
 * as the composer, people go on writing.
 */
export function opensKeyboard(target: HTMLElement): boolean {
  return isTouchScreen() && target.matches('input, textarea') && !target.closest('dialog')
}
