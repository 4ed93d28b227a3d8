import type { KeyboardEvent } from 'react'

/** Returns the number of steps for a key, or 0. Ignores keys that are pressed in an element inside. */
export function stepForKey(event: KeyboardEvent, steps: Record<string, number>): number {
  const step = event.target === event.currentTarget ? steps[event.key] : undefined
  if (!step) return 0
  event.preventDefault()
  return step
}

export const HORIZONTAL_STEPS = { ArrowLeft: -1, ArrowRight: 1 }
