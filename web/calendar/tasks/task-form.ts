/*
 * Converts between the stored task, the values of the form and the actions that are sent to the
 * calendar. A form starts from newTask or toForm, and createSaveAction later compares it with
 * those initial values to decide which texts to send. Existing tasks are addressed by the
 * identifiers and revision of their view, new ones by a uid that the caller supplies. The scope
 * separates a change of one occurrence from a change of the whole series.
 */
import type { RepeatChoice } from '../../../shared/calendar/calendar.ts'
import type { TaskAction, TaskEditorView, TaskReminderChoice } from '../../../shared/calendar/tasks.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { randomId } from '../../lib/random-id.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'
import type { TaskTimes } from './task-times.ts'

/** The values of the task editor. */
export interface TaskForm extends TaskTimes {
  title: string
  done: boolean
  /**
   * Kept as text while editing and converted to a number on saving. "0" stands for no priority.
   */
  priority: string
  calendarIds: string[]
  description: string
  /** One per line. */
  labels: string
  repeat: RepeatChoice
  /**
   * The times have a meaning only in custom mode and are ignored on saving in the others.
   */
  reminder: { mode: TaskReminderChoice['mode']; times: ReminderTime[] }
  clearOverrides: boolean
}

export interface ReminderTime {
  /**
   * Tells the rows of the form apart, even if two have the same minutes. It isn't sent.
   */
  id: string
  minutes: number
  /** Whether the reminder comes after the due time, and not before it. */
  after: boolean
}

/**
 * Without a calendar the list of ids is empty, not a list that holds undefined.
 */
export function newTask(calendarId?: string): TaskForm {
  return {
    ...{ start: null, due: null, allDay: false, timeZone: null },
    title: '',
    done: false,
    priority: '0',
    calendarIds: calendarId === undefined ? [] : [calendarId],
    description: '',
    labels: '',
    repeat: { mode: 'none' },
    reminder: { mode: 'none', times: [] },
    clearOverrides: false,
  }
}

/**
 * The result serves as both the initial values and the baseline for createSaveAction. The
 * description is converted to text here, so the comparison there is between two texts and not with
 * the stored format. Times of stored reminders aren't filled in.
 */
export function toForm({ fields, recurring }: TaskEditorView): TaskForm {
  const { start, due, allDay, timeZone, title, done, priority, calendarIds, reminder } = fields
  return {
    ...{ start, due, allDay, timeZone, title, done, calendarIds },
    repeat: recurring ? fields.repeat : { mode: 'none' },
    priority: String(priority),
    description: descriptionAsText(fields.description, fields.descriptionContentType),
    labels: fields.labels.join('\n'),
    reminder: { ...reminder, times: [] },
    clearOverrides: false,
  }
}

export function reminderAt(minutes: number): ReminderTime {
  return { id: randomId(), minutes, after: false }
}

/** Identifies the task or the occurrence to change. */
function toTarget({ id, uid, revision, occurrence }: TaskEditorView) {
  // The fields of the occurrence are merged into the target itself. A task that doesn't repeat
  // also gets the scope "series".
  return occurrence
    ? { id, uid, revision, scope: 'occurrence' as const, ...occurrence }
    : { id, uid, revision, scope: 'series' as const }
}

export function createDeleteAction(view: TaskEditorView): TaskAction {
  return { kind: 'delete', ...toTarget(view) }
}

/**
 * Unchanged notes and labels aren't sent, because they would lose their formatting and what was too long to display.
 */
export function createSaveAction(target: TaskEditorView | string, form: TaskForm, initial: TaskForm): TaskAction {
  const { title, start, due, allDay, timeZone, done, calendarIds, description, labels, repeat, clearOverrides } = form
  // A string is the uid of a new task, for which the description and labels are sent even if they
  // equal the initial values.
  const isNew = typeof target === 'string'
  // Blank lines among the labels are dropped, but the others aren't trimmed: "home", an empty line
  // and "work" become two labels.
  const content = {
    kind: 'save' as const,
    ...{ title, start, due, allDay, timeZone, done, calendarIds },
    priority: Number(form.priority),
    reminder: reminderChoice(form.reminder),
    ...((isNew || description !== initial.description) && { description }),
    ...((isNew || labels !== initial.labels) && { labels: labels.split('\n').filter((label) => label.trim()) }),
  }
  // A new task has no id or revision yet, so the uid alone identifies it.
  if (isNew) return { ...content, uid: target, scope: 'series', repeat, clearOverrides }
  const changeTarget = toTarget(target)
  // The repeat rule and clearOverrides belong to the series, so they are left out when a single
  // occurrence is saved.
  return changeTarget.scope === 'occurrence'
    ? { ...content, ...changeTarget }
    : { ...content, ...changeTarget, repeat, clearOverrides }
}

function reminderChoice({ mode, times }: TaskForm['reminder']): TaskReminderChoice {
  if (mode !== 'custom') return { mode }
  // The sign carries the direction: 15 minutes before the due time are sent as 15, and 60 minutes
  // after it as -60. The time zone is the local one and not that of the task.
  return { mode, minutes: times.map(({ minutes, after }) => (after ? -minutes : minutes)), timeZone: localTimeZone() }
}
