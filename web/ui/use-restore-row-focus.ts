import { type RefObject, useEffect, useRef } from 'react'

/**
 * When what a row has opened closes or is deleted, the keyboard goes on in the list: at that row as long as it is there.
 * Rows have their ids as `data-scroll-id`.
 */
export function useRestoreRowFocus(list: RefObject<HTMLElement | null>, openId: string | undefined): void {
  const last = useRef(openId)
  useEffect(() => {
    const closed = last.current
    last.current = openId
    if (openId || !closed || document.activeElement !== document.body) return
    const row = list.current?.querySelector<HTMLElement>(`[data-scroll-id="${CSS.escape(closed)}"]`)
    ;(row ?? list.current?.querySelector<HTMLElement>('[data-scroll-id]'))?.focus({ preventScroll: true })
  }, [openId, list])
}
