import { isNonEmptyString, isObject, objectOf } from '../../../shared/lib/json.ts'
import type { NewMailItem } from '../../../shared/mail/notifications.ts'
import {
  type NotificationTarget,
  newNotificationOptions,
  notificationIcon,
  notificationTagPrefix,
} from '../../lib/notification-target.ts'
import { playAlertSound } from './alert-sounds.ts'
import type { NotificationPrefs } from './preferences.ts'

/** The data of a notification for new mail: the message that it opens. */
export interface MailNotice {
  scope: string
  accountId: string
  id: string
}

export interface NotificationText {
  title: string
  body: string
}

function mailNotificationText(items: NewMailItem[], previews: boolean): NotificationText {
  const [item] = items
  if (previews && item && items.length === 1) return { title: item.sender, body: item.subject }
  const count = `${items.length} new unread ${items.length === 1 ? 'message' : 'messages'}`
  return { title: 'New mail in Tavro', body: count }
}

/**
 * Shows a notification for new mail. It replaces the previous one of the same account, silently if that was shown for a
 * push message: the service worker has already announced the same mail.
 */
export async function showMailNotification(
  target: NotificationTarget,
  scope: string,
  accountId: string,
  items: NewMailItem[],
  { previews, sound }: Pick<NotificationPrefs, 'previews' | 'sound'>,
): Promise<void> {
  const { title, body } = mailNotificationText(items, previews)
  const tag = `${notificationTagPrefix(scope)}${accountId}`
  const isAnnounced = (await target.getNotifications({ tag })).some(({ data }) => objectOf(data).isPushed === true)
  const hasPlayed = sound && !isAnnounced && (await playAlertSound('mail'))
  await target.showNotification(title, {
    body,
    tag,
    ...(isAnnounced ? { icon: notificationIcon() } : newNotificationOptions()),
    data: { scope, accountId, id: items[0]!.id } satisfies MailNotice,
    silent: !sound || hasPlayed || isAnnounced,
  })
}

/** Returns the message of a clicked notification if it belongs to this mailbox. */
export function mailNoticeOf(data: unknown, scope: string, accounts: string[]): MailNotice | null {
  if (!isObject(data) || data.kind === 'calendar' || data.scope !== scope) return null
  const { id } = data
  const accountId = accounts.find((account) => account === data.accountId)
  return accountId !== undefined && isNonEmptyString(id, 1024) ? { scope, accountId, id } : null
}
