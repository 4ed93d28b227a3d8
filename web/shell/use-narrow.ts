import { useSyncExternalStore } from 'react'

/** Up to this window width, the navigation is a drawer. */
const narrowQuery = matchMedia('(max-width: 1000px)')

export function useNarrow(): boolean {
  return useSyncExternalStore(subscribe, () => narrowQuery.matches)
}

function subscribe(listener: () => void): () => void {
  narrowQuery.addEventListener('change', listener)
  return () => narrowQuery.removeEventListener('change', listener)
}
