/*
 * Gives the mail store its access to the browser page: the general environment, plus a joint
 * subscription to the preferences and the focus of message rows.
 */
import { forgetCrash } from '../../lib/crash-detection.ts'
import { pageEnvironment } from '../../lib/environment.ts'
import { CLASS } from '../../ui/class-names.ts'
import { conversationGrouping, listDensity, messageListTags, messageTags, readingLayout } from '../preferences.ts'
import { readingPreferences } from '../reading-preferences.ts'
import type { StorePage } from './core.ts'
import { savedSearchChanges } from './saved-searches.ts'

const PREFERENCES = [
  readingLayout,
  listDensity,
  conversationGrouping,
  messageListTags,
  messageTags,
  readingPreferences,
  savedSearchChanges,
]

/** The real page for the mail store. */
export const storePage: StorePage = {
  ...pageEnvironment,
  onPreferences(run) {
    // `run` is called for a change of any of these, without being told which one. The returned
    // function ends all subscriptions together.
    const unsubscribes = PREFERENCES.map((preference) => preference.subscribe(run))
    return () => {
      for (const end of unsubscribes) end()
    }
  },
  focusRow(id) {
    // An id may contain quotes or backslashes, which would break the selector if they weren't
    // escaped.
    const row = document.querySelector<HTMLElement>(`.${CLASS.messageRow}[data-scroll-id="${CSS.escape(id)}"]`)
    row?.focus()
  },
  forgetCrash,
}
