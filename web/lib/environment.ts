import { type Clock, pageClock } from './clock.ts'
import { addUnsavedWork } from './unsaved-work.ts'

/** What stores see of the page and of who uses it. */
export interface Environment {
  clock: Clock
  isVisible(): boolean
  /** Tells when the user or the network comes back; the result ends it. */
  onReturn(run: () => void): () => void
  /** What runs until the result is called would be lost with the page. */
  addUnsavedWork(): () => void
  /** The sidebar lies over the list instead of beside it. */
  isNarrow(): boolean
}

export const pageEnvironment: Environment = {
  clock: pageClock,
  isVisible: () => document.visibilityState === 'visible',
  onReturn(run) {
    const end = new AbortController()
    const { signal } = end
    window.addEventListener('focus', run, { signal })
    window.addEventListener('online', run, { signal })
    document.addEventListener('visibilitychange', () => document.hidden || run(), { signal })
    return () => end.abort()
  },
  addUnsavedWork: addUnsavedWork,
  isNarrow: () => window.innerWidth <= 760,
}
