import { FOCUSABLE } from '../ui/focusable.ts'

/** Keeps Tab inside an element: past the last control comes the first. True when it moved the focus. */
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
