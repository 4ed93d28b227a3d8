import { type RefObject, useEffect } from 'react'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { focusableIn } from './focusable.ts'

/**
 * When the focused control is removed, moves the focus to the nearest one, or back to the text in which somebody was
 * writing before they clicked it. When it was only disabled for a while, returns the focus to it.
 */
export function useFocusNeighbor(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = root.current!
    let focused: EventTarget | null = null
    let text: HTMLElement | null = null
    const rememberFocus = ({ target, relatedTarget }: FocusEvent) => {
      focused = target
      const isClicked = target instanceof HTMLElement && !target.matches(':focus-visible')
      if (!isClicked) text = null
      else if (isText(relatedTarget) && element.contains(relatedTarget)) text = relatedTarget
    }
    const observer = new MutationObserver((changes) => {
      if (!(focused instanceof HTMLElement) || document.activeElement !== document.body) return
      if (focused.isConnected) {
        const control = focused
        const isEnabled = changes.some(({ type, target }) => type === 'attributes' && target.contains(control))
        if (isEnabled) control.focus({ preventScroll: true })
        return
      }
      const removal = changes.find(({ removedNodes }) =>
        [...removedNodes].some((node) => node.contains(focused as Element)),
      )
      // On a touch screen, the keyboard would appear.
      const previousText = text?.isConnected && !isTouchScreen() ? text : null
      // All other controls may be disabled at the moment.
      if (removal) (previousText ?? nearestControl(removal, element) ?? element).focus({ preventScroll: true })
    })
    element.addEventListener('focusin', rememberFocus)
    observer.observe(element, { childList: true, subtree: true, attributeFilter: ['disabled'] })
    return () => {
      element.removeEventListener('focusin', rememberFocus)
      observer.disconnect()
    }
  }, [root])
}

function isText(target: EventTarget | null): target is HTMLElement {
  return target instanceof HTMLElement && target.matches('input, textarea, [contenteditable="true"]')
}

function nearestControl(removal: MutationRecord, root: Element): HTMLElement | null {
  for (const candidate of nodesAround(removal, root)) {
    if (!(candidate instanceof HTMLElement) || !candidate.isConnected) continue
    const control = focusableIn(candidate)
    if (control) return control
  }
  return null
}

function* nodesAround({ nextSibling, previousSibling, target }: MutationRecord, root: Element) {
  yield nextSibling
  yield* withPrecedingSiblings(previousSibling)
  for (let ancestor: Node | null = target; ancestor && ancestor !== root; ancestor = ancestor.parentNode)
    yield* withPrecedingSiblings(ancestor)
  yield root
}

function* withPrecedingSiblings(node: Node | null) {
  for (let each = node; each; each = each.previousSibling) yield each
}
