/** The `ref` of what appears where nobody may be looking. */
export function showInView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' })
}
