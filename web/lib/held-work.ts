const held = new Set<object>()

/** Something would be lost, unsaved text or a running change: the browser asks before the page is left. The result ends it. */
export function holdWork(): () => void {
  const work = new AbortController()
  held.add(work)
  window.addEventListener('beforeunload', (event) => event.preventDefault(), { signal: work.signal })
  return () => {
    held.delete(work)
    work.abort()
  }
}

/** For other ways to lose it. */
export function isWorkHeld(): boolean {
  return held.size > 0
}
