export const FOCUSABLE =
  ':is(button, input, select, textarea):enabled, summary, [href], [tabindex]:not([tabindex="-1"], :disabled)'

/** Finds the way back to where the focus was: when that has gone, as the tag that was deleted, to what is around it. */
export function placeOf(element: Element | null): () => HTMLElement | null {
  const around: Element[] = []
  for (let each = element; each && each !== document.body; each = each.parentElement) around.push(each)
  return () => {
    const left = around.find((each) => each.isConnected)
    if (left === element || !left) return element instanceof HTMLElement && element.isConnected ? element : null
    return left.querySelector<HTMLElement>(FOCUSABLE)
  }
}
