/** Use as `ref` to scroll an element into view when it appears. */
export function showInView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' })
}
