import { type Clock, pageClock } from './clock.ts'
import { holdWork } from './held-work.ts'

/** What stores see of the page and of who uses it. */
export interface Surroundings {
  clock: Clock
  visible(): boolean
  /** Tells when the user or the network comes back; the result ends it. */
  onReturn(run: () => void): () => void
  /** What runs until the result is called would be lost with the page. */
  holdWork(): () => void
  /** The sidebar lies over the list instead of beside it. */
  narrow(): boolean
}

export const pageSurroundings: Surroundings = {
  clock: pageClock,
  visible: () => document.visibilityState === 'visible',
  onReturn(run) {
    const end = new AbortController()
    const { signal } = end
    window.addEventListener('focus', run, { signal })
    window.addEventListener('online', run, { signal })
    document.addEventListener('visibilitychange', () => document.hidden || run(), { signal })
    return () => end.abort()
  },
  holdWork,
  narrow: () => window.innerWidth <= 760,
}
