export const FOCUSABLE =
  ':is(button, input, select, textarea):enabled, summary, [href], [tabindex]:not([tabindex="-1"], :disabled)'

/** What can take the focus there: the element itself, or else the first in it. */
export function focusableIn(element: Element): HTMLElement | null {
  return element.matches(FOCUSABLE) ? (element as HTMLElement) : element.querySelector<HTMLElement>(FOCUSABLE)
}

/**
 * Finds the way back to where the focus was: when that has gone, as the tag that was deleted, to what stood beside it or
 * is around it.
 */
export function focusReturnTarget(element: Element | null): () => HTMLElement | null {
  const levels: { each: Element; siblings: (Element | null)[] }[] = []
  for (let each = element; each && each !== document.body; each = each.parentElement)
    levels.push({ each, siblings: [each.nextElementSibling, each.previousElementSibling] })
  return () => {
    const level = levels.findIndex(({ each }) => each.isConnected)
    if (level <= 0) return element instanceof HTMLElement && element.isConnected ? element : null
    const neighbor = levels[level - 1]!.siblings.find((each) => each?.isConnected && focusableIn(each))
    return focusableIn(neighbor ?? levels[level]!.each)
  }
}
