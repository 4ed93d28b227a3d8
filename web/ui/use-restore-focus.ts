import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/**
 * Controls lose the focus when they are disabled or removed while something is running. Afterwards this hook focuses
 * the same control again, or the one that `findAlternative` returns. That is called at the start, while all elements
 * still exist.
 */
export function useRestoreFocus(
  root: RefObject<HTMLElement | null>,
  busy: boolean,
  findAlternative: (focusedElement: HTMLElement) => () => HTMLElement | null,
): void {
  const restore = useRef(() => {})
  const lostFocus = useLostFocus(root)

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the work starts or ends
  useLayoutEffect(() => {
    if (!busy) {
      restore.current()
      return
    }
    const focused = root.current?.querySelector<HTMLElement>(':focus') ?? lostFocus.current
    const findTarget = focused && findAlternative(focused)
    restore.current = () => {
      if (!findTarget || document.activeElement !== document.body) return
      const target = focused.isConnected && !focused.matches(':disabled') ? focused : findTarget()
      target?.focus({ preventScroll: true })
    }
  }, [busy])
}

/**
 * Returns the element that has just lost the focus because it was disabled, or because a dialog took the focus. Some
 * browsers remove the focus immediately when an element is disabled.
 */
function useLostFocus(root: RefObject<HTMLElement | null>): RefObject<HTMLElement | null> {
  const lostFocus = useRef<HTMLElement>(null)
  useEffect(() => {
    const element = root.current
    const rememberElement = ({ target, relatedTarget: next }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return
      const dialog = next instanceof Element ? next.closest('dialog') : null
      const shouldRestore = target.matches(':disabled') || (dialog !== null && !dialog.contains(target))
      lostFocus.current = shouldRestore ? target : null
    }
    element?.addEventListener('focusout', rememberElement)
    return () => element?.removeEventListener('focusout', rememberElement)
  }, [root])
  return lostFocus
}
