/*
 * Turns a flat list of context menu actions into titled, sorted groups. Each label is first
 * reduced to a base form, which is the key for the group, icon, tone and rank. The tables are
 * therefore keyed by exact label text: renaming an action elsewhere without changing its entry
 * here moves it to the fallback group and icon. The labels that users see keep their counts and
 * wording.
 */
import type { ContextMenuAction, ContextMenuGroup } from '../../ui/context-menu.ts'
import type { IconName } from '../../ui/Icon.tsx'

/** The groups of the menu, in display order. */
const CONTEXT_MENU_GROUPS: [ContextMenuGroup, title: string][] = [
  ['communicate', 'Communicate'],
  ['view', 'Find and view'],
  ['edit', 'Edit'],
  ['organize', 'Organize'],
  ['share', 'Save and share'],
  ['clipboard', 'Clipboard'],
  ['language', 'Language'],
  ['other', 'Actions'],
  ['remove', 'Remove'],
]

/** The group and icon of each action, by label. */
const CONTEXT_ACTION_STYLES: Record<string, [ContextMenuGroup, IconName]> = {
  Reply: ['communicate', 'reply'],
  Forward: ['communicate', 'forward'],
  'Forward by email': ['communicate', 'forward'],
  'Write email': ['communicate', 'mail'],
  Compose: ['communicate', 'file-pen-line'],
  'Open link in new tab': ['view', 'external-link'],
  'Related mail': ['view', 'mail'],
  'Related events': ['view', 'calendar-days'],
  'Subscribed event details': ['view', 'calendar-days'],
  'Birthday details': ['view', 'calendar-days'],
  'Search this folder': ['view', 'search'],
  'Edit contact': ['edit', 'contact-round'],
  'Edit group': ['edit', 'users'],
  'Edit event': ['edit', 'calendar-days'],
  Rename: ['edit', 'file-pen-line'],
  'Rename folder': ['edit', 'file-pen-line'],
  'Folder settings': ['edit', 'settings-2'],
  Tags: ['organize', 'tag'],
  'Add label': ['organize', 'tag'],
  Labels: ['organize', 'tag'],
  Move: ['organize', 'folder'],
  Archive: ['organize', 'archive'],
  'Star message': ['organize', 'star'],
  'Remove star': ['organize', 'star'],
  'Add to favorites': ['organize', 'star'],
  'Remove from favorites': ['organize', 'star'],
  'Mark as read': ['organize', 'mail-open'],
  'Mark as unread': ['organize', 'mail'],
  'Expand subfolders': ['organize', 'chevron-right'],
  'Collapse subfolders': ['organize', 'chevron-down'],
  'Change reminders': ['organize', 'bell'],
  'Add to calendar': ['organize', 'calendar-days'],
  'Move to Trash': ['organize', 'trash-2'],
  'Mark as junk': ['organize', 'shield-alert'],
  'Not junk': ['organize', 'shield-check'],
  'Export contact': ['share', 'download'],
  'Download file': ['share', 'download'],
  'Download attachment': ['share', 'download'],
  'Download event': ['share', 'download'],
  Copy: ['clipboard', 'copy'],
  'Copy link': ['clipboard', 'copy'],
  'Copy event title': ['clipboard', 'copy'],
  Cut: ['clipboard', 'scissors'],
  Paste: ['clipboard', 'clipboard-paste'],
  'Select all': ['clipboard', 'check'],
  'Translate selection': ['language', 'languages'],
  'New Event': ['other', 'calendar-days'],
  'New Task': ['other', 'check'],
  'New Contact': ['other', 'contact-round'],
  'Add File': ['other', 'plus'],
  Import: ['other', 'folder-input'],
  'New folder': ['other', 'folder'],
  Close: ['other', 'x'],
  Delete: ['remove', 'trash-2'],
  'Delete folder': ['remove', 'trash-2'],
}

type Tone = 'file' | 'danger'

/**
 * Separate from the groups, since the two don't coincide: "Move to Trash" is marked as danger but
 * belongs to the organizing actions. Labels without an entry have no tone.
 */
const CONTEXT_ACTION_TONES: Record<string, Tone> = {
  Archive: 'file',
  Move: 'file',
  'Mark as junk': 'file',
  'Not junk': 'file',
  'Move to Trash': 'danger',
  Delete: 'danger',
  'Delete folder': 'danger',
}

/**
 * Maps to keys of the tables above. The lookup happens once, after the count is removed, so
 * neither a count nor another alias belongs here.
 */
const CONTEXT_LABEL_ALIASES: Record<string, string> = {
  'Star messages': 'Star message',
  'Remove stars': 'Remove star',
  'Move to folder': 'Move',
}

/** Shown first in their group. */
const CONTEXT_ACTION_PRIORITY = ['Move to Trash', 'Archive']

export interface DecoratedAction extends ContextMenuAction {
  group: ContextMenuGroup
  icon: string
  tone?: Tone
}

export interface MenuGroup {
  group: ContextMenuGroup
  title: string
  actions: DecoratedAction[]
}

/** Removes counts and replaces synonyms: "Move to folder (3)" becomes "Move". */
function normalizeActionLabel(label: string): string {
  // Only a number in parentheses at the very end is removed, together with the space before it.
  // "Star messages (3)" becomes "Star messages" and then, by its alias, "Star message".
  const baseLabel = label.replace(/ \(\d+\)$/, '')
  return CONTEXT_LABEL_ALIASES[baseLabel] ?? baseLabel
}

/**
 * A group or icon set by the action itself wins over the table, while the tone comes from the
 * table alone. An unknown label such as "Something else" lands in "other" with an ellipsis icon.
 */
function decorateContextAction(action: ContextMenuAction): DecoratedAction {
  const label = normalizeActionLabel(action.label)
  const [group, icon] = CONTEXT_ACTION_STYLES[label] ?? (['other', 'ellipsis'] as const)
  return { ...action, group: action.group ?? group, icon: action.icon ?? icon, tone: CONTEXT_ACTION_TONES[label] }
}

export function menuGroups(actions: ContextMenuAction[]): MenuGroup[] {
  // Grouping comes after decorating, because most actions get their group only there.
  const groups = Map.groupBy(actions.map(decorateContextAction), ({ group }) => group)
  // Walking the fixed list gives the display order, whatever order the actions came in, and skips
  // groups without actions. A group missing from that list would not be shown at all.
  return CONTEXT_MENU_GROUPS.flatMap(([group, title]) => {
    const groupActions = groups.get(group)
    return groupActions
      ? [{ group, title, actions: groupActions.toSorted((one, other) => rank(one) - rank(other)) }]
      : []
  })
}

/**
 * "Move to Trash" gets 0, "Archive" 1 and all others 2. Sorting is stable, so actions of equal
 * rank stay in the order in which they were passed.
 */
function rank({ label }: DecoratedAction): number {
  // The label still has its count at this point, so it is normalized again before the comparison.
  const index = CONTEXT_ACTION_PRIORITY.indexOf(normalizeActionLabel(label))
  return index < 0 ? CONTEXT_ACTION_PRIORITY.length : index
}
