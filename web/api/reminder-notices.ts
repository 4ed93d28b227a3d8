import type { AlertDetail, CalendarAlertNotice } from '../../shared/calendar/reminders.ts'
import { isNonEmptyLine } from '../../shared/lib/json.ts'
import { nullable, oneOf, record } from '../../shared/lib/record.ts'
import { notificationTagPrefix, visibleNotifications } from '../lib/notification-target.ts'

/** The data of a reminder's notification. */
export interface CalendarReminderNotice extends CalendarAlertNotice {
  kind: 'calendar'
  /** The mailbox, as identified by `pushScope`. */
  scope: string
}

/** A reminder whose notification was clicked, with the connection that it came from. */
export interface ClickedReminder extends CalendarReminderNotice {
  connectionId: string
  connectionVersion: string
}

const isShortText = (value: unknown): value is string => isNonEmptyLine(value, 2048)
const isLocalTime = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/.test(value)
const isReminder = record<CalendarReminderNotice>({
  kind: oneOf('calendar'),
  scope: isShortText,
  accountId: isShortText,
  id: isShortText,
  uid: isShortText,
  recurrenceId: nullable(isLocalTime),
  alertId: isShortText,
})

/** Returns the reminder in the data of a notification or a server event, or null if it isn't one of this mailbox. */
export function calendarNoticeOf(data: unknown, scope: string, accounts: string[]): CalendarReminderNotice | null {
  if (!isReminder(data) || data.scope !== scope || !accounts.includes(data.accountId)) return null
  const { accountId, id, uid, recurrenceId, alertId } = data
  return { kind: 'calendar', scope, accountId, id, uid, recurrenceId, alertId }
}

/** Returns a key that is unique within the mailbox. */
export function reminderKey({ accountId, id, uid, recurrenceId, alertId }: CalendarAlertNotice): string {
  return JSON.stringify([accountId, id, uid, recurrenceId, alertId])
}

/** A reminder that is shown inside the page. */
export interface DueReminder {
  notice: CalendarReminderNotice
  about: Exclude<AlertDetail, { item: null }>
}

type ReminderMessage = { due: DueReminder } | { over: CalendarReminderNotice }

const CHANNEL = 'tavro-reminders'

/**
 * Sends a message to all open tabs, including this one. Any of them may receive a reminder from the server, or dismiss
 * it.
 */
export function broadcastReminder(message: ReminderMessage): void {
  const channel = new BroadcastChannel(CHANNEL)
  channel.postMessage(message)
  channel.close()
}

/** Calls the listener for each message. The returned function unsubscribes it. */
export function onReminderBroadcast(listener: (message: ReminderMessage) => void): () => void {
  const channel = new BroadcastChannel(CHANNEL)
  channel.addEventListener('message', ({ data }) => listener(data))
  return () => channel.close()
}

/**
 * Closes a reminder in all tabs and its notification, after it was dismissed or snoozed in the calendar. Never fails.
 */
export async function closeCalendarReminderNotification(notice: CalendarReminderNotice): Promise<void> {
  const { scope, accountId } = notice
  broadcastReminder({ over: notice })
  for (const notification of await visibleNotifications(notificationTagPrefix(scope, 'calendar'))) {
    const other = calendarNoticeOf(notification.data, scope, [accountId])
    if (other && reminderKey(other) === reminderKey(notice)) notification.close()
  }
}
