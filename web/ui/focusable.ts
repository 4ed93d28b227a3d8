export const FOCUSABLE =
  ':is(:is(button, input, select, textarea):enabled, summary, [href], [tabindex]:not([tabindex="-1"], :disabled)):not([aria-disabled="true"])'

/** Returns the element itself if it is focusable, otherwise the first focusable element inside it. */
export function focusableIn(element: Element): HTMLElement | null {
  return element.matches(FOCUSABLE) ? (element as HTMLElement) : element.querySelector<HTMLElement>(FOCUSABLE)
}

/**
 * Returns a function that finds the element to focus later: the element itself or, if it was removed meanwhile, one
 * next to it or around it.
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
