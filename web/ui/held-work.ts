import { useEffect, useSyncExternalStore } from 'react'

const holders = new Set<symbol>()
const listeners = new Set<() => void>()

function warn(event: BeforeUnloadEvent): void {
  event.preventDefault()
}

function changed(): void {
  if (holders.size) window.addEventListener('beforeunload', warn)
  else window.removeEventListener('beforeunload', warn)
  for (const listener of listeners) listener()
}

/** Says that something would be lost now: unsaved text, a running batch. Gives the function that takes it back. */
export function holdWork(): () => void {
  const holder = Symbol('work')
  holders.add(holder)
  changed()
  return () => {
    if (holders.delete(holder)) changed()
  }
}

/** While `active`, the browser asks before the page is left, and nothing takes the user elsewhere by itself. */
export function useHeldWork(active: boolean): void {
  useEffect(() => (active ? holdWork() : undefined), [active])
}

export function isWorkHeld(): boolean {
  return holders.size > 0
}

export function useIsWorkHeld(): boolean {
  return useSyncExternalStore(subscribe, isWorkHeld)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
