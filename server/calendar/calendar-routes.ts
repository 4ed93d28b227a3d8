/*
 * Maps the paths of the calendar API to the classes that answer them. GET routes take the account
 * and the selection from the query and have no guards, while POST routes take `accountId` and
 * `action` from the body and share the guards of `changeGuards()`. A handler creates its object
 * for the one request and leaves the checks of the values to it. Missing parameters are turned
 * into an empty string, undefined or null, depending on what the called method takes.
 */
import { body, csrf, originCheck } from '../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../http/route.ts'
import { CalendarAttachments } from './attachments/calendar-attachments.ts'
import { CalendarManagement } from './calendars/calendar-management.ts'
import { EventEditor } from './events/event-editor.ts'
import { listEvents } from './events/event-range.ts'
import { CalendarAvailability } from './guests/calendar-availability.ts'
import { CalendarsJmap } from './reading/calendars.ts'
import { CalendarReminders } from './reminders/calendar-reminders.ts'

/** In bytes: enough for a long description and many guests. */
const EVENT_LIMIT = 131_072

/**
 * Builds the guards for a route that changes something: the origin, the CSRF token and the body.
 * `what` completes the message about reconnecting. Without a `limit`, `body()` applies its own
 * rule for the size.
 */
const changeGuards = (what: string, limit?: number) => [
  originCheck,
  csrf(`Reconnect before changing ${what}.`),
  body(limit),
]

export const calendarRoutes: Route[] = [
  get('api/calendars', [], (exchange) => calendars(exchange).calendars()),
  get('api/calendar-events', [], (exchange) => {
    const { query } = exchange
    // Without a `position` the list starts at 0, since `Number(null)` is 0. Text that isn't a
    // number arrives as NaN.
    return listEvents(calendars(exchange), {
      after: query.get('after') ?? '',
      before: query.get('before') ?? '',
      timeZone: query.get('timeZone') ?? undefined,
      calendarId: query.get('calendarId') ?? undefined,
      query: query.get('query') ?? undefined,
      queryState: query.get('queryState') ?? undefined,
      position: Number(query.get('position')),
    })
  }),
  get('api/calendar-event', [], async (exchange) => {
    const { query } = exchange
    const expected = { uid: query.get('uid') ?? undefined, recurrenceId: query.get('recurrenceId') ?? undefined }
    // Both requests run at the same time. `writable()` answers false when the support for files
    // can't be determined, so a failing WebDAV request doesn't keep the event from being returned.
    const [event, attachmentsWritable] = await Promise.all([
      calendars(exchange).event(query.get('id'), expected),
      new CalendarAttachments(exchange.connection, query.get('accountId')).writable(),
    ])
    return { ...event, attachmentsWritable }
  }),
  get('api/calendar-editor', [], ({ connection, query }) =>
    new EventEditor(connection, query.get('accountId')).editor(query.get('id'), {
      uid: query.get('uid') ?? '',
      recurrenceId: query.get('recurrenceId') ?? '',
      scope: query.get('scope') ?? '',
    }),
  ),
  post('api/calendar-event-action', changeGuards('the calendar', EVENT_LIMIT), ({ connection, body }) =>
    new EventEditor(connection, body.accountId).save(body.action),
  ),
  get('api/calendar-reminders', [], ({ connection, query }) =>
    new CalendarReminders(connection, query.get('accountId')).reminders(query.get('id'), {
      uid: query.get('uid'),
      recurrenceId: query.get('recurrenceId') || null,
      scope: query.get('scope'),
    }),
  ),
  post('api/calendar-reminders-save', changeGuards('reminders'), ({ connection, body }) =>
    new CalendarReminders(connection, body.accountId).saveReminders(body.action),
  ),
  get('api/calendar-manager', [], ({ connection, query }) =>
    new CalendarManagement(connection, query.get('accountId')).manager(),
  ),
  post('api/calendar-manage', changeGuards('calendar settings'), ({ connection, body }) =>
    new CalendarManagement(connection, body.accountId).manage(body.action),
  ),
  get('api/calendar-availability', [], ({ connection, query }) =>
    new CalendarAvailability(connection, query.get('accountId')).check({
      email: query.get('email'),
      utcStart: query.get('utcStart'),
      utcEnd: query.get('utcEnd'),
    }),
  ),
]

/**
 * Takes the account from the query, so it only suits GET routes. The POST routes have it in their
 * body.
 */
function calendars({ connection, query }: SignedInExchange): CalendarsJmap {
  return new CalendarsJmap(connection, query.get('accountId'))
}
