import { isNonEmptyString } from '../../../shared/lib/json.ts'
import { connectionKey } from '../../api/draft-scope.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { sha256 } from '../../lib/sha256.ts'

/** What one mailbox identity may tell its user in this browser, and how. */
export interface NotificationPrefs {
  enabled: boolean
  /** The mail accounts whose new mail is told. */
  accounts: string[]
  /** The calendar accounts whose reminders are shown; absent until the user first chose one. */
  calendars?: string[]
  /** Senders, subjects and titles are shown, also on the lock screen. */
  previews: boolean
  /** Also while a window of the mailbox has the focus. */
  whileActive: boolean
  sound: boolean
  /** The user chose about the sound. Earlier records have it off though nobody did. */
  soundSet?: true
  /** Also while no page is open. */
  closed?: true
}

export const PREFERENCES_CHANGED = 'tavro-notification-preferences'
const MOST_ACCOUNTS = 100

/** Names a mailbox identity where its name must not be read. The server computes the same for what it pushes. */
export async function pushScope(serverId: string, username: string): Promise<string> {
  return sha256(connectionKey({ serverId, username }))
}

export const notificationPrefsKey = (scope: string) => `tavro:notifications:v1:${scope}`

export function readNotificationPrefs(scope: string): NotificationPrefs {
  const stored = readStoredObject(notificationPrefsKey(scope))
  const isChosen = Array.isArray(stored.accounts)
  const { enabled, accounts, calendars, previews, whileActive, sound, soundSet, closed } = isChosen ? stored : {}
  return {
    enabled: enabled === true,
    accounts: accountIds(accounts),
    ...(Array.isArray(calendars) && { calendars: accountIds(calendars) }),
    previews: previews === true,
    whileActive: whileActive === true,
    sound: soundSet !== true || sound === true,
    ...(soundSet === true && { soundSet }),
    ...(closed === true && { closed }),
  }
}

/** False when the browser refused to store them. */
export function writeNotificationPrefs(scope: string, prefs: NotificationPrefs): boolean {
  const stored = writeStored(notificationPrefsKey(scope), JSON.stringify(prefs))
  if (stored) window.dispatchEvent(new Event(PREFERENCES_CHANGED))
  return stored
}

function accountIds(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((id) => isNonEmptyString(id, 1024)).slice(0, MOST_ACCOUNTS) : []
}
