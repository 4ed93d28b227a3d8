import type { RepeatChoice, RepeatFrequency, TaskSummary } from './calendar.ts'

export interface TaskPage {
  /** The tasks among the entries that were checked. This can be empty even if the next page has some. */
  items: TaskSummary[]
  /**
   * Identifies the last entry that was checked. The next page starts after it, even if earlier ones were added or
   * removed.
   */
  queryState: string
  scanned: number
  nextPosition: number | null
}

/** Selects the tasks to list. These are query parameters, so all of them are strings. */
export interface TaskQuery {
  calendarId?: string
  query?: string
  position?: string
  /** The `queryState` of the previous page. */
  queryState?: string
}

/**
 * "keep" leaves the stored reminders as they are. Minutes before the due time; negative ones are after it. `timeZone`
 * is the one of the device, in which a task without a time is due.
 */
export type TaskReminderChoice = { mode: 'keep' | 'none' } | { mode: 'custom'; minutes: number[]; timeZone?: string }

/** The properties of a task that the editor both receives and sends. */
interface TaskFields {
  title: string
  due: string | null
  timeZone: string | null
  allDay: boolean
  done: boolean
  /** 1 is the highest, 0 means none. */
  priority: number
  calendarIds: string[]
}

export interface TaskEditorFields extends TaskFields {
  start: string | null
  repeat: { mode: 'keep' }
  recurrenceRule: Record<string, unknown> | null
  hasOverrides: boolean
  progress: string
  description: string
  descriptionContentType: string
  descriptionTruncated: boolean
  labels: string[]
  reminder: { mode: 'keep' }
  reminderCount: number
  usesDefaultReminders: boolean
}

/** Identifies one occurrence of a repeating task from opening the editor to saving. */
export interface TaskOccurrenceRef {
  selectionId: string
  recurrenceId: string
  /** The due time in `displayZone`; empty if there is none. */
  expectedDue: string
  /** Only for a task without a due time. */
  expectedStart?: string
  displayZone: string
}

export interface TaskEditorView {
  /** The id of the series, also if one occurrence is edited. */
  id: string
  uid: string
  /** Sent with a change, which fails if the task has changed since. */
  revision: string
  recurring: boolean
  canEdit: boolean
  /** Why the task, or most of it, cannot be edited here. */
  reason?: string
  /** The task has participants, so it can only be completed or deleted. */
  isShared?: true
  /** Only if one occurrence is edited. */
  occurrence?: TaskOccurrenceRef
  fields: TaskEditorFields
}

interface TaskContent extends TaskFields {
  /** If undefined, the start stays as it is. */
  start?: string | null
  description?: string
  labels?: string[]
  reminder?: TaskReminderChoice | null
}

interface TaskTarget {
  /** Undefined when creating a task. */
  id?: string
  /** For a new task, "urn:uuid:" and a UUID created by the page. A repeated request finds the task by it. */
  uid: string
  /** The `revision` of the editor view. Required with `id`. */
  revision?: string
}

type WholeTask = TaskTarget & { scope?: 'series' }
type TaskDate = Required<TaskTarget> & TaskOccurrenceRef & { scope: 'occurrence' }

export type TaskAction =
  | ((WholeTask | TaskDate) & { kind: 'delete' })
  | (WholeTask & TaskContent & { kind: 'save'; repeat?: RepeatChoice | null; clearOverrides?: boolean })
  | (TaskDate & TaskContent & { kind: 'save' })

export type TaskRepeat = { mode: RepeatFrequency; interval: number; count: number | null }

/** Identifies a task by what the page shows of it. */
export interface TaskAddress {
  uid: string
  /** The due time in `timeZone`; empty if there is none. */
  due: string
  /** Required if there is no due time. */
  start?: string
  /** Empty for a task that does not repeat. */
  recurrenceId: string
  timeZone: string
}

export interface TaskView extends TaskSummary {
  /** The id of the stored task. For an occurrence, that of its series. */
  baseId: string
  revision: string
  canComplete: boolean
  /** Some servers can't store changes to single occurrences. */
  canEditOccurrence: boolean
  canEditSeries: boolean
  description: string
  descriptionContentType: string
  descriptionTruncated: boolean
}

export interface TaskStatusAction extends TaskAddress {
  /** The `baseId` of the view. */
  id: string
  selectionId: string
  revision: string
  done: boolean
  /** For one occurrence of a series. */
  scope?: 'occurrence'
}
