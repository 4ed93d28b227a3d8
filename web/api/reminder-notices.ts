import type { AlertDetail, CalendarAlertNotice } from '../../shared/calendar/reminders.ts'
import { isNonEmptyLine } from '../../shared/lib/json.ts'
import { nullable, oneOf, record } from '../../shared/lib/record.ts'
import { notificationTagPrefix, visibleNotifications } from '../lib/notification-target.ts'

/** What the notification of a reminder carries. */
export interface CalendarReminderNotice extends CalendarAlertNotice {
  kind: 'calendar'
  /** The mailbox identity, as `pushScope` names it. */
  scope: string
}

/** A reminder whose notification the user clicked, and the sign-in that told of it. */
export interface ClickedReminder extends CalendarReminderNotice {
  connectionId: string
  connectionVersion: string
}

const isName = (value: unknown): value is string => isNonEmptyLine(value, 2048)
const isLocalTime = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/.test(value)
const isReminder = record<CalendarReminderNotice>({
  kind: oneOf('calendar'),
  scope: isName,
  accountId: isName,
  id: isName,
  uid: isName,
  recurrenceId: nullable(isLocalTime),
  alertId: isName,
})

/** The reminder that a notification or the stream names, when it is one of this mailbox. */
export function calendarNoticeOf(data: unknown, scope: string, accounts: string[]): CalendarReminderNotice | null {
  if (!isReminder(data) || data.scope !== scope || !accounts.includes(data.accountId)) return null
  const { accountId, id, uid, recurrenceId, alertId } = data
  return { kind: 'calendar', scope, accountId, id, uid, recurrenceId, alertId }
}

/** Names a reminder among all of its mailbox. */
export function reminderKey({ accountId, id, uid, recurrenceId, alertId }: CalendarAlertNotice): string {
  return JSON.stringify([accountId, id, uid, recurrenceId, alertId])
}

/** A reminder that the windows of the page show themselves. */
export interface DueReminder {
  notice: CalendarReminderNotice
  about: Exclude<AlertDetail, { item: null }>
}

type ReminderNews = { due: DueReminder } | { over: CalendarReminderNotice }

const WINDOWS = 'tavro-reminders'

/** Any tab may hear of a reminder, or settle it: this tells all of them, its own page too. */
export function broadcastReminder(news: ReminderNews): void {
  const channel = new BroadcastChannel(WINDOWS)
  channel.postMessage(news)
  channel.close()
}

/** The result ends it. */
export function onReminderBroadcast(take: (news: ReminderNews) => void): () => void {
  const channel = new BroadcastChannel(WINDOWS)
  channel.addEventListener('message', ({ data }) => take(data))
  return () => channel.close()
}

/** Takes a reminder away wherever it is shown, once it was dismissed or snoozed in the calendar. Never fails. */
export async function closeCalendarReminderNotification(notice: CalendarReminderNotice): Promise<void> {
  const { scope, accountId } = notice
  broadcastReminder({ over: notice })
  for (const notification of await visibleNotifications(notificationTagPrefix(scope, 'calendar'))) {
    const shown = calendarNoticeOf(notification.data, scope, [accountId])
    if (shown && reminderKey(shown) === reminderKey(notice)) notification.close()
  }
}
