import { forgetCrash } from '../../lib/crash-marks.ts'
import { pageSurroundings } from '../../lib/surroundings.ts'
import { CLASS } from '../../ui/class-names.ts'
import { conversationGrouping, listDensity, messageListTags, messageTags, readingLayout } from '../preferences.ts'
import { readingPreferences } from '../reading-preferences.ts'
import { keepPlace } from '../workspace-focus.ts'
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

/** The page as the mail store sees it. */
export const storePage: StorePage = {
  ...pageSurroundings,
  onPreferences(run) {
    const ends = PREFERENCES.map((preference) => preference.subscribe(run))
    return () => {
      for (const end of ends) end()
    }
  },
  keepPlace,
  focusRow(id) {
    const row = document.querySelector<HTMLElement>(`.${CLASS.messageRow}[data-scroll-id="${CSS.escape(id)}"]`)
    row?.focus()
  },
  forgetCrash,
}
