import type { IconName } from '../ui/Icon.tsx'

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
  keywords: string
}

/** In display order. */
export const SETTINGS_SECTIONS: SettingsSection[] = [
  {
    key: 'account',
    label: 'Account',
    icon: 'circle-user',
    keywords:
      'mailbox sign in sign out idle startup open with storage quota add mailbox switch account list import export move computer',
  },
  {
    key: 'appearance',
    label: 'Appearance',
    icon: 'palette',
    keywords:
      'theme style lucent vector ember aperture alloy layout reading pane density compact cozy roomy text size font conversations grouping tag visibility show tags hide tags hide all tags',
  },
  {
    key: 'reading',
    label: 'Reading',
    icon: 'book-open',
    keywords: 'mark as read plain text quick reply next message archive delete move',
  },
  {
    key: 'writing',
    label: 'Writing',
    icon: 'pen-line',
    keywords: 'sender signature identity reply-to bcc undo send templates alias compose',
  },
  {
    key: 'privacy',
    label: 'Privacy',
    icon: 'shield',
    keywords: 'images remote tracking allowed domains senders sync permissions',
  },
  {
    key: 'notifications',
    label: 'Notifications',
    icon: 'bell',
    keywords: 'alerts sound test calendar reminders previews push closed',
  },
  {
    key: 'rules',
    label: 'Rules & replies',
    icon: 'list-filter',
    keywords: 'automatic reply vacation away out of office filters rules sieve',
  },
  {
    key: 'folders',
    label: 'Folders & tags',
    icon: 'folder',
    keywords: 'folders labels rename delete new folder tags colors sync',
  },
  {
    key: 'transfer',
    label: 'Import & export',
    icon: 'arrow-left-right',
    keywords: 'import export backup eml mbox',
  },
  {
    key: 'desktop',
    label: 'Desktop app',
    icon: 'monitor',
    keywords: 'tray updates version mail server permissions desktop',
  },
]

export function matchingSections(sections: SettingsSection[], search: string): SettingsSection[] {
  const query = search.trim().toLowerCase()
  return sections.filter(({ label, keywords }) => `${label} ${keywords}`.toLowerCase().includes(query))
}
