import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { type Check, listOf } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { isNoReminder } from '../entries/calendar-alerts.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { withoutConvertedProperties } from '../entries/file-form.ts'
import { isUnique } from '../events/event-fields.ts'
import { isZone, localTime, toZonedTime } from '../local-time.ts'

const MAX_REMINDERS = 10
const WEEK_MINUTES = 7 * 24 * 60

const isMinutes: Check<number[]> = (value): value is number[] =>
  listOf((minutes): minutes is number => isWholeNumber(minutes, -WEEK_MINUTES, WEEK_MINUTES), MAX_REMINDERS)(value) &&
  value.length > 0 &&
  isUnique(value)

/** Whether a request leaves the reminders as they are. They still move along with the due time. */
export function keepsReminders({ reminder }: JsonObject): boolean {
  return !isObject(reminder) || reminder.mode === 'keep'
}

/**
 * Converts the reminder setting of the editor to the members of a task. `task` is the stored task with its new times.
 * For `needsStart`, see `triggerAt`.
 */
export function reminderMembers(
  choice: unknown,
  stored: JsonObject,
  task: JsonObject,
  needsStart: boolean,
): JsonObject {
  const reminder = choice ?? { mode: 'keep' }
  const isKnown = (name: string) => ['mode', 'minutes', 'timeZone'].includes(name)
  if (!isObject(reminder) || !Object.keys(reminder).every(isKnown))
    throw invalidReminder('Choose task reminder settings.')
  const { mode, minutes, timeZone } = reminder
  switch (mode) {
    case 'keep':
      if (stored.due && !task.due && (stored.useDefaultAlerts || Object.keys(objectOf(stored.alerts)).length > 0))
        throw new Failure(
          400,
          'TASK_REMINDER_WITHOUT_DUE',
          'Choose No reminders before removing the due date. Existing reminders need that date.',
        )
      return hasSameTimes(stored, task) ? {} : movedReminders(stored, task, needsStart)
    case 'none':
      return { useDefaultAlerts: false, alerts: null }
    case 'custom': {
      if (!task.due || !isMinutes(minutes))
        throw invalidReminder('Choose a due date and up to 10 distinct reminders within seven days before or after it.')
      // Once a reminder was due, Stalwart only checks the first in the list, so that has to be the latest.
      const latestFirst = minutes.toSorted((a, b) => a - b)
      const alerts = latestFirst.map((each, index) => {
        const trigger = triggerAt(task, Temporal.Duration.from({ minutes: -each }), needsStart, timeZone)
        return [index + 1, { '@type': 'Alert', action: 'display', trigger }]
      })
      return { useDefaultAlerts: false, alerts: Object.fromEntries(alerts) }
    }
    default:
      throw invalidReminder('Choose task reminder settings.')
  }
}

const invalidReminder = (message: string) => new Failure(400, 'INVALID_TASK_REMINDER', message)

/**
 * Returns the trigger of a reminder at an offset from the due time. With `needsStart`, the mail server relates
 * reminders of a task without a start to the due time only if they are relative to the start, which other programs
 * ignore. Then the reminder gets a fixed time, as on iPhones. A task without a time is due in `deviceZone`.
 */
function triggerAt(task: JsonObject, offset: Temporal.Duration, needsStart: boolean, deviceZone?: unknown): JsonObject {
  const { start, due, timeZone = null } = task
  const isRelativeToStart = needsStart && !start
  const zone = timeZone ?? deviceZone
  if (isRelativeToStart && isZone(zone) && !isSeries(task)) {
    const when = toZonedTime(due, zone).toInstant().add(offset)
    return { '@type': 'AbsoluteTrigger', when: when.toString({ smallestUnit: 'second' }) }
  }
  return { '@type': 'OffsetTrigger', relativeTo: isRelativeToStart ? 'start' : 'end', offset: offset.toString() }
}

const zoneOf = ({ timeZone }: JsonObject) => String(timeZone || 'UTC')
const dueInstant = (task: JsonObject) => toZonedTime(task.due, zoneOf(task)).toInstant()

function hasSameTimes(before: JsonObject, after: JsonObject): boolean {
  const isSame = (name: string) => (before[name] || null) === (after[name] || null)
  return ['start', 'due', 'timeZone', 'showWithoutTime'].every(isSame) && isSeries(before) === isSeries(after)
}

/** Moves the reminders of a task along with its due time. Snoozed ones stay. */
function movedReminders(stored: JsonObject, task: JsonObject, needsStart: boolean): JsonObject {
  if (!stored.due || !task.due || !isObject(stored.alerts)) return {}
  const alerts = changeTriggers(stored.alerts, (trigger) => {
    if (isNonEmptyString(trigger.when)) {
      if (!isSeries(task)) return { ...trigger, when: movedTime(trigger.when, stored, task) }
      return triggerAt(task, offsetFromDue(stored, trigger.when), needsStart)
    }
    const keepsStart = Boolean(stored.start && task.start)
    if (!needsStart || keepsStart || !isNonEmptyString(trigger.offset)) return trigger
    return triggerAt(task, Temporal.Duration.from(trigger.offset), needsStart)
  })
  return { alerts }
}

function movedTime(time: string, stored: JsonObject, task: JsonObject): string {
  const instant = Temporal.Instant.from(time)
  const hasDay = [stored, task].some(({ showWithoutTime }) => showWithoutTime === true)
  const days = localTime(stored.due).toPlainDate().until(localTime(task.due).toPlainDate())
  const moved = hasDay
    ? instant.toZonedDateTimeISO(zoneOf(stored)).add(days).toInstant()
    : instant.add(dueInstant(stored).until(dueInstant(task)))
  return moved.toString({ smallestUnit: 'second' })
}

const offsetFromDue = (task: JsonObject, time: string) =>
  dueInstant(task).until(Temporal.Instant.from(time), { largestUnit: 'hour' })

/** Returns the reminders of a series for one occurrence. Those with a fixed time are only for the first. */
export function occurrenceAlerts(series: JsonObject): unknown {
  if (!isObject(series.alerts) || !series.due) return series.alerts
  return changeTriggers(series.alerts, (trigger) =>
    isNonEmptyString(trigger.when) ? triggerAt(series, offsetFromDue(series, trigger.when), false) : trigger,
  )
}

/** Returns the reminders with another `relativeTo`, for a task that gets a start or loses it. */
export function alertsRelativeTo(relativeTo: 'start' | 'end', alerts: unknown): JsonObject | null {
  if (!isObject(alerts)) return null
  return changeTriggers(alerts, (trigger) => (isNonEmptyString(trigger.offset) ? { ...trigger, relativeTo } : trigger))
}

/** Changes the triggers of reminders, except of snoozed ones and of those that say that there is no reminder. */
function changeTriggers(alerts: JsonObject, change: (trigger: JsonObject) => JsonObject): JsonObject {
  const changed = Object.entries(alerts).map(([id, alert]) => {
    if (!isObject(alert) || !isObject(alert.trigger) || alert.relatedTo || isNoReminder(alert)) return [id, alert]
    const trigger = change(alert.trigger)
    // The file form says whether the trigger was written as a time.
    const form = trigger['@type'] === alert.trigger['@type'] ? alert : withoutConvertedProperties(alert)
    return [id, { ...form, trigger }]
  })
  return Object.fromEntries(changed)
}
