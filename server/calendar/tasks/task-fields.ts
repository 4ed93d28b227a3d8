import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskEditorFields } from '../../../shared/calendar/tasks.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { type Check, isBoolean, listOf, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { isDone, isSeries } from '../entries/calendar-records.ts'
import { isCalendarList, isTitle, isUnique, singleLineTitle } from '../events/event-fields.ts'
import { taskRepeat, taskTimes } from './task-schedule.ts'

const LONGEST_TITLE = 1000
export const LONGEST_DESCRIPTION = 50_000
const MOST_LABELS = 50
const LONGEST_LABEL = 255
const MOST_REMINDERS = 10
const WEEK = 7 * 24 * 60

/** Whoever has something to do is not busy; a mail server takes a task for an appointment until it is told so. */
export const TAKES_NO_TIME = { freeBusyStatus: 'free' }

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/** A task, or one date of a series, as the editor shows it. */
export function editableTask(task: JsonObject): TaskEditorFields {
  const description = textOf(task.description)
  return {
    start: textOf(task.start) || null,
    repeat: { mode: 'keep' },
    recurrenceRule: isObject(task.recurrenceRule) ? task.recurrenceRule : null,
    hasOverrides: Object.keys(overridesOf(task)).length > 0,
    title: singleLineTitle(task).slice(0, LONGEST_TITLE),
    due: textOf(task.due) || null,
    timeZone: textOf(task.timeZone) || null,
    allDay: task.showWithoutTime === true,
    done: isDone(task),
    progress: textOf(task.progress) || 'needs-action',
    priority: isWholeNumber(task.priority, 0, 9) ? task.priority : 0,
    calendarIds: trueKeys(task.calendarIds).sort(),
    description: description.slice(0, LONGEST_DESCRIPTION),
    descriptionContentType: textOf(task.descriptionContentType) || 'text/plain',
    descriptionTruncated: description.length > LONGEST_DESCRIPTION,
    labels: trueKeys(task.keywords),
    reminder: { mode: 'keep' },
    reminderCount: isObject(task.alerts) ? Object.keys(task.alerts).length : 0,
    usesDefaultReminders: task.useDefaultAlerts === true,
  }
}

export const progressOf = (done: boolean) => (done ? 'completed' : 'needs-action')

/** A status with what goes along: of a task that is opened again, other programs would still read that all of it is done. */
export function statusOf(done: boolean): JsonObject {
  return { progress: progressOf(done), ...(!done && { percentComplete: null }) }
}

interface Settings {
  title: string
  calendarIds: string[]
  allDay: boolean
  done: boolean
  priority: number
}

const hasSettings = record<Settings>({
  title: isTitle,
  calendarIds: isCalendarList,
  allDay: isBoolean,
  done: isBoolean,
  priority: (value): value is number => isWholeNumber(value, 0, 9),
})

/**
 * The members that a task should have, as the editor sent them; `stored` is the task or date before, if any. Some servers
 * do not know the due time as the end of a task without a start: reminders of such a one `countFromStart`.
 */
export function taskFields(action: JsonObject, stored: JsonObject, { countFromStart = false } = {}): JsonObject {
  if (!hasSettings(action)) throw invalid('Enter a title, calendar and valid task settings.')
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
    ...((isChanged || !stored.id) && statusOf(done)),
    ...descriptionMembers(action),
    ...labelMembers(action),
    ...reminderMembers(action, stored, countFromStart),
  }
}

const invalid = (message: string) => new Failure(400, 'INVALID_TASK', message)

function descriptionMembers({ description }: JsonObject): JsonObject {
  if (description === undefined) return {}
  if (!isPlainText(description, LONGEST_DESCRIPTION)) throw invalid('Keep the description within 50,000 bytes.')
  return { description, descriptionContentType: 'text/plain' }
}

const isLabel = (value: unknown): value is string => isPlainTextLine(value, LONGEST_LABEL) && value.trim() !== ''

function labelMembers({ labels }: JsonObject): JsonObject {
  if (labels === undefined) return {}
  if (!listOf(isLabel, MOST_LABELS)(labels)) throw invalid('Use at most 50 labels, each within 255 bytes.')
  const keywords = Object.fromEntries(labels.map((label) => [label.trim(), true]))
  return { keywords: labels.length > 0 ? keywords : null }
}

const isMinutes: Check<number[]> = (value): value is number[] =>
  listOf((minutes): minutes is number => isWholeNumber(minutes, -WEEK, WEEK), MOST_REMINDERS)(value) &&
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
        ? { alerts: alertsCountedFrom(relativeTo, stored.alerts) }
        : {}
    case 'none':
      return { useDefaultAlerts: false, alerts: null }
    case 'custom': {
      if (!due || !isMinutes(minutes))
        throw invalidReminder('Choose a due date and up to 10 distinct reminders within seven days before or after it.')
      // After the first that is due, Stalwart looks only at the one that stands first: that has to be the last.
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

/** The same reminders of the due time, for a task that has got a start or lost it. */
export function alertsCountedFrom(relativeTo: 'start' | 'end', alerts: unknown): JsonObject | null {
  if (!isObject(alerts)) return null
  const moved = Object.entries(alerts).map(([id, alert]) => {
    const hasOffset = isObject(alert) && isObject(alert.trigger) && isNonEmptyString(alert.trigger.offset)
    return [id, hasOffset ? { ...alert, trigger: { ...(alert.trigger as JsonObject), relativeTo } } : alert]
  })
  return Object.fromEntries(moved)
}

/** What a task says when a member is missing, so that a stored and a wanted one can be compared. */
const USUAL: JsonObject = {
  ...{ start: null, due: null, timeZone: null, showWithoutTime: false, description: '' },
  ...{ recurrenceRule: null, recurrenceRules: null, recurrenceOverrides: null, alerts: null, keywords: null },
  ...{ descriptionContentType: 'text/plain', priority: 0, progress: 'needs-action', percentComplete: null },
}
/** With any change Stalwart makes the user the organizer of a task that has guests and names nobody else. */
const OF_SERVER = [
  ...['@type', 'iCalendar', 'updated', 'sequence', 'progressUpdated'],
  ...['participants', 'organizerCalendarAddress', 'isOrigin'],
]
const isTold = ([name]: [string, unknown]) => !OF_SERVER.includes(name)

/** A task in the one form in which tasks are compared. Never sent to the server. */
export function taskCanonical(task: JsonObject): JsonObject {
  const compared = withOverrides(task, (patch) => Object.fromEntries(Object.entries(patch).filter(isTold)))
  const told = Object.entries(compared).filter(
    (member) => isTold(member) && member[1] !== null && !(member[0] === 'keywords' && !trueKeys(member[1]).length),
  )
  return { ...USUAL, ...Object.fromEntries(told) }
}
