import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useStore } from '../lib/use-store.ts'
import { rowToFocus } from '../mail/workspace-focus.ts'
import { useRestoreFocus } from '../ui/use-restore-focus.ts'
import { useBusy, useWorkspace } from '../workspace/use-workspace.ts'
import { toastCentre, toastPlacement } from './toast-placement.ts'
import './status-toast.css'

const NEIGHBOURS = '.app, .list-footer, .appnav, .reader-footer, .reader-pane, .inbox-pane'

/** The page's one short message: what was just done, and the way back while there is one. */
export function StatusToast() {
  const { notices } = useWorkspace()
  const { undo, notice, anchor, error: failure } = useStore(notices, (state) => state)
  const busy = useBusy()
  const element = useRef<HTMLDivElement>(null)
  // A failed change has a banner of its own, which has the word then.
  const text = failure ? '' : undo?.text || notice
  usePlacement(element, text !== '', anchor === 'nav')
  useRestoreFocus(element, busy, () => rowToFocus)

  return (
    <div ref={element} role="status" className={text ? 'toast visible' : 'toast'}>
      <span>{text}</span>
      {text && undo && (
        <button type="button" title="Undo (Ctrl+Z)" aria-keyshortcuts="Control+Z" disabled={busy} onClick={undo.run}>
          Undo
        </button>
      )}
    </div>
  )
}

function usePlacement(element: RefObject<HTMLElement | null>, shown: boolean, anchoredToNavigation: boolean): void {
  // After every render: a new text has a new width.
  useLayoutEffect(() => {
    const toast = element.current
    if (!toast || !shown) return
    const place = () => {
      const { dock, maxWidth, reference, bottom } = toastPlacement(anchoredToNavigation)
      toast.dataset.dock = dock
      toast.style.maxWidth = `${maxWidth}px`
      const { offsetWidth, offsetHeight } = toast
      toast.style.left = `${toastCentre(offsetWidth, reference)}px`
      toast.style.bottom = `${bottom(offsetHeight)}px`
    }
    place()
    const end = new AbortController()
    const { signal } = end
    const observer = new ResizeObserver(place)
    for (const watched of [toast, ...document.querySelectorAll(NEIGHBOURS)]) observer.observe(watched)
    window.addEventListener('resize', place, { signal })
    // Only the page itself moves what the toast stands on, not a list that scrolls inside it.
    document.addEventListener('scroll', place, { signal })
    document.addEventListener('transitionend', place, { signal })
    return () => {
      end.abort()
      observer.disconnect()
    }
  })
}
