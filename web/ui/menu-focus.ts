import type { KeyboardEvent } from 'react'
import { isComposing } from '../lib/is-composing.ts'

export function enabledButtons(menu: HTMLElement): HTMLButtonElement[] {
  return [...menu.querySelectorAll<HTMLButtonElement>('button:enabled')]
}

/**
 * Moves the focus through the buttons of a menu with the arrow keys, Home, End and the letters that they begin with.
 * Returns false for any other key.
 */
export function moveMenuFocus(menu: HTMLElement, event: KeyboardEvent): boolean {
  const { key, shiftKey, altKey, ctrlKey, metaKey, nativeEvent } = event
  if (altKey || ctrlKey || metaKey || isComposing(nativeEvent)) return false
  const buttons = enabledButtons(menu)
  const current = buttons.indexOf(document.activeElement as HTMLButtonElement)
  if (key.length === 1 && key !== ' ' && !shiftKey) {
    const ordered = [...buttons.slice(current + 1), ...buttons.slice(0, current + 1)]
    ordered.find((button) => startsWith(button, key))?.focus()
    return true
  }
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

function startsWith(button: HTMLElement, character: string): boolean {
  return (button.textContent ?? '').trim().toLowerCase().startsWith(character.toLowerCase())
}
