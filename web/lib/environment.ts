import { type Clock, pageClock } from './clock.ts'
import { isTouchScreen } from './touch-screen.ts'
import { addUnsavedWork } from './unsaved-work.ts'

/** What stores need to know about the page and the user. Tests replace it. */
export interface Environment {
  clock: Clock
  isVisible(): boolean
  /** Calls `run` when the user returns to the page or the network is back. The returned function unsubscribes it. */
  onReturn(run: () => void): () => void
  /** Whether the page is in the background of a phone, which may suspend or close it without asking. */
  isSuspended(): boolean
  /** Calls `run` when that begins. The returned function unsubscribes it. */
  onSuspend(run: () => void): () => void
  /** Called when work would be lost if the page were closed. The returned function ends this. */
  addUnsavedWork(): () => void
  /** Whether the sidebar covers the list instead of being next to it. */
  isNarrow(): boolean
  /** Calls `run` when that changes, such as when a phone is turned. The returned function unsubscribes it. */
  onNarrowChange(run: () => void): () => void
}

const RETURN_EVENT = 'tavro-return'

export const pageEnvironment: Environment = {
  clock: pageClock,
  isVisible: () => document.visibilityState === 'visible',
  onReturn(run) {
    const end = new AbortController()
    const { signal } = end
    window.addEventListener('focus', run, { signal })
    window.addEventListener('online', run, { signal })
    window.addEventListener(RETURN_EVENT, run, { signal })
    document.addEventListener('visibilitychange', () => document.hidden || run(), { signal })
    return () => end.abort()
  },
  isSuspended,
  onSuspend(run) {
    const listener = () => isSuspended() && run()
    document.addEventListener('visibilitychange', listener)
    return () => document.removeEventListener('visibilitychange', listener)
  },
  addUnsavedWork: addUnsavedWork,
  isNarrow: () => window.innerWidth <= 760,
  onNarrowChange(run) {
    const narrowQuery = matchMedia('(max-width: 760px)')
    narrowQuery.addEventListener('change', run)
    return () => narrowQuery.removeEventListener('change', run)
  },
}

/** Reports that the network is back. The browser only notices that if the device itself was disconnected. */
export function reportReturn(): void {
  window.dispatchEvent(new Event(RETURN_EVENT))
}

function isSuspended(): boolean {
  return document.hidden && isTouchScreen()
}
