/*
 * Turns a session into an object whose functions call the calendar, task, alert, import and
 * attachment routes. Most go through the helpers of `sessionApi`; attachments use the connection
 * directly, because a file is sent as the raw body. Account lists and availability flags are read
 * from the session when the object is made, so a new session needs a new object. `feeds` exists
 * only if the session offers calendar feeds, so callers have to test for it.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiRequests } from '../../shared/api.ts'
import type { EventRange, EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarExportOptions } from '../../shared/calendar/calendar-files.ts'
import type {
  AlertAction,
  AlertActionResult,
  AlertOptions,
  CalendarAlertNotice,
} from '../../shared/calendar/reminders.ts'
import type { TaskAddress, TaskQuery } from '../../shared/calendar/tasks.ts'
import type { WeatherPlace } from '../../shared/calendar/weather.ts'
import { connectionKey } from './draft-scope.ts'
import { groupAccounts } from './group-accounts.ts'
import { withParameters } from './request.ts'
import { sessionApi } from './session-api.ts'

/** The calendars of a sign-in. It can have several accounts, so each call names one. */
export type CalendarSource = ReturnType<typeof calendarSource>

/**
 * Identifies an event or an occurrence as it was listed. The uid is included because the server may have reused the id
 * since.
 */
export type ListedEvent = Pick<EventSummary, 'id' | 'uid' | 'recurrenceId'>

const FEED_TIMEOUT_MS = 45_000
const ATTACHMENT_TIMEOUT_MS = 300_000

export function calendarSource(session: PublicSession) {
  const { connection, get, post, action } = sessionApi(session)
  // Picks just the three identifying fields, so a whole event summary can be passed in without its
  // other fields ending up in the request. `??` replaces a null or undefined `recurrenceId`, so
  // the parameter is a string in either case.
  const eventParameters = ({ id, uid, recurrenceId }: ListedEvent) => ({ id, uid, recurrenceId: recurrenceId ?? '' })

  return {
    accounts: session.calendarAccounts,
    primaryAccountId: session.primaryCalendarAccountId,
    groupAccounts: groupAccounts(session),
    writable: session.mailActionsAvailable,
    schedulingAvailable: session.calendarSchedulingAvailable,
    availabilityAccounts: session.calendarAvailabilityAccounts,
    connectionId: session.connectionId,
    connectionVersion: session.connectionVersion,
    legacyCalendarAlerts: session.legacyCalendarAlerts,
    /** The key under which the weather settings are stored. */
    weatherScope: connectionKey(session),

    calendars: async (accountId: string, signal?: AbortSignal) => (await get('calendars', { accountId }, signal)).items,
    list: (accountId: string, range: EventRange, signal?: AbortSignal) =>
      get('calendar-events', { accountId, ...range }, signal),
    /** Fails if the id belongs to another event or occurrence by now. */
    event: (accountId: string, event: ListedEvent, signal?: AbortSignal) =>
      get('calendar-event', { accountId, ...eventParameters(event) }, signal),
    editor: (accountId: string, event: ListedEvent, scope: EventScope, signal?: AbortSignal) =>
      get('calendar-editor', { accountId, ...eventParameters(event), scope }, signal),
    save: action('calendar-event-action'),

    invitation: (accountId: string, event: ListedEvent, scope: EventScope, signal?: AbortSignal) =>
      get('calendar-invitation', { accountId, ...eventParameters(event), scope }, signal),
    respond: action('calendar-respond'),
    availability: (
      accountId: string,
      query: { email: string; utcStart: string; utcEnd: string },
      signal?: AbortSignal,
    ) => get('calendar-availability', { accountId, ...query }, signal),

    reminders: (accountId: string, event: ListedEvent, scope: EventScope, signal?: AbortSignal) =>
      get('calendar-reminders', { accountId, ...eventParameters(event), scope }, signal),
    saveReminders: action('calendar-reminders-save'),
    // Takes `recurrenceId` out of the notice to give it the same fallback as in `eventParameters`,
    // and sends the rest unchanged. The cast narrows the response, since `alertAction` uses the
    // same route with another result.
    alertOptions: (
      accountId: string,
      { recurrenceId, ...alert }: Omit<CalendarAlertNotice, 'accountId'> & { timeZone: string },
      signal?: AbortSignal,
    ) =>
      get(
        'calendar-alert-action',
        { accountId, ...alert, recurrenceId: recurrenceId ?? '' },
        signal,
      ) as Promise<AlertOptions>,
    // Posts to the route that `alertOptions` reads, so the result is narrowed here too. Nothing
    // checks it at run time.
    alertAction: (accountId: string, request: AlertAction) =>
      action('calendar-alert-action')(accountId, request) as Promise<AlertActionResult>,

    manager: (accountId: string, signal?: AbortSignal) => get('calendar-manager', { accountId }, signal),
    manage: action('calendar-manage'),

    export: (accountId: string, options: CalendarExportOptions, signal?: AbortSignal) =>
      post('calendar-export', { accountId, options }, signal, 0),
    prepareImport: (accountId: string, format: 'ics' | 'json', text: string, signal?: AbortSignal) =>
      post('calendar-import-file', { accountId, format, text }, signal, 0),
    previewImport: (accountId: string, entries: Record<string, unknown>[], signal?: AbortSignal) =>
      post('calendar-import-preview', { accountId, entries }, signal),
    importEntry: action('calendar-import'),

    // Names no account, unlike the other calls: the place is all that is sent.
    weather: (place: WeatherPlace, signal?: AbortSignal) => post('calendar-weather', place, signal),

    tasks: (accountId: string, query: Omit<TaskQuery, 'position'> & { position?: number }, signal?: AbortSignal) =>
      get('tasks', { accountId, ...query }, signal),
    task: (accountId: string, id: string, address: TaskAddress, signal?: AbortSignal) =>
      get('calendar-task', { accountId, id, ...address }, signal),
    // Without `occurrence` the spread adds nothing, and the task is addressed by id and uid alone.
    // With it, `scope` and the fields of the occurrence are added. It follows `signal`, so a
    // caller without a signal has to pass undefined first.
    taskEditor: (
      accountId: string,
      id: string,
      uid: string,
      signal?: AbortSignal,
      occurrence?: Omit<TaskAddress, 'uid'>,
    ) => get('task-editor', { accountId, id, uid, ...(occurrence && { scope: 'occurrence', ...occurrence }) }, signal),
    saveTask: action('task-action'),
    completeTask: action('calendar-task-status'),

    keepsFiles: async (accountId: string, signal?: AbortSignal) =>
      (await get('calendar-attachments', { accountId }, signal)).writable,
    // Bypasses `post`, as the body is the file itself, and therefore sets the CSRF header by hand.
    // Header values can't carry arbitrary Unicode, so the name is percent-encoded: `ä.pdf` is sent
    // as `%C3%A4.pdf`. Browsers leave `type` empty for files they can't classify, hence the
    // generic type. No signal is taken, so callers can't cancel an upload.
    addAttachment: async (accountId: string, id: string, file: File) => {
      const response = await connection.request(withParameters('calendar-attachment-add', { accountId, id }), {
        method: 'POST',
        headers: {
          'content-type': file.type || 'application/octet-stream',
          'x-tavro-filename': encodeURIComponent(file.name),
          'x-tavro-csrf': session.csrf,
        },
        body: file,
        timeoutMs: ATTACHMENT_TIMEOUT_MS,
      })
      // `connection.request` gives a raw response, so the JSON is read here and typed like the
      // answer of `connection.api` for this route. The cast checks nothing at run time.
      return (await response.json()) as Awaited<ReturnType<typeof connection.api<'calendar-attachment-add'>>>
    },
    removeAttachment: (accountId: string, id: string, linkId: string) =>
      post('calendar-attachment-remove', { accountId, id, linkId }),
    attachmentUrl: (accountId: string, id: string, link: string) =>
      connection.url(withParameters('calendar-attachment', { accountId, id, link })),

    ...(session.calendarFeedsAvailable && {
      feeds: {
        list: (accountId: string, signal?: AbortSignal) => get('calendar-feeds', { accountId }, signal),
        save: action('calendar-feeds'),
        // The type leaves `accountId` out of `request`, because the spread comes last and would
        // replace the account named first.
        events: (
          accountId: string,
          request: Omit<ApiRequests['calendar-feed-events'], 'accountId'>,
          signal?: AbortSignal,
        ) => post('calendar-feed-events', { accountId, ...request }, signal, FEED_TIMEOUT_MS),
      },
    }),
  }
}
