import { type RefObject, useEffect } from 'react'

/**
 * In a low window, the whole dialog scrolls, including its title, and otherwise only its body. Keeps the position when
 * that changes, such as each time the keyboard of a phone appears or disappears.
 */
export function useDialogScroll(element: RefObject<HTMLDialogElement | null>): void {
  useEffect(() => {
    const dialog = element.current!
    const end = new AbortController()
    const { signal } = end
    const part = (name: string) => dialog.querySelector<HTMLElement>(`.dialog-${name}`)
    const headHeight = () => part('head')?.offsetHeight ?? 0
    /** How much of the body is above the visible area. */
    let top = 0
    const remember = () => {
      top = Math.max(0, part('body')?.scrollTop ?? 0, dialog.scrollTop - headHeight())
    }
    const restore = () => {
      if (top === 0) return
      part('body')?.scrollTo({ top })
      dialog.scrollTop = top + headHeight()
    }
    dialog.addEventListener('scroll', remember, { capture: true, passive: true, signal })
    window.addEventListener('resize', restore, { signal })
    return () => end.abort()
  }, [element])
}
