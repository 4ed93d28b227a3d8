import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskEditorFields } from '../../../shared/calendar/tasks.ts'
import { isObject, isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { isBoolean, listOf, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { isDone, isSeries } from '../entries/calendar-records.ts'
import { isCalendarList, isTitle, singleLineTitle } from '../events/event-fields.ts'
import { reminderMembers } from './task-reminders.ts'
import { taskRepeat, taskTimes } from './task-schedule.ts'

const MAX_TITLE_LENGTH = 1000
export const MAX_DESCRIPTION_LENGTH = 50_000
const MAX_LABELS = 50
const MAX_LABEL_BYTES = 255

/** Tasks must not make the user busy. Mail servers treat them like events unless this is set. */
export const TAKES_NO_TIME = { freeBusyStatus: 'free' }

const textOrEmpty = (value: unknown) => (typeof value === 'string' ? value : '')

/** The fields of the editor for a task or one occurrence. */
export function editableTask(task: JsonObject): TaskEditorFields {
  const description = textOrEmpty(task.description)
  return {
    start: textOrEmpty(task.start) || null,
    repeat: { mode: 'keep' },
    recurrenceRule: isObject(task.recurrenceRule) ? task.recurrenceRule : null,
    hasOverrides: Object.keys(overridesOf(task)).length > 0,
    title: singleLineTitle(task).slice(0, MAX_TITLE_LENGTH),
    due: textOrEmpty(task.due) || null,
    timeZone: textOrEmpty(task.timeZone) || null,
    allDay: task.showWithoutTime === true,
    done: isDone(task),
    progress: textOrEmpty(task.progress) || 'needs-action',
    priority: isWholeNumber(task.priority, 0, 9) ? task.priority : 0,
    calendarIds: trueKeys(task.calendarIds).sort(),
    description: description.slice(0, MAX_DESCRIPTION_LENGTH),
    descriptionContentType: textOrEmpty(task.descriptionContentType) || 'text/plain',
    descriptionTruncated: description.length > MAX_DESCRIPTION_LENGTH,
    labels: trueKeys(task.keywords),
    reminder: { mode: 'keep' },
    reminderCount: isObject(task.alerts) ? Object.keys(task.alerts).length : 0,
    usesDefaultReminders: task.useDefaultAlerts === true,
  }
}

export const progressOf = (done: boolean) => (done ? 'completed' : 'needs-action')

/** The members for a status. Other programs also tell by `percentComplete` whether a task is done. */
export function statusMembers(done: boolean): JsonObject {
  return { progress: progressOf(done), percentComplete: done ? 100 : null }
}

interface BasicFields {
  title: string
  calendarIds: string[]
  allDay: boolean
  done: boolean
  priority: number
}

const hasBasicFields = record<BasicFields>({
  title: isTitle,
  calendarIds: isCalendarList,
  allDay: isBoolean,
  done: isBoolean,
  priority: (value): value is number => isWholeNumber(value, 0, 9),
})

/**
 * Converts the fields of the editor to the members of a task. `stored` is the task or occurrence before the change.
 * Some servers do not treat the due time of a task without a start as its end, so its reminders need a start
 * (`needsStart`).
 */
export function taskFields(action: JsonObject, stored: JsonObject, { needsStart = false } = {}): JsonObject {
  if (!hasBasicFields(action)) throw invalid('Enter a title, calendar and valid task settings.')
  const { title, calendarIds, priority, done } = action
  const times = taskTimes(action, stored)
  const schedule = { ...times, ...taskRepeat(action, stored, times) }
  const isChanged = done !== isDone(stored)
  if (isChanged && isSeries(stored))
    throw new Failure(
      400,
      'TASK_SERIES_STATUS',
      'Complete individual occurrences from the calendar. This editor preserves the series status.',
    )
  return {
    title: title === editableTask(stored).title ? stored.title : title.trim(),
    calendarIds: Object.fromEntries(calendarIds.map((id) => [id, true])),
    ...schedule,
    priority,
    ...((isChanged || !stored.id) && statusMembers(done)),
    ...descriptionMembers(action),
    ...labelMembers(action),
    ...reminderMembers(action.reminder, stored, { ...stored, ...schedule }, needsStart),
  }
}

const invalid = (message: string) => new Failure(400, 'INVALID_TASK', message)

function descriptionMembers({ description }: JsonObject): JsonObject {
  if (description === undefined) return {}
  if (!isPlainText(description, MAX_DESCRIPTION_LENGTH)) throw invalid('Keep the description within 50,000 bytes.')
  return { description, descriptionContentType: 'text/plain' }
}

const isLabel = (value: unknown): value is string => isPlainTextLine(value, MAX_LABEL_BYTES) && value.trim() !== ''

function labelMembers({ labels }: JsonObject): JsonObject {
  if (labels === undefined) return {}
  if (!listOf(isLabel, MAX_LABELS)(labels)) throw invalid('Use at most 50 labels, each within 255 bytes.')
  const keywords = Object.fromEntries(labels.map((label) => [label.trim(), true]))
  return { keywords: labels.length > 0 ? keywords : null }
}

/** The values that missing members stand for, to compare tasks. */
const DEFAULTS: JsonObject = {
  ...{ start: null, due: null, timeZone: null, showWithoutTime: false, description: '' },
  ...{ recurrenceRule: null, recurrenceRules: null, recurrenceOverrides: null, alerts: null, keywords: null },
  ...{ descriptionContentType: 'text/plain', priority: 0, progress: 'needs-action', percentComplete: null },
}
/** Members that the server sets. Stalwart makes the user the organizer of a task with guests if it has none. */
const SERVER_MEMBERS = [
  ...['@type', 'iCalendar', 'updated', 'sequence', 'progressUpdated'],
  ...['participants', 'organizerCalendarAddress', 'isOrigin'],
]
const isCompared = ([name]: [string, unknown]) => !SERVER_MEMBERS.includes(name)

/** A task in a form that can be compared. Never sent to the server. */
export function taskCanonical(task: JsonObject): JsonObject {
  const compared = withOverrides(task, (patch) => Object.fromEntries(Object.entries(patch).filter(isCompared)))
  const members = Object.entries(compared).filter(
    (member) => isCompared(member) && member[1] !== null && !(member[0] === 'keywords' && !trueKeys(member[1]).length),
  )
  return { ...DEFAULTS, ...Object.fromEntries(members) }
}
