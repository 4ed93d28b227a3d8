import type { EventSummary, TaskSummary } from '../../shared/calendar/calendar.ts'
import type { TaskAddress } from '../../shared/calendar/tasks.ts'
import type { CalendarReminderNotice } from '../api/reminder-notices.ts'
import type { EventDialogAction } from '../events/EventDialog.tsx'
import type { EventMoveDraft } from './event-move.ts'

/** The one dialog of the calendar that is open. */
export type CalendarDialog =
  /** With the reminder that led to it, or with what its context menu asked for. */
  | { kind: 'event'; event: EventSummary; reminder?: CalendarReminderNotice; action?: EventDialogAction }
  | ({ kind: 'edit-event' } & EventEditorRequest)
  /** `inDetails` when they were open before, and are to come back. */
  | { kind: 'event-reminders'; event: EventSummary; inDetails?: boolean }
  | { kind: 'task'; task: TaskSummary; reminder?: CalendarReminderNotice }
  /** Without a task a new one begins. */
  | { kind: 'edit-task'; task?: TaskSummary | TaskReference }
  | { kind: 'subscriptions' | 'birthdays' | 'manage-calendars' | 'import' | 'export' }

/** Without an event a new one begins. */
export interface EventEditorRequest {
  event?: EventSummary
  /** The selected one when it is missing. */
  date?: string
  /** After midnight. */
  minutes?: number
  duration?: number
  /** The event was moved in a grid. */
  timeChange?: EventMoveDraft
}

export interface TaskReference {
  id: string
  uid: string
  /** One date of a series. */
  occurrence?: Omit<TaskAddress, 'uid'>
}
