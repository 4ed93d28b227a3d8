import { body, csrf, largeBody, longWork, noIdleLimit, originCheck } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { post, type Route } from '../../http/route.ts'
import { CalendarExport } from './calendar-export.ts'
import { CalendarImport } from './calendar-import.ts'

const EXPORT_LIMIT = 8192
/** A file of 16 MiB as JSON text, in which many characters are written longer. */
const FILE_LIMIT = 33_554_432
const importing = [originCheck, csrf('Reconnect before importing a calendar.'), longWork, ...largeBody(FILE_LIMIT)]

export const calendarTransferRoutes: Route[] = [
  // Thousands of entries take many calls in a row before the first byte of the reply.
  post(
    'api/calendar-export',
    [originCheck, csrf('Reconnect before downloading a calendar.'), body(EXPORT_LIMIT), noIdleLimit, longWork],
    ({ mailServer, body }) => new CalendarExport(mailServer, body.accountId).download(body.options),
  ),
  // A large file goes on to the mail server first, perhaps on a slow line.
  post('api/calendar-import-file', [...importing, noIdleLimit], ({ mailServer, body, response }) =>
    new CalendarImport(mailServer, body.accountId).prepare(body.format, body.text, disconnectSignal(response)),
  ),
  post('api/calendar-import-preview', importing, ({ mailServer, body }) =>
    new CalendarImport(mailServer, body.accountId).preview(body.entries),
  ),
  post('api/calendar-import', importing, ({ mailServer, body }) =>
    new CalendarImport(mailServer, body.accountId).importEntry(body.action),
  ),
]
