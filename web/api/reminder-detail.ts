import type { AlertDetail, CalendarAlertNotice } from '../../shared/calendar/reminders.ts'
import { localTimeZone } from '../lib/local-date-time.ts'
import { connectionApi, withParameters } from './request.ts'

/**
 * Loads the event or task of a reminder. For the purpose "notify" the reminder must still be active, for "open" it need
 * not be.
 */
export function fetchCalendarAlertDetail(
  { accountId, id, uid, recurrenceId, alertId }: CalendarAlertNotice,
  purpose: 'notify' | 'open',
  signal: AbortSignal | undefined,
  connectionId: string,
  connectionVersion?: string,
  /** The time zone of `recurrenceId`. */
  timeZone = localTimeZone(),
): Promise<AlertDetail> {
  const parameters = { accountId, id, uid, recurrenceId: recurrenceId ?? '', alertId, purpose, timeZone }
  return connectionApi(connectionId, connectionVersion).api(withParameters('calendar-alert-detail', parameters), {
    signal,
  })
}
