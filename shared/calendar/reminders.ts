import type { EventSummary, TaskSummary } from './calendar.ts'

/** A reminder that is due. */
export interface CalendarAlertNotice {
  accountId: string
  /** The id of the event or task. For an occurrence, that of its series. */
  id: string
  uid: string
  recurrenceId: string | null
  /** The key of the reminder in the event, or in the default reminders of the calendar. */
  alertId: string
}

/** A reminder of which the server knows when it is due, so that it can be sent again after an interruption. */
export interface DueNotice extends CalendarAlertNotice {
  /** In milliseconds. */
  time: number
}

/** One of the connections whose reminders are combined in a stream. Sent as JSON in the `source` parameter. */
export interface ReminderSource {
  connectionId: string
  connectionVersion?: string
  accounts: string[]
  /** Whether the user has selected these accounts. Otherwise they are all accounts of the connection. */
  selected?: boolean
  /** When the page has received a reminder last, or could have, in milliseconds. The ones since then are sent first. */
  since?: number
}

/** `item` is null if the event or its reminder no longer exists. */
export type AlertDetail = { item: null } | { item: EventSummary; kind: 'event' } | { item: TaskSummary; kind: 'task' }

export interface AlertOptions {
  active: boolean
  /** Whether the reminder can be dismissed and snoozed. */
  canChange: boolean
  /** Sent with an action, which fails if the reminder has changed since. */
  revision: string
  title: string
}

export type AlertAction = Omit<CalendarAlertNotice, 'accountId'> & {
  timeZone?: string
  revision: string
  /** A UUID created by the page. It stays the same when the action is retried. */
  operationId: string
} & ({ kind: 'dismiss'; minutes?: null } | { kind: 'snooze'; minutes: number })

export interface AlertActionResult {
  id: string
  kind: 'dismiss' | 'snooze'
  /** The new reminder after a snooze. */
  snoozeId: string | null
  /** An earlier request had already done this. */
  unchanged?: true
}
