/*
 * Types the calendar, task, alert, weather and attachment routes for both ends of the local API. A
 * route name is the key that links its response in one interface to its body in the other, and
 * `ApiResponses` and `ApiRequests` merge both into the types of the whole API. Nothing here exists
 * at run time, so a body that matches its type on the page still has to be checked on the server.
 */
import type {
  AvailabilityResult,
  CalendarChange,
  CalendarList,
  CalendarManagerView,
  EventAction,
  EventActionResult,
  EventDetail,
  EventEditorView,
  EventPage,
  ReminderAction,
  ReminderView,
} from './calendar.ts'
import type { AlertAction, AlertActionResult, AlertDetail, AlertOptions } from './reminders.ts'
import type { TaskAction, TaskEditorView, TaskPage, TaskStatusAction, TaskView } from './tasks.ts'
import type { WeatherPlace, WeatherReport } from './weather.ts'

/**
 * Keys share one namespace with the other features, because `ApiResponses` extends them all: the
 * same key with a different type elsewhere doesn't compile.
 */
export interface CalendarResponses {
  calendars: CalendarList
  'calendar-events': EventPage
  'calendar-event': EventDetail & { attachmentsWritable: boolean }
  'calendar-editor': EventEditorView
  'calendar-event-action': EventActionResult
  'calendar-reminders': ReminderView
  'calendar-reminders-save': EventActionResult
  'calendar-manager': CalendarManagerView
  'calendar-manage': EventActionResult
  'calendar-availability': AvailabilityResult
  tasks: TaskPage
  'task-editor': TaskEditorView
  'task-action': EventActionResult
  'calendar-task': TaskView
  'calendar-task-status': EventActionResult
  'calendar-attachment': undefined
  /** Whether files can be attached to events in an account. */
  'calendar-attachments': { writable: boolean }
  'calendar-weather': WeatherReport
  'calendar-attachment-add': EventDetail & { attachmentsWritable: boolean }
  'calendar-attachment-remove': EventDetail & { attachmentsWritable: boolean }
  'calendar-alerts': undefined
  'calendar-alerts-connections': undefined
  'calendar-alert-detail': AlertDetail
  /** GET returns `AlertOptions`, POST `AlertActionResult`. */
  'calendar-alert-action': AlertOptions | AlertActionResult
}

/**
 * Most bodies wrap an `action` with its account, but `calendar-weather` takes the place itself,
 * without an account id, and `calendar-attachment-remove` names its target directly by `id` and
 * `linkId`.
 */
export interface CalendarRequests {
  'calendar-event-action': { accountId: string; action: EventAction }
  'calendar-reminders-save': { accountId: string; action: ReminderAction }
  'calendar-manage': { accountId: string; action: CalendarChange }
  'task-action': { accountId: string; action: TaskAction }
  'calendar-task-status': { accountId: string; action: TaskStatusAction }
  'calendar-weather': WeatherPlace
  'calendar-attachment-remove': { accountId: string; id: string; linkId: string }
  'calendar-alert-action': { accountId: string; action: AlertAction }
}
