import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useId, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { useHeldWork } from './held-work.ts'
import { IconButton } from './IconButton.tsx'

interface DialogProps {
  title: ReactNode
  /** Names the close button: "Close export". */
  closeLabel: string
  /** Asked for by the close button, Escape and a click beside the dialog; never while `busy`. */
  onClose(): void
  busy?: boolean
  /** Something would be lost: the browser asks before the page is left. */
  holdsWork?: boolean
  className?: string
  /** Buttons at the end: the main one last. */
  footer?: ReactNode
  children: ReactNode
}

/** A modal dialog. The element marked `data-autofocus` takes the focus, else the dialog itself does. */
export function Dialog(props: DialogProps) {
  const { title, closeLabel, onClose, busy = false, holdsWork = false, className = '', footer, children } = props
  const element = useRef<HTMLDialogElement>(null)
  const titleId = useId()
  useModal(element)
  useHeldWork(holdsWork)

  const close = () => {
    if (!busy) onClose()
  }
  const cancel = (event: SyntheticEvent) => {
    // A file field inside sends a "cancel" of its own when nothing was chosen.
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    close()
  }
  const closed = ({ currentTarget: dialog }: SyntheticEvent<HTMLDialogElement>) => {
    // With the focus nowhere (a button that is disabled while busy loses it) the browser closes it at the second Escape.
    if (dialog.open) return
    if (busy) dialog.showModal()
    else onClose()
  }
  const keyDown = (event: KeyboardEvent<HTMLDialogElement>) => {
    // React hands on the keys of dialogs that were opened from this one, too.
    if (event.key !== 'Escape' || !event.currentTarget.contains(event.target as Node)) return
    if (event.defaultPrevented || event.nativeEvent.isComposing) return
    // The browser lets a dialog refuse one Escape; the second would close it without asking.
    event.preventDefault()
    close()
  }

  // In the body, because a dialog inside a section that gets hidden would block the page unseen.
  return createPortal(
    <dialog
      ref={element}
      className={`dialog ${className}`.trimEnd()}
      aria-labelledby={titleId}
      aria-busy={busy}
      tabIndex={-1}
      onCancel={cancel}
      onClose={closed}
      onKeyDown={keyDown}
    >
      <header className="dialog-head">
        <h2 id={titleId}>{title}</h2>
        <IconButton name="x" label={closeLabel} className="dialog-close" disabled={busy} onClick={close} />
      </header>
      <div className="dialog-body scroller">{children}</div>
      {footer && <footer className="dialog-foot">{footer}</footer>}
    </dialog>,
    document.body,
  )
}

function useModal(element: { current: HTMLDialogElement | null }): void {
  useLayoutEffect(() => {
    const dialog = element.current!
    const before = document.activeElement
    dialog.showModal()
    const first = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog
    first.focus({ preventScroll: true })
    return () => {
      dialog.close()
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    }
  }, [element])
}
