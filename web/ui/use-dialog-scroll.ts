import { type KeyboardEvent, type RefObject, useEffect } from 'react'

/** How far these keys scroll, as a share of the visible height. */
const SCROLL_KEYS: Record<string, number> = { ArrowDown: 0.1, ArrowUp: -0.1, PageDown: 0.9, PageUp: -0.9 }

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

/**
 * Scrolls the body while the dialog itself or a button around the body has the focus. Browsers would only do that after
 * Tab has moved the focus into the body, and in Safari it can't go there if the body contains nothing but text.
 */
export function scrollByKey({ key, target, currentTarget: dialog }: KeyboardEvent<HTMLDialogElement>): void {
  const share = SCROLL_KEYS[key]
  const body = dialog.querySelector('.dialog-body')
  const element = target as Element
  if (!share || !body || body.contains(element) || !element.matches('dialog, button')) return
  body.scrollBy(0, share * body.clientHeight)
}
