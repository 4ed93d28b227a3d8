/*
 * Maps the HTTP endpoints for calendar files in messages to the code that previews, answers, adds,
 * updates or cancels them. The GET routes describe what could be done and have no guards; the POST
 * routes make the change and go through `changeGuards`. Updating and cancelling work in pairs: the
 * client gets targets from the GET route and posts the reviewed ones back as `body.targets`.
 * Handlers create their objects per request, so no state is shared between calls.
 */
import type { MailCalendarSelection } from '../../../shared/calendar/calendar-mail.ts'
import { body, csrf, originCheck } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { get, post, type Route } from '../../http/route.ts'
import { CalendarInvitations } from './calendar-invitations.ts'
import { addFromMail } from './calendar-mail-add.ts'
import { CalendarMailCancel } from './calendar-mail-cancel.ts'
import { calendarMailPreview } from './calendar-mail-preview.ts'
import { CalendarMailUpdate } from './calendar-mail-update.ts'

/** Enough for a hundred reviewed entries. */
const REVIEW_LIMIT = 65_536

/**
 * Only the two routes that receive `body.targets` pass a limit. With 65,536 bytes for a hundred
 * entries, about 655 bytes remain for each.
 */
const changeGuards = (message: string, limit?: number) => [originCheck, csrf(message), body(limit)]

export const calendarMailRoutes: Route[] = [
  get('api/calendar-mail', [], ({ connection, query, response }) => {
    // Hides the `selection` function below. Missing parameters stay null here, whereas that
    // function turns them into empty strings.
    const selection = {
      messageId: query.get('id'),
      partId: query.get('partId'),
      calendarAccountId: query.get('calendarAccountId'),
    }
    return calendarMailPreview(connection, query.get('accountId'), selection, disconnectSignal(response))
  }),
  get('api/calendar-invitation', [], ({ connection, query }) =>
    new CalendarInvitations(connection, query.get('accountId')).invitation(query.get('id'), {
      uid: query.get('uid'),
      recurrenceId: query.get('recurrenceId') || null,
      scope: query.get('scope'),
    }),
  ),
  post(
    'api/calendar-respond',
    changeGuards('Reconnect before responding to this invitation.'),
    ({ connection, body }) => new CalendarInvitations(connection, body.accountId).respond(body.action),
  ),
  post('api/calendar-mail-add', changeGuards('Reconnect before adding this calendar event.'), ({ connection, body }) =>
    addFromMail(connection, body.accountId, body.calendarAccountId, body.action),
  ),
  get('api/calendar-mail-update-preview', [], ({ connection, query, response }) =>
    new CalendarMailUpdate(connection, query.get('accountId'), query.get('calendarAccountId')).preview(
      selection(query),
      disconnectSignal(response),
    ),
  ),
  post(
    'api/calendar-mail-update',
    changeGuards('Reconnect before updating this meeting.', REVIEW_LIMIT),
    ({ connection, body }) =>
      new CalendarMailUpdate(connection, body.accountId, body.calendarAccountId).apply(body.selection, body.targets),
  ),
  get('api/calendar-mail-cancellation', [], ({ connection, query, response }) =>
    new CalendarMailCancel(connection, query.get('accountId'), query.get('calendarAccountId')).preview(
      selection(query),
      disconnectSignal(response),
    ),
  ),
  post(
    'api/calendar-mail-cancel',
    changeGuards('Reconnect before removing a cancelled event.', REVIEW_LIMIT),
    ({ connection, body }) =>
      new CalendarMailCancel(connection, body.accountId, body.calendarAccountId).remove(body.selection, body.targets),
  ),
]

/**
 * Used by the GET routes only; the POST routes pass on `body.selection` as received. The values
 * aren't checked here, so the receiving class has to validate them.
 */
function selection(query: URLSearchParams): MailCalendarSelection {
  return {
    messageId: query.get('messageId') ?? '',
    partId: query.get('partId') ?? '',
    sourceRevision: query.get('sourceRevision') ?? '',
  }
}
