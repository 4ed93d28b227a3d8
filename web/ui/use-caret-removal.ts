import { type RefObject, useLayoutEffect } from 'react'

/**
 * Removes the caret of a screen reader together with the text that it is in. Otherwise, Firefox moves it to the end of
 * the next message or contact, and Orca skips what is before it.
 */
export function useCaretRemoval(text: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = text.current!
    return () => {
      const selection = getSelection()
      if (selection && element.contains(selection.anchorNode)) selection.removeAllRanges()
    }
  }, [text])
}
