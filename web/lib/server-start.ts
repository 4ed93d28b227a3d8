import { useSyncExternalStore } from 'react'

const listeners = new Set<() => void>()
let currentStart: string | null = null

/** Called with the start id that each response of the server reports. */
export function noteServerStart(start: string | null): void {
  if (!start || start === currentStart) return
  currentStart = start
  for (const listener of listeners) listener()
}

/**
 * Whether a response without a start id came from something else, such as a hotel's network that wants people to sign
 * in first.
 */
export function isForeignResponse(start: string | null): boolean {
  return currentStart !== null && start === null
}

/** Returns the server's start id. When it changes, the server was restarted and has lost what it kept in memory. */
export function useServerStart(): string | null {
  return useSyncExternalStore(subscribe, () => currentStart)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
