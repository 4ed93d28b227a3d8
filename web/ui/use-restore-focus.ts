import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/**
 * What is disabled while something runs loses the focus, and so does what goes. When it has run, the keyboard goes on
 * where it was inside `root`, else at the place that `instead` finds; that is asked for while all is still there.
 */
export function useRestoreFocus(
  root: RefObject<HTMLElement | null>,
  busy: boolean,
  findAlternative: (held: HTMLElement) => () => HTMLElement | null,
): void {
  const restore = useRef(() => {})
  const lostFocus = useLostFocus(root)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the moments when it begins and ends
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
 * Some browsers take the focus at the very moment in which its element is disabled: the element that lost it so, or to a
 * dialog, which can close before its button may be used again.
 */
function useLostFocus(root: RefObject<HTMLElement | null>): RefObject<HTMLElement | null> {
  const lost = useRef<HTMLElement>(null)
  useEffect(() => {
    const element = root.current
    const note = ({ target, relatedTarget: next }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return
      const dialog = next instanceof Element ? next.closest('dialog') : null
      const isKept = target.matches(':disabled') || (dialog !== null && !dialog.contains(target))
      lost.current = isKept ? target : null
    }
    element?.addEventListener('focusout', note)
    return () => element?.removeEventListener('focusout', note)
  }, [root])
  return lost
}
