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
    return markBusy(button.current?.closest('nav'))
  }, [section])
  return button
}

/** Orca looks for headings and buttons in the section before, until an element around the focus was busy. */
function markBusy(navigation: HTMLElement | null | undefined): (() => void) | undefined {
  if (!navigation) return
  navigation.ariaBusy = 'true'
  const timer = setTimeout(() => {
    navigation.ariaBusy = null
  }, 100)
  return () => clearTimeout(timer)
}
