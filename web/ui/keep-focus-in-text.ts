import type { MouseEvent } from 'react'

/** What people press on purpose. They may want to copy an error, or the name of a file, which is a `strong` element. */
const TARGETS =
  'input, select, textarea, label, button:enabled, summary, a, [contenteditable="true"], [role="alert"], strong'

/**
 * Keeps the focus in a text when people press something beside the controls, such as the gap between two buttons.
 * Otherwise, what they type next would be shortcuts.
 */
export function keepFocusInText(event: MouseEvent): void {
  const isTarget = event.target instanceof Element && event.target.closest(TARGETS)
  if (!isTarget) event.preventDefault()
}
