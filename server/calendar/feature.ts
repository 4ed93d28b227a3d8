import type { Feature } from '../app-context.ts'
import { availabilityAccounts } from './calendar-availability.ts'
import { calendarRoutes } from './calendar-routes.ts'
import { calendarMailRoutes } from './mail/calendar-mail-routes.ts'
import { taskRoutes } from './task-routes.ts'

export function calendar(): Feature {
  return {
    routes: [...calendarRoutes, ...taskRoutes, ...calendarMailRoutes],
    sessionFacts: ({ server, jmap }) => ({
      calendarAvailabilityAccounts: availabilityAccounts(jmap),
      calendarSchedulingAvailable: server.mailActions === true && server.sending === true,
    }),
  }
}
