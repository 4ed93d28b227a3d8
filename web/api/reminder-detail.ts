import type { AlertDetail, CalendarAlertNotice } from '../../shared/calendar/reminders.ts'
import { localTimeZone } from '../lib/local-date-time.ts'
import { connectionApi, withParameters } from './request.ts'

/** What a reminder is about. To "notify" it must still be active, to "open" it need not. */
export function fetchCalendarAlertDetail(
  { accountId, id, uid, recurrenceId, alertId }: CalendarAlertNotice,
  purpose: 'notify' | 'open',
  signal: AbortSignal | undefined,
  connectionId: string,
  connectionVersion?: string,
  /** On whose clock the date of a series is told. */
  timeZone = localTimeZone(),
): Promise<AlertDetail> {
  const asked = { accountId, id, uid, recurrenceId: recurrenceId ?? '', alertId, purpose, timeZone }
  return connectionApi(connectionId, connectionVersion).api(withParameters('calendar-alert-detail', asked), { signal })
}
