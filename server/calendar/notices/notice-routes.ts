/*
 * Maps the HTTP paths of calendar reminders to the code that answers them: two streams, the event
 * behind a reminder, and the actions on it. The GET routes take the reminder from the query, with
 * `notify` and `UTC` as defaults, while saving takes it from the request body.
 */
import { body, csrf, originCheck } from '../../http/guards.ts'
import { get, type PublicRoute, post, publicGet, type Route } from '../../http/route.ts'
import { CalendarAlertActions } from './alert-actions.ts'
import { CalendarNoticeDetail } from './notice-detail.ts'
import type { OpenStreams } from './open-streams.ts'
import { combinedReminderStream, reminderStream, streamOrigin } from './reminder-streams.ts'

/**
 * Only the POST route needs these, because it changes a reminder.
 */
const changeGuards = [originCheck, csrf('Reconnect before changing this reminder.'), body()]

/**
 * A parameter that is not in the query becomes null. Nothing is validated here:
 * `CalendarNoticeDetail.inspect` rejects an incomplete reminder with INVALID_CALENDAR_ALERT, and
 * treats an empty `recurrenceId` like null.
 */
function noticeFrom(query: URLSearchParams) {
  const [id, uid, recurrenceId, alertId] = ['id', 'uid', 'recurrenceId', 'alertId'].map((name) => query.get(name))
  return { id, uid, recurrenceId, alertId }
}

export function noticeRoutes(streams: OpenStreams): { publicRoutes: PublicRoute[]; routes: Route[] } {
  return {
    // Public, because it selects several connections itself.
    publicRoutes: [
      publicGet('api/calendar-alerts-connections', [streamOrigin], (exchange) =>
        combinedReminderStream(exchange, streams),
      ),
    ],
    routes: [
      get('api/calendar-alerts', [streamOrigin], (exchange) => reminderStream(exchange, streams)),
      get('api/calendar-alert-detail', [], ({ connection, query }) =>
        new CalendarNoticeDetail(connection, query.get('accountId')).resolve(
          noticeFrom(query),
          query.get('purpose') || 'notify',
          query.get('timeZone') || 'UTC',
        ),
      ),
      get('api/calendar-alert-action', [], ({ connection, query }) =>
        new CalendarAlertActions(connection, query.get('accountId')).options(
          noticeFrom(query),
          query.get('timeZone') || 'UTC',
        ),
      ),
      post('api/calendar-alert-action', changeGuards, ({ connection, body: { accountId, action } }) =>
        new CalendarAlertActions(connection, accountId).save(action),
      ),
    ],
  }
}
