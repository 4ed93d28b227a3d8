/*
 * Assembles the calendar's routes, stores, session facts and shutdown into one feature. Feeds
 * depend on the vault: without it there is no store and no service, `feedRoutes` receives
 * undefined, and the session reports feeds as unavailable, while the other routes are still
 * registered.
 */
import type { AppContext, Feature } from '../app-context.ts'
import { attachmentRoutes } from './attachments/attachment-routes.ts'
import { calendarRoutes } from './calendar-routes.ts'
import { feedRoutes } from './feeds/feed-routes.ts'
import { FeedService } from './feeds/feed-service.ts'
import { FeedStore } from './feeds/feed-store.ts'
import { availabilityAccounts } from './guests/calendar-availability.ts'
import { calendarMailRoutes } from './mail/calendar-mail-routes.ts'
import { noticeRoutes } from './notices/notice-routes.ts'
import { OpenStreams } from './notices/open-streams.ts'
import { taskRoutes } from './tasks/task-routes.ts'
import { calendarTransferRoutes } from './transfer/transfer-routes.ts'
import { weatherRoutes } from './weather/weather-routes.ts'

export function calendar(app: AppContext): Feature {
  const streams = new OpenStreams(app.now)
  // Limited separately, so that slow feeds can't use up the connections for reminders.
  const feedReads = new OpenStreams(app.now)
  // Called once, so that the public and the other notice routes share the streams that `close`
  // ends.
  const notices = noticeRoutes(streams)
  const store = app.vault?.store('calendar-feeds', (directory, key) => new FeedStore(directory, key))
  const feeds = store && new FeedService(store, app.now, app.feedTransport)
  return {
    publicRoutes: notices.publicRoutes,
    routes: [
      ...calendarRoutes,
      ...taskRoutes,
      ...calendarTransferRoutes,
      ...calendarMailRoutes,
      ...notices.routes,
      ...attachmentRoutes,
      ...feedRoutes(feeds, feedReads),
      ...weatherRoutes(app),
    ],
    scopeStores: store && [store],
    // Computed from the server and session passed in. Scheduling needs both settings to be exactly
    // true, and alerts need an event source as well as a calendar account.
    sessionFacts: ({ server, jmap }) => ({
      calendarAvailabilityAccounts: availabilityAccounts(jmap),
      calendarSchedulingAvailable: server.mailActions === true && server.sending === true,
      calendarFeedsAvailable: feeds !== undefined && jmap.calendarAccounts.length > 0,
      calendarAlertsAvailable: jmap.eventSourceUrl !== null && jmap.calendarAccounts.length > 0,
    }),
    // Both sets of streams are separate objects, so each must be closed here.
    close: () => {
      streams.close()
      feedReads.close()
    },
  }
}
