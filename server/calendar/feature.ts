import type { AppContext, Feature } from '../app-context.ts'
import { attachmentRoutes } from './attachments/attachment-routes.ts'
import { availabilityAccounts } from './calendar-availability.ts'
import { calendarRoutes } from './calendar-routes.ts'
import { calendarMailRoutes } from './mail/calendar-mail-routes.ts'
import { noticeRoutes } from './notices/notice-routes.ts'
import { OpenStreams } from './notices/open-streams.ts'
import { taskRoutes } from './tasks/task-routes.ts'
import { calendarTransferRoutes } from './transfer/transfer-routes.ts'
import { weatherRoutes } from './weather/weather-routes.ts'

export function calendar(app: AppContext): Feature {
  const streams = new OpenStreams(app.now)
  const notices = noticeRoutes(streams)
  return {
    publicRoutes: notices.publicRoutes,
    routes: [
      ...calendarRoutes,
      ...taskRoutes,
      ...calendarTransferRoutes,
      ...calendarMailRoutes,
      ...notices.routes,
      ...attachmentRoutes,
      ...weatherRoutes(app),
    ],
    sessionFacts: ({ server, jmap }) => ({
      calendarAvailabilityAccounts: availabilityAccounts(jmap),
      calendarSchedulingAvailable: server.mailActions === true && server.sending === true,
      calendarAlertsAvailable: jmap.eventSourceUrl !== null && jmap.calendarAccounts.length > 0,
    }),
    close: () => streams.close(),
  }
}
