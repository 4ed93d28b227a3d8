import type { EventSummary, TaskSummary } from '../../shared/calendar/calendar.ts'
import type { TaskAddress } from '../../shared/calendar/tasks.ts'
import type { CalendarReminderNotice } from '../api/reminder-notices.ts'
import type { EventDialogAction } from '../events/EventDialog.tsx'
import type { EventMoveDraft } from './event-move.ts'

/** The dialog that is open in the calendar. Only one can be open at a time. */
export type CalendarDialog =
  /** `reminder` is the clicked reminder that opened the event, `action` was selected in its context menu. */
  | { kind: 'event'; event: EventSummary; reminder?: CalendarReminderNotice; action?: EventDialogAction }
  | ({ kind: 'edit-event' } & EventEditorRequest)
  /** `returnsToDetails` is set if the reminders were opened from the event details. */
  | { kind: 'event-reminders'; event: EventSummary; returnsToDetails?: boolean }
  | { kind: 'task'; task: TaskSummary; reminder?: CalendarReminderNotice }
  /** Without `task`, the dialog creates one. */
  | { kind: 'edit-task'; task?: TaskSummary | TaskReference }
  | { kind: 'subscriptions' | 'birthdays' | 'manage-calendars' | 'import' | 'export' }

/** Opens the event editor. Without `event`, it creates one. */
export interface EventEditorRequest {
  event?: EventSummary
  /** The date of a new event. Defaults to the selected date. */
  date?: string
  /** In minutes after midnight. */
  minutes?: number
  duration?: number
  /** Set if the event was moved or resized in the time grid. */
  timeChange?: EventMoveDraft
}

export interface TaskReference {
  id: string
  uid: string
  /** Undefined for the whole series. */
  occurrence?: Omit<TaskAddress, 'uid'>
}
