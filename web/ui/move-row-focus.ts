import type { KeyboardEvent } from 'react'

/** Moves the focus between the rows of a list with the arrow keys. In a grid, Left and Right work as well. */
export function moveRowFocus(
  event: KeyboardEvent<HTMLElement>,
  selector: string,
  columnsOf?: (rows: HTMLElement[]) => number,
): void {
  const { key, currentTarget: list, target, altKey, ctrlKey, metaKey, shiftKey } = event
  if (!key.startsWith('Arrow') || altKey || ctrlKey || metaKey || shiftKey) return
  const rows = [...list.querySelectorAll<HTMLElement>(selector)]
  const current = rows.indexOf(target as HTMLElement)
  if (current < 0) return
  const columns = columnsOf?.(rows) ?? 1
  const horizontal = columnsOf ? 1 : Number.NaN
  const steps: Record<string, number> = {
    ArrowDown: columns,
    ArrowUp: -columns,
    ArrowRight: horizontal,
    ArrowLeft: -horizontal,
  }
  const next = rows[current + steps[key]!]
  if (!next) return
  event.preventDefault()
  next.focus()
}
