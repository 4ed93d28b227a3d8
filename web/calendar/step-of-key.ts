import type { KeyboardEvent } from 'react'

/** The steps that a key stands for, when it is pressed on the surface itself and not on something inside. */
export function stepOfKey(event: KeyboardEvent, keys: Record<string, number>): number {
  const step = event.target === event.currentTarget ? keys[event.key] : undefined
  if (!step) return 0
  event.preventDefault()
  return step
}

export const SIDEWAYS = { ArrowLeft: -1, ArrowRight: 1 }
