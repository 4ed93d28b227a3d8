import { type RefObject, useLayoutEffect, useRef } from 'react'

/**
 * What is disabled while something runs loses the focus, and so does what goes. When it has run, the keyboard goes on
 * where it was inside `root`, else at the place that `instead` finds; that is asked for while all is still there.
 */
export function useKeptFocus(
  root: RefObject<HTMLElement | null>,
  busy: boolean,
  instead: (held: HTMLElement) => () => HTMLElement | null,
): void {
  const goBack = useRef(() => {})

  // biome-ignore lint/correctness/useExhaustiveDependencies: the moments when it begins and ends
  useLayoutEffect(() => {
    if (!busy) {
      goBack.current()
      return
    }
    const held = root.current?.querySelector<HTMLElement>(':focus')
    const place = held && instead(held)
    goBack.current = () => {
      if (!place || document.activeElement !== document.body) return
      const target = held.isConnected && !held.matches(':disabled') ? held : place()
      target?.focus({ preventScroll: true })
    }
  }, [busy])
}
