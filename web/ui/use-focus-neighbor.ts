import { type RefObject, useEffect } from 'react'
import { focusableIn } from './focusable.ts'

/** A control that goes would take the focus with it: the keyboard goes on at what is nearest to its place. */
export function useFocusNeighbor(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = root.current!
    let held: EventTarget | null = null
    const hold = ({ target }: FocusEvent) => {
      held = target
    }
    const observer = new MutationObserver((changes) => {
      if (!(held instanceof Element) || held.isConnected || document.activeElement !== document.body) return
      const gone = changes.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(held as Element)))
      // Whatever else there is may be disabled just now.
      if (gone) (nearest(gone, element) ?? element).focus({ preventScroll: true })
    })
    element.addEventListener('focusin', hold)
    observer.observe(element, { childList: true, subtree: true })
    return () => {
      element.removeEventListener('focusin', hold)
      observer.disconnect()
    }
  }, [root])
}

function nearest({ nextSibling, previousSibling, target }: MutationRecord, root: Element): HTMLElement | null {
  const places = [nextSibling, previousSibling]
  for (let around: Node | null = target; around && around !== root.parentNode; around = around.parentNode)
    places.push(around)
  for (const place of places) {
    if (!(place instanceof HTMLElement) || !place.isConnected) continue
    const control = focusableIn(place)
    if (control) return control
  }
  return null
}
