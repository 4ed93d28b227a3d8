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
}

export interface CalendarRequests {
  'calendar-event-action': { accountId: string; action: EventAction }
  'calendar-reminders-save': { accountId: string; action: ReminderAction }
  'calendar-manage': { accountId: string; action: CalendarChange }
}
