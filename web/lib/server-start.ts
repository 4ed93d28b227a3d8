import { useSyncExternalStore } from 'react'

const listeners = new Set<() => void>()
let currentStart: string | null = null

/** Each answer names the start of the server that gave it. */
export function noteServerStart(start: string | null): void {
  if (!start || start === currentStart) return
  currentStart = start
  for (const listener of listeners) listener()
}

/** Whether an answer is another's, as that of a hotel that wants people to sign in to its network first. */
export function isForeignResponse(start: string | null): boolean {
  return currentStart !== null && start === null
}

/** Another one once the server was restarted: what it held in memory alone is gone. */
export function useServerStart(): string | null {
  return useSyncExternalStore(subscribe, () => currentStart)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
