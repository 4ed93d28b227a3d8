import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskEditorFields } from '../../../shared/calendar/tasks.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { type Check, isBoolean, listOf, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { isDone, isSeries } from '../entries/calendar-records.ts'
import { isCalendarList, isTitle, isUnique, singleLineTitle } from '../events/event-fields.ts'
import { taskRepeat, taskTimes } from './task-schedule.ts'

const MAX_TITLE_LENGTH = 1000
export const MAX_DESCRIPTION_LENGTH = 50_000
const MAX_LABELS = 50
const MAX_LABEL_BYTES = 255
const MAX_REMINDERS = 10
const WEEK_MINUTES = 7 * 24 * 60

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

/** The members for a status. A reopened task loses `percentComplete`, or other programs would still show it as done. */
export function statusMembers(done: boolean): JsonObject {
  return { progress: progressOf(done), ...(!done && { percentComplete: null }) }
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
 * Some servers do not treat the due time of a task without a start as its end: with `countFromStart`, its reminders
 * relate to the start.
 */
export function taskFields(action: JsonObject, stored: JsonObject, { countFromStart = false } = {}): JsonObject {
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
    ...reminderMembers(action, stored, countFromStart),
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

const isMinutes: Check<number[]> = (value): value is number[] =>
  listOf((minutes): minutes is number => isWholeNumber(minutes, -WEEK_MINUTES, WEEK_MINUTES), MAX_REMINDERS)(value) &&
  value.length > 0 &&
  isUnique(value)

function reminderMembers(action: JsonObject, stored: JsonObject, countFromStart: boolean): JsonObject {
  const reminder = action.reminder ?? { mode: 'keep' }
  const isKnown = (name: string) => name === 'mode' || name === 'minutes'
  if (!isObject(reminder) || !Object.keys(reminder).every(isKnown))
    throw invalidReminder('Choose task reminder settings.')
  const { mode, minutes } = reminder
  const { due } = action
  const start = action.start === undefined ? stored.start : action.start
  const relativeTo = countFromStart && !start ? 'start' : 'end'
  switch (mode) {
    case 'keep':
      if (
        stored.due &&
        due === null &&
        (stored.useDefaultAlerts || (isObject(stored.alerts) && Object.keys(stored.alerts).length > 0))
      )
        throw new Failure(
          400,
          'TASK_REMINDER_WITHOUT_DUE',
          'Choose No reminders before removing the due date. Existing reminders need that date.',
        )
      return countFromStart && stored.due && Boolean(start) !== Boolean(stored.start)
        ? { alerts: alertsRelativeTo(relativeTo, stored.alerts) }
        : {}
    case 'none':
      return { useDefaultAlerts: false, alerts: null }
    case 'custom': {
      if (!due || !isMinutes(minutes))
        throw invalidReminder('Choose a due date and up to 10 distinct reminders within seven days before or after it.')
      // Once a reminder was due, Stalwart only checks the first in the list, so that has to be the latest.
      const latestFirst = minutes.toSorted((a, b) => a - b)
      const alerts = latestFirst.map((each, index) => [index + 1, taskAlert(each, relativeTo)])
      return { useDefaultAlerts: false, alerts: Object.fromEntries(alerts) }
    }
    default:
      throw invalidReminder('Choose task reminder settings.')
  }
}

const invalidReminder = (message: string) => new Failure(400, 'INVALID_TASK_REMINDER', message)

function taskAlert(minutes: number, relativeTo: string): JsonObject {
  const offset = minutes === 0 ? 'PT0S' : `${minutes > 0 ? '-' : ''}PT${Math.abs(minutes)}M`
  return { '@type': 'Alert', action: 'display', trigger: { '@type': 'OffsetTrigger', relativeTo, offset } }
}

/** Returns the reminders with another `relativeTo`, for a task that gets a start or loses it. */
export function alertsRelativeTo(relativeTo: 'start' | 'end', alerts: unknown): JsonObject | null {
  if (!isObject(alerts)) return null
  const adjusted = Object.entries(alerts).map(([id, alert]) => {
    const hasOffset = isObject(alert) && isObject(alert.trigger) && isNonEmptyString(alert.trigger.offset)
    return [id, hasOffset ? { ...alert, trigger: { ...(alert.trigger as JsonObject), relativeTo } } : alert]
  })
  return Object.fromEntries(adjusted)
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
