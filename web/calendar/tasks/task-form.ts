import type { RepeatChoice } from '../../../shared/calendar/calendar.ts'
import type { TaskAction, TaskEditorView, TaskReminderChoice } from '../../../shared/calendar/tasks.ts'
import { randomId } from '../../lib/random-id.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'
import type { TaskTimes } from './task-times.ts'

/** What the fields of the editor hold. */
export interface TaskForm extends TaskTimes {
  title: string
  done: boolean
  priority: string
  calendarIds: string[]
  description: string
  /** One on a line. */
  labels: string
  repeat: RepeatChoice
  reminder: { mode: TaskReminderChoice['mode']; times: ReminderTime[] }
  clearOverrides: boolean
}

export interface ReminderTime {
  id: string
  minutes: number
  /** Of the due time; else before it. */
  after: boolean
}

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

export function formOf({ fields, recurring }: TaskEditorView): TaskForm {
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

/** The task, or the date of a series, that a change is about. */
function targetOf({ id, uid, revision, occurrence }: TaskEditorView) {
  return occurrence
    ? { id, uid, revision, scope: 'occurrence' as const, ...occurrence }
    : { id, uid, revision, scope: 'series' as const }
}

export function deleteAction(view: TaskEditorView): TaskAction {
  return { kind: 'delete', ...targetOf(view) }
}

/** Notes and labels that nobody touched are not sent: their formatting, or what was too long to be shown, would be lost. */
export function saveAction(target: TaskEditorView | string, form: TaskForm, shown: TaskForm): TaskAction {
  const { title, start, due, allDay, timeZone, done, calendarIds, description, labels, repeat, clearOverrides } = form
  const isNew = typeof target === 'string'
  const content = {
    kind: 'save' as const,
    ...{ title, start, due, allDay, timeZone, done, calendarIds },
    priority: Number(form.priority),
    reminder: reminderChoice(form.reminder),
    ...((isNew || description !== shown.description) && { description }),
    ...((isNew || labels !== shown.labels) && { labels: labels.split('\n').filter((label) => label.trim()) }),
  }
  if (isNew) return { ...content, uid: target, scope: 'series', repeat, clearOverrides }
  const which = targetOf(target)
  return which.scope === 'occurrence' ? { ...content, ...which } : { ...content, ...which, repeat, clearOverrides }
}

function reminderChoice({ mode, times }: TaskForm['reminder']): TaskReminderChoice {
  if (mode !== 'custom') return { mode }
  return { mode, minutes: times.map(({ minutes, after }) => (after ? -minutes : minutes)) }
}
