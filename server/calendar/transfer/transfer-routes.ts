import { body, csrf, noIdleLimit, originCheck } from '../../http/guards.ts'
import { type Route, write } from '../../http/route.ts'
import { CalendarExport } from './calendar-export.ts'

const EXPORT_LIMIT = 8192

export const calendarTransferRoutes: Route[] = [
  // Thousands of entries take many calls in a row before the first byte of the reply.
  write(
    'api/calendar-export',
    [originCheck, csrf('Reconnect before downloading a calendar.'), body(EXPORT_LIMIT), noIdleLimit],
    ({ mailServer, body }) => new CalendarExport(mailServer, body.accountId).download(body.options),
  ),
]
