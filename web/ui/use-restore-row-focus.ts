import { type RefObject, useEffect, useRef } from 'react'

/**
 * When an item that was opened from a list is closed or deleted, the focus returns to its row, or to the first one if
 * the row is gone. Rows have their id in `data-scroll-id`.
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
