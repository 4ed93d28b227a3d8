import { type RefObject, useEffect, useRef } from 'react'
import { isFocusLost } from '../mail/workspace-focus.ts'
import { useSection } from '../workspace/use-workspace.ts'

/**
 * Returns the ref for the button of the current section. The button gets the focus if another mailbox has replaced the
 * page, or if something else than this button has opened the section, such as a reminder. In the mail section, the list
 * gets it.
 */
export function useSectionFocus(): RefObject<HTMLButtonElement | null> {
  const section = useSection()
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (section !== 'mail' && isFocusLost() && !document.querySelector('dialog[open]'))
      button.current?.focus({ preventScroll: true })
  }, [section])
  return button
}
