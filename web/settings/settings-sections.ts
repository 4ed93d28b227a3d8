/*
 * Defines the sections of the settings with their labels, icons and search terms, and narrows them
 * down to those that fit a search. The key ties a section to its summary, which is built elsewhere
 * from the same type. Matching looks at the label and the additional terms together and keeps the
 * given order.
 */
import { toSearchForm, toSearchWords } from '../../shared/lib/search-form.ts'
import type { IconName } from '../ui/Icon.tsx'

/**
 * `useSectionSummaries` returns a record with these keys, so a new key doesn't compile until it
 * has a summary there. The compiler doesn't notice if `SETTINGS_SECTIONS` lacks it.
 */
export type SectionKey =
  | 'account'
  | 'appearance'
  | 'reading'
  | 'writing'
  | 'privacy'
  | 'notifications'
  | 'rules'
  | 'folders'
  | 'transfer'
  | 'desktop'

export interface SettingsSection {
  key: SectionKey
  label: string
  icon: IconName
  /** Additional search terms besides the label. */
  words: string
}

/** In display order. */
export const SETTINGS_SECTIONS: SettingsSection[] = [
  {
    key: 'account',
    label: 'Account',
    icon: 'circle-user',
    words:
      'mailbox sign in sign out idle startup open with storage quota add mailbox switch account list import export move computer',
  },
  {
    key: 'appearance',
    label: 'Appearance',
    icon: 'palette',
    words:
      'theme style lucent vector ember aperture alloy layout reading pane density compact cozy roomy text size font conversations grouping tag visibility show tags hide tags hide all tags',
  },
  {
    key: 'reading',
    label: 'Reading',
    icon: 'book-open',
    words: 'mark as read plain text quick reply next message archive delete move',
  },
  {
    key: 'writing',
    label: 'Writing',
    icon: 'pen-line',
    words: 'sender signature identity reply-to bcc undo send templates alias compose',
  },
  {
    key: 'privacy',
    label: 'Privacy',
    icon: 'shield',
    words: 'images remote tracking allowed domains senders sync permissions',
  },
  {
    key: 'notifications',
    label: 'Notifications',
    icon: 'bell',
    words: 'alerts sound test calendar reminders previews push closed',
  },
  {
    key: 'rules',
    label: 'Rules & replies',
    icon: 'list-filter',
    words: 'automatic reply vacation away out of office filters rules sieve',
  },
  {
    key: 'folders',
    label: 'Folders & tags',
    icon: 'folder',
    words: 'folders labels rename delete new folder tags colors sync',
  },
  {
    key: 'transfer',
    label: 'Import & export',
    icon: 'arrow-left-right',
    words: 'import export backup eml mbox',
  },
  {
    key: 'desktop',
    label: 'Desktop app',
    icon: 'monitor',
    words: 'tray updates version mail server permissions desktop',
  },
]

export function matchingSections(sections: SettingsSection[], search: string): SettingsSection[] {
  // If the search contains no words, `every` below is true for each section, so the whole list is
  // returned.
  const searchWords = toSearchWords(search)
  return sections.filter(({ label, words }) => {
    // Joined, so that the words of one search can be found in different places: "app" and "tray"
    // find the desktop section, the first through its label, the second through its terms.
    const text = toSearchForm(`${label} ${words}`)
    // Parts of words count too, so results appear while typing: "vaca" finds the rules through
    // "vacation".
    return searchWords.every((word) => text.includes(word))
  })
}
