import { isTouchScreen } from '../../lib/touch-screen.ts'
import { focusReturnTarget, isUsable } from '../focus-return-target.ts'
import { opensKeyboard, TEXT_FIELD } from '../focusable.ts'

/**
 * Browsers lose the focus when its element is removed or disabled, and screen readers then start at the top of the page.
 * This moves it to the nearest element, or to the row after one that was removed from a list. In a dialog, it returns to
 * the text in which somebody was writing before they clicked. A control that was only disabled or inert for a while gets
 * the focus back.
 */
export function recoverFocus(): void {
  let focused: HTMLElement | undefined
  let text: HTMLElement | undefined
  let findTarget = focusReturnTarget(null)
  let isKeyPressed = false

  const rememberFocus = ({ target, relatedTarget }: FocusEvent) => {
    if (!(target instanceof HTMLElement)) return
    focused = target
    findTarget = focusReturnTarget(target)
    if (target.matches(':focus-visible')) text = undefined
    else if (isText(relatedTarget) && relatedTarget.closest('dialog')?.contains(target)) text = relatedTarget
  }

  // While the focus moves, the body has it for a moment, and the old control may already be removed or disabled.
  const forgetFocus = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget) focused = undefined
  }

  const recover = (changes: MutationRecord[]) => {
    const { activeElement } = document
    if (!focused || !activeElement) return
    if (activeElement !== document.body && isUsable(activeElement)) {
      // The element may act on another row now.
      if (changes.some(({ attributeName }) => attributeName === 'aria-current')) findTarget = focusReturnTarget(focused)
      return
    }
    const control = focused
    const isEnabled = changes.some(
      ({ attributeName, target }) => /^(disabled|inert)$/.test(attributeName ?? '') && target.contains(control),
    )
    // People may also have clicked next to the control. With `aria-disabled`, it only loses the focus like that.
    const isLeft = activeElement === document.body && control.isConnected && !control.matches(':disabled')
    if ((isLeft || isUsable(control)) && !isEnabled) return
    // On a touch screen, the keyboard would appear.
    const previousText = !control.isConnected && text?.isConnected && !isTouchScreen() ? text : undefined
    const target = previousText ?? findTarget()
    if (target && target !== activeElement && !opensKeyboard(target)) {
      // Otherwise, Safari doesn't show the focus after a key.
      target.focus({ preventScroll: true, ...(isKeyPressed && { focusVisible: true }) })
    }
  }

  const rememberInput = ({ type }: Event) => {
    isKeyPressed = type === 'keydown'
  }

  document.addEventListener('keydown', rememberInput, true)
  document.addEventListener('pointerdown', rememberInput, true)
  // Before the handlers of the page, which may change it.
  document.addEventListener('focusout', forgetFocus, true)
  document.addEventListener('focusin', rememberFocus)
  const attributeFilter = ['disabled', 'inert', 'aria-current', 'aria-busy']
  new MutationObserver(recover).observe(document, { childList: true, subtree: true, attributeFilter })
}

function isText(target: EventTarget | null): target is HTMLElement {
  return target instanceof HTMLElement && target.matches(TEXT_FIELD)
}
