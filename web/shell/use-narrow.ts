import { useSyncExternalStore } from 'react'

/** At this inner width and below, the navigation is a drawer. */
const narrow = matchMedia('(max-width: 1000px)')

export function useNarrow(): boolean {
  return useSyncExternalStore(subscribe, () => narrow.matches)
}

function subscribe(listener: () => void): () => void {
  narrow.addEventListener('change', listener)
  return () => narrow.removeEventListener('change', listener)
}
