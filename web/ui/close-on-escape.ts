import type { KeyboardEvent } from 'react'

/** Closes the details of an item, except if the key belongs to a field, a menu or a dialog. */
export function closeOnEscape(event: KeyboardEvent, close: () => void): void {
  const target = event.target as Element
  // React also passes on events from dialogs, which aren't inside this element.
  if (event.key !== 'Escape' || event.defaultPrevented || !event.currentTarget.contains(target)) return
  if (!target.matches('input, select')) close()
}
