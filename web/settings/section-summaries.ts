/*
 * Gathers the texts that tell the user, per settings section, what is currently set. The hook
 * reads list density and mark-read delay itself, while style, account name and undo time come from
 * the caller. Only some texts reflect current values; the others are fixed descriptions. The
 * formatters below turn stored values into words.
 */
import { LIST_DENSITY_OPTIONS, type ListDensity, listDensity } from '../mail/preferences.ts'
import { readMarkReadDelay, useReadingPreference } from '../mail/reading-preferences.ts'
import { useStoredPreference } from '../ui/stored-preference.ts'
import { WORKSPACE_STYLE_TITLES, type WorkspaceStyle } from '../ui/workspace-styles.ts'
import { preferenceScope } from '../workspace/account.ts'
import { useSource } from '../workspace/use-workspace.ts'
import type { SectionKey } from './settings-sections.ts'

interface SummaryOptions {
  /** The preference scope, if it isn't that of the current account. */
  scope?: string
  style: WorkspaceStyle
  /** The name of the signed-in mailbox. */
  account?: string
  /**
   * 0 makes the writing summary list its topics instead of a time; 10 gives "Undo send 10 s".
   */
  undoSeconds: number
}

/** Returns a one-line summary of the settings in each section. */
export function useSectionSummaries({
  scope,
  style,
  account,
  undoSeconds,
}: SummaryOptions): Record<SectionKey, string> {
  const source = useSource()
  const density = useStoredPreference(listDensity)
  // `||` rather than `??`, so an empty scope also falls back to that of the current account.
  const delay = useReadingPreference(readMarkReadDelay, scope || preferenceScope(source))
  return {
    account: account ?? source.accountName,
    appearance: `${WORKSPACE_STYLE_TITLES[style]}, ${formatDensity(density).toLowerCase()}`,
    reading: formatMarkReadDelay(delay),
    writing: undoSeconds ? `Undo send ${undoSeconds} s` : 'Senders, signature, undo send',
    privacy: 'Remote images, allowed domains',
    notifications: 'Alerts and sounds',
    rules: [source.automaticReplies && 'Automatic reply', source.rules && 'mail rules'].filter(Boolean).join(', '),
    folders: 'Folders and message tags',
    transfer: 'Bring mail in or back it up',
    desktop: 'Tray, updates, mail server',
  }
}

function formatDensity(density: ListDensity): string {
  return LIST_DENSITY_OPTIONS.find(({ value }) => value === density)?.label ?? 'Cozy'
}

function formatMarkReadDelay(delay: number): string {
  // Must come before the check for zero: -1 is truthy and would otherwise read "Mark read after -1
  // s".
  if (delay < 0) return 'Never mark read'
  return delay ? `Mark read after ${delay} s` : 'Mark read immediately'
}
