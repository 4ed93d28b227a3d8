import { type RefObject, useLayoutEffect } from 'react'

/**
 * Removes the caret of a screen reader together with the element that it is in. Otherwise, Firefox moves it to the end of
 * the pane, and Orca reads on from there, instead of at the next message or contact.
 */
export function useCaretRemoval(root: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = root.current!
    return () => {
      const selection = getSelection()
      if (selection && element.contains(selection.anchorNode)) selection.removeAllRanges()
    }
  }, [root])
}
