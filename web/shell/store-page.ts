/*
 * Adapts the browser page to the interface that the mail store expects. The store gets a clock,
 * visibility and width checks, and a way to focus a row. It can also subscribe to the user's
 * return and to preference changes; both subscriptions return a function that ends them.
 */
import { pageClock } from '../lib/clock.ts'
import { conversationGrouping, listDensity, messageListTags, messageTags, readingLayout } from '../mail/preferences.ts'
import { readingPreferences } from '../mail/reading-preferences.ts'
import { savedSearchChanges } from '../mail/search/saved-searches.ts'
import type { StorePage } from '../mail/store/core.ts'
import { CLASS } from '../ui/class-names.ts'

const PREFERENCES = [
  readingLayout,
  listDensity,
  conversationGrouping,
  messageListTags,
  messageTags,
  readingPreferences,
  savedSearchChanges,
]

/** The page as the mail store sees it. */
export const storePage: StorePage = {
  clock: pageClock,
  visible: () => document.visibilityState === 'visible',
  onReturn(run) {
    // One abort removes all three listeners.
    const end = new AbortController()
    const { signal } = end
    window.addEventListener('focus', run, { signal })
    window.addEventListener('online', run, { signal })
    // Runs when the page becomes visible, not when it is hidden. Returning to a tab can also fire
    // `focus`, so `run` may be called twice.
    document.addEventListener('visibilitychange', () => document.hidden || run(), { signal })
    return () => end.abort()
  },
  onPreferences(run) {
    const ends = PREFERENCES.map((preference) => preference.subscribe(run))
    return () => {
      for (const end of ends) end()
    }
  },
  narrow: () => window.innerWidth <= 760,
  focusRow(id) {
    const row = document.querySelector<HTMLElement>(`.${CLASS.messageRow}[data-scroll-id="${CSS.escape(id)}"]`)
    row?.focus()
  },
}
