import type { RepeatChoice, RepeatFrequency, TaskSummary } from './calendar.ts'

export interface TaskPage {
  /** Only the tasks among what was looked at; there may be none, and more on the next page. */
  items: TaskSummary[]
  /** Names the last task: the next page begins behind it, whatever has come or gone before it since. */
  queryState: string
  scanned: number
  nextPosition: number | null
}

/** What to list; all as text, from the address of the request. */
export interface TaskQuery {
  calendarId?: string
  query?: string
  position?: string
  /** As the page before answered it. */
  queryState?: string
}

/** "keep" leaves the stored reminders as they are. Minutes before the due time; negative ones are after it. */
export type TaskReminderChoice = { mode: 'keep' | 'none' } | { mode: 'custom'; minutes: number[] }

/** The part of a task that the editor both shows and sends. */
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

/** How the page names one date of a repeating task between opening and saving it. */
export interface TaskOccurrenceRef {
  selectionId: string
  recurrenceId: string
  /** As it was shown in `displayZone`; empty without one. */
  expectedDue: string
  /** Only without a due time. */
  expectedStart?: string
  displayZone: string
}

export interface TaskEditorView {
  /** The series, also when one date is edited. */
  id: string
  uid: string
  /** Binds a later save to what was shown here. */
  revision: string
  recurring: boolean
  canEdit: boolean
  /** Why a whole task, or most of it, cannot be edited here. */
  reason?: string
  /** Others take part in it: it can be completed or deleted, and nothing else. */
  isShared?: true
  /** Only for one date of a series. */
  occurrence?: TaskOccurrenceRef
  fields: TaskEditorFields
}

interface TaskContent extends TaskFields {
  /** The stored one stays when this is missing. */
  start?: string | null
  description?: string
  labels?: string[]
  reminder?: TaskReminderChoice | null
}

interface TaskTarget {
  /** Missing for a new task. */
  id?: string
  /** For a new task "urn:uuid:" and a UUID made by the page, so that a repeated request finds it. */
  uid: string
  /** As the editor view gave it; needed with `id`. */
  revision?: string
}

type WholeTask = TaskTarget & { scope?: 'series' }
type TaskDate = Required<TaskTarget> & TaskOccurrenceRef & { scope: 'occurrence' }

export type TaskAction =
  | ((WholeTask | TaskDate) & { kind: 'delete' })
  | (WholeTask & TaskContent & { kind: 'save'; repeat?: RepeatChoice | null; clearOverrides?: boolean })
  | (TaskDate & TaskContent & { kind: 'save' })

export type TaskRepeat = { mode: RepeatFrequency; interval: number; count: number | null }

/** What the page knows of a task that it shows. */
export interface TaskAddress {
  uid: string
  /** As shown in `timeZone`; empty without one. */
  due: string
  /** Needed without a due time. */
  start?: string
  /** Empty for a task that does not repeat. */
  recurrenceId: string
  timeZone: string
}

export interface TaskView extends TaskSummary {
  /** The stored task: the series of a date. */
  baseId: string
  revision: string
  canComplete: boolean
  /** Some servers keep no changes of single days. */
  canEditOccurrence: boolean
  canEditSeries: boolean
  description: string
  descriptionContentType: string
  descriptionTruncated: boolean
}

export interface TaskStatusAction extends TaskAddress {
  /** `baseId` of the view. */
  id: string
  selectionId: string
  revision: string
  done: boolean
  /** For one date of a series. */
  scope?: 'occurrence'
}
