export function enabledButtons(menu: HTMLElement): HTMLButtonElement[] {
  return [...menu.querySelectorAll<HTMLButtonElement>('button:enabled')]
}

/** Moves the focus through the buttons of a menu with the arrow keys, Home and End. Returns false for any other key. */
export function moveMenuFocus(menu: HTMLElement, key: string): boolean {
  const buttons = enabledButtons(menu)
  const current = buttons.indexOf(document.activeElement as HTMLButtonElement)
  const next: Record<string, number> = {
    Home: 0,
    End: -1,
    ArrowDown: (current + 1) % buttons.length,
    ArrowUp: current < 0 ? -1 : current - 1,
  }
  const index = next[key]
  if (index === undefined) return false
  buttons.at(index)?.focus()
  return true
}
