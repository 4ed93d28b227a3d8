import { FOCUSABLE } from '../ui/focusable.ts'

/** Keeps Tab within an element by wrapping around at its first and last control. Returns true if it moved the focus. */
export function cycleFocus(element: HTMLElement, backwards: boolean): boolean {
  const controls = [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (control) => control.getClientRects().length > 0 && !control.closest('details:not([open]) > :not(summary)'),
  )
  const [first, last] = [controls[0], controls.at(-1)]
  const [edge, next] = backwards ? [first, last] : [last, first]
  if (!next || (document.activeElement !== edge && element.contains(document.activeElement))) return false
  next.focus()
  return true
}
