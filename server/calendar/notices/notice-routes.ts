import { body, csrf, originCheck } from '../../http/guards.ts'
import { type PublicRoute, publicRead, type Route, read, write } from '../../http/route.ts'
import { CalendarAlertActions } from './alert-actions.ts'
import { CalendarNoticeDetail } from './notice-detail.ts'
import type { OpenStreams } from './open-streams.ts'
import { connectedStreams, reminderStream, streamOrigin } from './reminder-streams.ts'

const changing = [originCheck, csrf('Reconnect before changing this reminder.'), body()]

function notice(query: URLSearchParams) {
  const [id, uid, recurrenceId, alertId] = ['id', 'uid', 'recurrenceId', 'alertId'].map((name) => query.get(name))
  return { id, uid, recurrenceId, alertId }
}

export function noticeRoutes(streams: OpenStreams): { publicRoutes: PublicRoute[]; routes: Route[] } {
  return {
    // It finds each of its connections itself.
    publicRoutes: [
      publicRead('api/calendar-alerts-connections', [streamOrigin], (exchange) => connectedStreams(exchange, streams)),
    ],
    routes: [
      read('api/calendar-alerts', [streamOrigin], (exchange) => reminderStream(exchange, streams)),
      read('api/calendar-alert-detail', [], ({ mailServer, query }) =>
        new CalendarNoticeDetail(mailServer, query.get('accountId')).resolve(
          notice(query),
          query.get('purpose') || 'notify',
          query.get('timeZone') || 'UTC',
        ),
      ),
      read('api/calendar-alert-action', [], ({ mailServer, query }) =>
        new CalendarAlertActions(mailServer, query.get('accountId')).options(
          notice(query),
          query.get('timeZone') || 'UTC',
        ),
      ),
      write('api/calendar-alert-action', changing, ({ mailServer, body: { accountId, action } }) =>
        new CalendarAlertActions(mailServer, accountId).save(action),
      ),
    ],
  }
}
