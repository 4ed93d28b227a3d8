import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { isComposing } from '../lib/is-composing.ts'
import { keepMailboxOpen } from '../lib/unsaved-work.ts'
import { focusReturnTarget } from './focus-return-target.ts'
import { opensKeyboard, TEXT_FIELD } from './focusable.ts'
import { useCloseLayerOnBack } from './use-close-on-back.ts'
import { scrollByKey, useDialogScroll } from './use-dialog-scroll.ts'
import { useRestoreFocus } from './use-restore-focus.ts'
import { topModal } from './use-top-modal.ts'
import './dialog.css'

interface ModalProps {
  /** The id of the heading. */
  labelledBy: string
  /**
   * Called by Escape, by a click on the backdrop and by the Back button of a phone, but never while `busy`. If
   * undefined, the dialog can't be closed.
   */
  onClose?(): void
  busy?: boolean
  /** Whether the dialog is closed, but keeps its state, so that the page can be used. */
  isHidden?: boolean
  role?: 'alertdialog'
  className: string
  children: ReactNode
}

/**
 * The `dialog` element behind every dialog. The control with `data-autofocus` gets the focus, otherwise the dialog
 * itself. When it closes, the focus returns to where it was.
 */
export function Modal({ labelledBy, onClose, busy = false, isHidden = false, role, className, children }: ModalProps) {
  const element = useRef<HTMLDialogElement>(null)
  const isShown = useModal(element, isHidden)
  useEffect(() => (isHidden ? undefined : keepMailboxOpen()), [isHidden])
  useDialogScroll(element)
  useRestoreFocus(element, busy, () => () => element.current && initialFocus(element.current))

  const close = () => {
    if (!busy) onClose?.()
  }
  useCloseLayerOnBack(onClose !== undefined && !isHidden, close, 'everywhere')
  const cancel = (event: SyntheticEvent) => {
    // File fields inside the dialog also send "cancel" when no file was chosen.
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    // Otherwise, the browser closes the dialog anyway.
    if (event.cancelable) close()
  }
  const onNativeClose = ({ currentTarget: dialog }: SyntheticEvent<HTMLDialogElement>) => {
    if (dialog.open || !isShown.current) return
    // Browsers let a dialog cancel only one press of Back or Escape, and close it on the next one. But it may be busy, or
    // ask whether to discard changes.
    dialog.showModal()
    close()
  }
  const keyDown = (event: KeyboardEvent<HTMLDialogElement>) => {
    // React also passes on key events of dialogs that were opened from this one.
    if (!event.currentTarget.contains(event.target as Node)) return
    if (event.defaultPrevented || isComposing(event.nativeEvent)) return
    scrollByKey(event)
    if (event.key !== 'Escape') return
    // Browsers let a dialog cancel one Escape only, and close it on the second one.
    event.preventDefault()
    close()
  }

  // Rendered in the body. Inside a section that gets hidden, the dialog would block the page without being visible.
  return createPortal(
    <dialog
      ref={element}
      className={className}
      role={role}
      aria-labelledby={labelledBy}
      aria-busy={busy}
      // Otherwise, Chromium on Android asks the sign-in page to close when Back is pressed, and never leaves it.
      closedby={onClose ? undefined : 'none'}
      tabIndex={-1}
      onCancel={cancel}
      onClose={onNativeClose}
      onKeyDown={keyDown}
    >
      {children}
      <p className="dialog-notice" aria-live="polite" />
    </dialog>,
    document.body,
  )
}

/** Whether a dialog has just been closed, so that a new one replaces it without an animation. */
let isReplacingDialog = false

/**
 * Opens and closes the dialog, and returns whether it should be open. While it is hidden, alone or with the page around
 * it, it is closed but keeps its state.
 */
function useModal(element: { current: HTMLDialogElement | null }, isHidden: boolean): { current: boolean } {
  const isShown = useRef(false)
  useLayoutEffect(() => {
    const dialog = element.current!
    if (isHidden) {
      returnTargets.delete(dialog)
      return
    }
    isShown.current = true
    if (returnTargets.has(dialog)) reopenInOrder(dialog)
    else {
      returnTargets.set(dialog, returnTarget())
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
      const findTarget = returnTargets.get(dialog)
      const target = findTarget?.()
      if (!target?.matches(':disabled')) returnFocus(target)
      // If the dialog closes when its work ends, React only enables or removes the control after this.
      else queueMicrotask(() => document.activeElement === document.body && returnFocus(findTarget?.()))
    }
  }, [element, isHidden])
  return isShown
}

/** For each dialog, finds the element that gets the focus when it closes. */
const returnTargets = new WeakMap<HTMLElement, () => HTMLElement | null>()

/** If the dialog that has opened the new one closes first, the focus returns to where it was before both. */
function returnTarget(): () => HTMLElement | null {
  const opener = topModal()
  const findTarget = focusReturnTarget(document.activeElement)
  return () => (opener.isConnected ? findTarget() : (returnTargets.get(opener)?.() ?? null))
}

function returnFocus(target: HTMLElement | null | undefined): void {
  if (!target || opensKeyboard(target)) return
  // Safari may still treat the page as inert until it has computed the layout, and then doesn't focus anything.
  target.getBoundingClientRect()
  // Chromium has already returned the focus to the text, but without the caret. What people type is then lost, and
  // another `focus` does nothing. In other browsers, `blur` could close the keyboard of a phone.
  const hasCaret = target.parentElement?.contains(getSelection()?.anchorNode ?? null)
  if (!hasCaret && target.matches(TEXT_FIELD)) target.blur()
  target.focus({ preventScroll: true })
}

function show(dialog: HTMLDialogElement): void {
  dialog.showModal()
  initialFocus(dialog).focus({ preventScroll: true })
}

let reopening: HTMLDialogElement[] = []

/**
 * When a hidden page is shown again, React runs the effects of the inner dialogs first. They have to be reopened in
 * document order, so that each is above the one it was opened from.
 */
function reopenInOrder(dialog: HTMLDialogElement): void {
  reopening.push(dialog)
  if (reopening.length > 1) return
  queueMicrotask(() => {
    const inPage = [...document.querySelectorAll('dialog')]
    for (const each of inPage.filter((one) => reopening.includes(one))) show(each)
    reopening = []
  })
}

/** Returns the element that gets the focus first. This isn't simply the first button. */
function initialFocus(dialog: HTMLElement): HTMLElement {
  return dialog.querySelector<HTMLElement>('[data-autofocus]:not(:disabled)') ?? dialog
}
