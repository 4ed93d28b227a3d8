import { isNonEmptyString } from '../../../shared/lib/json.ts'
import { connectionKey } from '../../api/draft-scope.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { sha256 } from '../../lib/sha256.ts'

/** The notification settings of a mailbox in this browser. */
export interface NotificationPrefs {
  enabled: boolean
  /** The mail accounts with notifications for new mail. */
  accounts: string[]
  /** The calendar accounts with reminders. Undefined until the user has selected some. */
  calendars?: string[]
  /** Whether notifications contain senders, subjects and titles, even on the lock screen. */
  previews: boolean
  /** Whether to show notifications while the user is viewing the mailbox. */
  whileActive: boolean
  sound: boolean
  /**
   * Whether the user has changed the sound setting. Records of earlier versions have it turned off although the user
   * never did that.
   */
  soundSet?: true
  /** Whether to show notifications while Tavro is closed. */
  closed?: true
}

export const PREFERENCES_CHANGED = 'tavro-notification-preferences'
const MAX_ACCOUNTS = 100

/**
 * Returns an id for a mailbox that doesn't reveal the user's name. The server computes the same one for push messages.
 */
export async function pushScope(serverId: string, username: string): Promise<string> {
  return sha256(connectionKey({ serverId, username }))
}

export const notificationPrefsKey = (scope: string) => `tavro:notifications:v1:${scope}`

export function readNotificationPrefs(scope: string): NotificationPrefs {
  const stored = readStoredObject(notificationPrefsKey(scope))
  const isValid = Array.isArray(stored.accounts)
  const { enabled, accounts, calendars, previews, whileActive, sound, soundSet, closed } = isValid ? stored : {}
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

/** Returns false if the browser can't store them. */
export function writeNotificationPrefs(scope: string, prefs: NotificationPrefs): boolean {
  const isStored = writeStored(notificationPrefsKey(scope), JSON.stringify(prefs))
  if (isStored) window.dispatchEvent(new Event(PREFERENCES_CHANGED))
  return isStored
}

function accountIds(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((id) => isNonEmptyString(id, 1024)).slice(0, MAX_ACCOUNTS) : []
}
