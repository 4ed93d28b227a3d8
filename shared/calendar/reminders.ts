import type { EventSummary, TaskSummary } from './calendar.ts'

/** A reminder that is due. */
export interface CalendarAlertNotice {
  accountId: string
  /** The event or task, or the series of a date. */
  id: string
  uid: string
  recurrenceId: string | null
  /** The name of the reminder within the event, or within the calendar's own ones. */
  alertId: string
}

/** One connection of a stream for several, in the `source` of its address. */
export interface ReminderSource {
  connectionId: string
  connectionVersion?: string
  accounts: string[]
}

/** `item` is null when there is nothing to remind of any more. */
export type AlertDetail = { item: null } | { item: EventSummary; kind: 'event' } | { item: TaskSummary; kind: 'task' }

export interface AlertOptions {
  active: boolean
  /** Whether it can be dismissed and snoozed. */
  canChange: boolean
  /** Binds the action to what was shown here. */
  revision: string
  title: string
}

export type AlertAction = Omit<CalendarAlertNotice, 'accountId'> & {
  timeZone?: string
  revision: string
  /** A UUID made by the page for this action and its retries. */
  operationId: string
} & ({ kind: 'dismiss'; minutes?: null } | { kind: 'snooze'; minutes: number })

export interface AlertActionResult {
  id: string
  kind: 'dismiss' | 'snooze'
  /** The new reminder after a snooze. */
  snoozeId: string | null
  /** It was done before. */
  unchanged?: true
}
