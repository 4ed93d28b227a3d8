/*
 * Types the calendar and task routes, with answers in one interface and posted bodies in another
 * under the same keys. The posted bodies share one shape: an account id plus an action whose type
 * depends on the route.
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
import type { TaskAction, TaskEditorView, TaskPage, TaskStatusAction, TaskView } from './tasks.ts'

export interface CalendarAnswers {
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
}

/**
 * Each key here also exists in `CalendarAnswers`, but not the reverse: `calendar-events`, for
 * example, has an answer type and no body type.
 */
export interface CalendarRequests {
  'calendar-event-action': { accountId: string; action: EventAction }
  'calendar-reminders-save': { accountId: string; action: ReminderAction }
  'calendar-manage': { accountId: string; action: CalendarChange }
  'task-action': { accountId: string; action: TaskAction }
  'calendar-task-status': { accountId: string; action: TaskStatusAction }
}
