import { type RefObject, useEffect, useRef } from 'react'
import { useSection } from '../workspace/use-workspace.ts'

/**
 * Returns the ref for the button of the current section. The button gets the focus if another mailbox has replaced the
 * page, as if somebody had just pressed it. In the mail section, the list gets it.
 */
export function useSectionFocus(): RefObject<HTMLButtonElement | null> {
  const section = useSection()
  const button = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the page is new
  useEffect(() => {
    const isFocusLost = document.activeElement === document.body && !document.querySelector('dialog[open]')
    if (section !== 'mail' && isFocusLost) button.current?.focus({ preventScroll: true })
  }, [])
  return button
}
