import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { useStore } from '../lib/use-store.ts'
import { listFocusTarget } from '../mail/workspace-focus.ts'
import { useDelayedAnnouncement } from '../ui/use-delayed-announcement.ts'
import { usePreviousFocus } from '../ui/use-previous-focus.ts'
import { useBusy, useWorkspace } from '../workspace/use-workspace.ts'
import { toastCenter, toastPlacement } from './toast-placement.ts'
import './status-toast.css'

const ANCHOR_ELEMENTS = '.app, .list-footer, .appnav, .reader-footer, .reader-pane, .inbox-pane'

/** A short message about the last action, with an undo button if it can be undone. */
export function StatusToast() {
  const { notices } = useWorkspace()
  const { undo, notice, count, anchor, error } = useStore(notices, (state) => state)
  const isBusy = useBusy()
  const element = useRef<HTMLDivElement>(null)
  const { onFocus, restoreFocus } = usePreviousFocus(listFocusTarget)
  // Errors are shown by `PersistentNotice` instead.
  const text = error ? '' : undo?.text || notice
  usePlacement(element, text !== '', anchor === 'nav')
  useDialogNotice(text)
  const isAnnounced = useDelayedAnnouncement(count)

  return (
    <div ref={element} role="status" className={text ? 'toast visible' : 'toast'}>
      {/* A new element, so that screen readers also announce the same text again, as after each "Move to Trash". */}
      <span key={count} aria-hidden={!isAnnounced || undefined}>
        {text}
      </span>
      {text && undo && (
        <button
          type="button"
          title="Undo (Ctrl+Z)"
          aria-keyshortcuts="Control+Z"
          disabled={isBusy}
          // The row that has the focus keeps it or, after a key, gets it back, so that the arrow keys continue there.
          onMouseDown={(event) => event.preventDefault()}
          onFocus={onFocus}
          onClick={(event) => {
            restoreFocus(event)
            undo.run()
          }}
        >
          Undo
        </button>
      )}
    </div>
  )
}

/** Screen readers ignore the page behind a dialog, so the dialog repeats the text for them. */
function useDialogNotice(text: string): void {
  useEffect(() => {
    const notice = [...document.querySelectorAll('dialog:modal > .dialog-notice')].at(-1)
    if (!notice) return
    notice.textContent = text
    return () => {
      notice.textContent = ''
    }
  }, [text])
}

function usePlacement(
  element: RefObject<HTMLElement | null>,
  isVisible: boolean,
  isAnchoredToNavigation: boolean,
): void {
  // Runs after every render, because a new text changes the width.
  useLayoutEffect(() => {
    const toast = element.current
    if (!toast || !isVisible) return
    const updatePosition = () => {
      const { dock, maxWidth, reference, bottom } = toastPlacement(isAnchoredToNavigation)
      toast.dataset.dock = dock
      toast.style.maxWidth = `${maxWidth}px`
      const { offsetWidth, offsetHeight } = toast
      toast.style.left = `${toastCenter(offsetWidth, reference)}px`
      toast.style.bottom = `${bottom(offsetHeight)}px`
    }
    updatePosition()
    const controller = new AbortController()
    const { signal } = controller
    const observer = new ResizeObserver(updatePosition)
    for (const observed of [toast, ...document.querySelectorAll(ANCHOR_ELEMENTS)]) observer.observe(observed)
    window.addEventListener('resize', updatePosition, { signal })
    // The toast only moves when the page itself scrolls, so events of lists inside it aren't captured.
    document.addEventListener('scroll', updatePosition, { signal })
    document.addEventListener('transitionend', updatePosition, { signal })
    return () => {
      controller.abort()
      observer.disconnect()
    }
  })
}
