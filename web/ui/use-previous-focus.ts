import { type FocusEvent, type MouseEvent, useRef } from 'react'
import { focusReturnTarget } from './focus-return-target.ts'

/**
 * For a button outside of the page's content that disappears when it is pressed. `restoreFocus` returns the focus to
 * where it was before the button had it, so that the keyboard continues there.
 */
export function usePreviousFocus(findAlternative: () => HTMLElement | null = () => null) {
  const findPrevious = useRef(focusReturnTarget(null))
  return {
    onFocus({ relatedTarget }: FocusEvent): void {
      findPrevious.current = focusReturnTarget(relatedTarget)
    },
    restoreFocus({ currentTarget }: MouseEvent): void {
      if (document.activeElement !== currentTarget) return
      const target = findPrevious.current() ?? findAlternative()
      target?.focus({ preventScroll: true })
    },
  }
}
