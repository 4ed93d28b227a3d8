import { useEffect } from 'react'

/** While `active`, something would be lost, unsaved text or a running batch: the browser asks before the page is left. */
export function useHeldWork(active: boolean): void {
  useEffect(() => {
    if (!active) return
    const end = new AbortController()
    window.addEventListener('beforeunload', (event) => event.preventDefault(), { signal: end.signal })
    return () => end.abort()
  }, [active])
}
