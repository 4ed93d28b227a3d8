import type { Answers } from '../../shared/answers.ts'
import type { EventRange, EventSummary } from '../../shared/calendar.ts'
import type { PublicSession } from '../../shared/session.ts'
import { connectionApi, type Parameters, withParameters } from './request.ts'

/** The calendars of a sign-in, which can have several accounts: each call names the one that it is for. */
export type CalendarSource = ReturnType<typeof calendarSource>

export function calendarSource(session: PublicSession) {
  const connection = connectionApi(session.connectionId, session.connectionVersion)
  const get = <Route extends keyof Answers>(route: Route, parameters: Parameters, signal?: AbortSignal) =>
    connection.api<Route>(withParameters(route, parameters), { signal })

  return {
    accounts: session.calendarAccounts,
    primaryAccountId: session.primaryCalendarAccountId,
    writable: session.mailActionsAvailable,

    calendars: async (accountId: string, signal?: AbortSignal) => (await get('calendars', { accountId }, signal)).items,
    list: (accountId: string, wanted: EventRange, signal?: AbortSignal) =>
      get('calendar-events', { accountId, ...wanted }, signal),
    /** Fails when the id has come to mean another event, or another date of the series, since it was listed. */
    event: (
      accountId: string,
      { id, uid, recurrenceId }: Pick<EventSummary, 'id' | 'uid' | 'recurrenceId'>,
      signal?: AbortSignal,
    ) => get('calendar-event', { accountId, id, uid, recurrenceId: recurrenceId ?? '' }, signal),
  }
}
