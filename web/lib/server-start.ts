import { useSyncExternalStore } from 'react'

const followers = new Set<() => void>()
let known: string | null = null

/** Each answer names the start of the server that gave it. */
export function hearServerStart(start: string | null): void {
  if (!start || start === known) return
  known = start
  for (const tell of followers) tell()
}

/** Whether an answer is another's, as that of a hotel that wants people to sign in to its network first. */
export function isForeign(start: string | null): boolean {
  return known !== null && start === null
}

/** Another one once the server was restarted: what it held in memory alone is gone. */
export function useServerStart(): string | null {
  return useSyncExternalStore(follow, () => known)
}

function follow(tell: () => void): () => void {
  followers.add(tell)
  return () => followers.delete(tell)
}
