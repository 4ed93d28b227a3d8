import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { isComposing } from '../lib/is-composing.ts'
import { focusReturnTarget } from './focusable.ts'
import { useCloseLayerOnBack } from './use-close-on-back.ts'
import { useFocusNeighbor } from './use-focus-neighbor.ts'
import { useRestoreFocus } from './use-restore-focus.ts'
import './dialog.css'

interface ModalProps {
  /** The id of the heading that names it. */
  labelledBy: string
  /** Asked for by Escape, a click beside it and the Back of a phone; never while `busy`. Without it there is nothing to go back to. */
  onClose?(): void
  busy?: boolean
  /** The dialog is closed and keeps its state, so that the page can be used meanwhile. */
  isHidden?: boolean
  role?: 'alertdialog'
  className: string
  children: ReactNode
}

/**
 * The modal element behind every dialog. What is marked `data-autofocus` inside takes the focus, else the element itself
 * does; the focus returns to where it was.
 */
export function Modal({ labelledBy, onClose, busy = false, isHidden = false, role, className, children }: ModalProps) {
  const element = useRef<HTMLDialogElement>(null)
  const isShown = useModal(element, isHidden)
  useFocusNeighbor(element)
  useRestoreFocus(element, busy, () => () => element.current && initialFocus(element.current))

  const close = () => {
    if (!busy) onClose?.()
  }
  useCloseLayerOnBack(onClose !== undefined && !isHidden, close)
  const cancel = (event: SyntheticEvent) => {
    // A file field inside sends a "cancel" of its own when nothing was chosen.
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    close()
  }
  const onNativeClose = ({ currentTarget: dialog }: SyntheticEvent<HTMLDialogElement>) => {
    if (dialog.open || !isShown.current) return
    // A button that is disabled while busy loses the focus, and then the browser closes the dialog at the second Escape.
    if (busy || !onClose) dialog.showModal()
    else onClose()
  }
  const keyDown = (event: KeyboardEvent<HTMLDialogElement>) => {
    // React hands on the keys of dialogs that were opened from this one, too.
    if (event.key !== 'Escape' || !event.currentTarget.contains(event.target as Node)) return
    if (event.defaultPrevented || isComposing(event.nativeEvent)) return
    // The browser lets a dialog refuse one Escape; the second would close it without asking.
    event.preventDefault()
    close()
  }

  // In the body, because a dialog inside a section that gets hidden would block the page unseen.
  return createPortal(
    <dialog
      ref={element}
      className={className}
      role={role}
      aria-labelledby={labelledBy}
      aria-busy={busy}
      tabIndex={-1}
      onCancel={cancel}
      onClose={onNativeClose}
      onKeyDown={keyDown}
    >
      {children}
    </dialog>,
    document.body,
  )
}

/** While one dialog gives way to another. */
let isReplacingDialog = false

/** Returns whether the dialog should be open. While it is hidden, alone or with the page around it, it is closed but keeps its state. */
function useModal(element: { current: HTMLDialogElement | null }, isHidden: boolean): { current: boolean } {
  const isShown = useRef(false)
  const returnTarget = useRef<() => HTMLElement | null>(undefined)
  useLayoutEffect(() => {
    if (isHidden) {
      returnTarget.current = undefined
      return
    }
    isShown.current = true
    const dialog = element.current!
    if (returnTarget.current) reopenInOrder(dialog)
    else {
      returnTarget.current = focusReturnTarget(document.activeElement)
      dialog.toggleAttribute('data-follows', isReplacingDialog)
      show(dialog)
    }
    return () => {
      isShown.current = false
      dialog.close()
      isReplacingDialog = true
      queueMicrotask(() => {
        isReplacingDialog = false
      })
      returnTarget.current?.()?.focus({ preventScroll: true })
    }
  }, [element, isHidden])
  return isShown
}

function show(dialog: HTMLDialogElement): void {
  dialog.showModal()
  initialFocus(dialog).focus({ preventScroll: true })
}

let reopening: HTMLDialogElement[] = []

/** Dialogs that come back with the page around them do so from the inside out: each has to lie above the one before. */
function reopenInOrder(dialog: HTMLDialogElement): void {
  reopening.push(dialog)
  if (reopening.length > 1) return
  queueMicrotask(() => {
    const inPage = [...document.querySelectorAll('dialog')]
    for (const each of inPage.filter((one) => reopening.includes(one))) show(each)
    reopening = []
  })
}

/** Where the focus begins: never on a button that happens to be the first. */
function initialFocus(dialog: HTMLElement): HTMLElement {
  return dialog.querySelector<HTMLElement>('[data-autofocus]:not(:disabled)') ?? dialog
}
