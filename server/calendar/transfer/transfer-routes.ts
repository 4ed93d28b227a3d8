import { body, csrf, largeBody, longWork, noIdleLimit, originCheck } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { post, type Route } from '../../http/route.ts'
import { CalendarExport } from './calendar-export.ts'
import { CalendarImport } from './calendar-import.ts'

const OPTIONS_LIMIT = 8192
/** A file of 16 MiB as a JSON string, in which many characters take more space. */
const FILE_LIMIT = 33_554_432
const importGuards = [originCheck, csrf('Reconnect before importing a calendar.'), longWork, ...largeBody(FILE_LIMIT)]

export const calendarTransferRoutes: Route[] = [
  // Thousands of entries take many requests before the response starts.
  post(
    'api/calendar-export',
    [originCheck, csrf('Reconnect before downloading a calendar.'), body(OPTIONS_LIMIT), noIdleLimit, longWork],
    ({ connection, body }) => new CalendarExport(connection, body.accountId).download(body.options),
  ),
  // A large file is uploaded to the mail server first, which can be slow.
  post('api/calendar-import-file', [...importGuards, noIdleLimit], ({ connection, body, response }) =>
    new CalendarImport(connection, body.accountId).prepare(body.format, body.text, disconnectSignal(response)),
  ),
  post('api/calendar-import-preview', importGuards, ({ connection, body }) =>
    new CalendarImport(connection, body.accountId).preview(body.entries),
  ),
  post('api/calendar-import', importGuards, ({ connection, body }) =>
    new CalendarImport(connection, body.accountId).importEntry(body.action),
  ),
]
