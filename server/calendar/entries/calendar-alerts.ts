import type { ReminderChoice, ReminderSummary } from '../../../shared/calendar/calendar.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isProperty, keptProperties } from './file-form.ts'

const MAX_MINUTES_BEFORE = 7 * 24 * 60
const MODES = ['keep', 'default', 'none', 'before']

/** Returns the members of an event for a reminder setting, or none if the setting changes nothing. */
export function reminderFields(choice: unknown): { useDefaultAlerts?: boolean; alerts?: JsonObject | null } {
  if (choice === undefined) return {}
  if (!isChoice(choice)) throw invalidReminder('Choose a reminder setting.')
  if (choice.mode === 'keep') return {}
  if (choice.mode !== 'before') return { useDefaultAlerts: choice.mode === 'default', alerts: null }
  const { minutes } = choice
  if (!isWholeNumber(minutes, 0, MAX_MINUTES_BEFORE))
    throw invalidReminder('Choose a reminder between the event start and seven days before it.')
  const offset = minutes === 0 ? 'PT0S' : `-PT${minutes}M`
  const trigger = { '@type': 'OffsetTrigger', offset, relativeTo: 'start' }
  return { useDefaultAlerts: false, alerts: { 1: { '@type': 'Alert', action: 'display', trigger } } }
}

function isChoice(value: unknown): value is ReminderChoice {
  const isKnown = (name: string) => name === 'mode' || name === 'minutes'
  return isObject(value) && MODES.includes(value.mode as string) && Object.keys(value).every(isKnown)
}

const invalidReminder = (message: string) => new Failure(400, 'INVALID_REMINDER', message)

/** Returns reminders in a common form, so that those of different programs can be compared. */
export function normalizeAlerts(alerts: unknown): JsonObject | null {
  if (!isObject(alerts) || Object.keys(alerts).length === 0) return null
  return Object.fromEntries(Object.entries(alerts).map(([id, alert]) => [id, normalizeAlert(alert)]))
}

function normalizeAlert(alert: unknown): unknown {
  if (!isObject(alert) || !isObject(alert.trigger)) return alert
  const trigger = withoutMetadata(alert.trigger)
  if ('offset' in trigger) {
    trigger.relativeTo ||= 'start'
    trigger.offset = normalizeOffset(trigger.offset)
  }
  const { relatedTo } = alert
  const relations = isObject(relatedTo) && {
    relatedTo: Object.fromEntries(
      Object.entries(relatedTo).map(([id, relation]) => [
        id,
        isObject(relation) ? withoutMetadata(relation) : relation,
      ]),
    ),
  }
  const members = Object.entries(withoutMetadata({ ...alert, trigger, ...relations }))
  return Object.fromEntries(members.filter(([, value]) => value !== null && value !== undefined))
}

function withoutMetadata({ '@type': _, iCalendar: __, ...rest }: JsonObject): JsonObject {
  return rest
}

/** Hours and days aren't converted into each other: a day has 23 or 25 hours when clocks change. */
function normalizeOffset(offset: unknown): unknown {
  const duration = parseDuration(offset)
  if (!duration) return offset
  return hasDays(duration) ? duration.toString() : `seconds:${duration.total('second') || 0}`
}

function parseDuration(value: unknown): Temporal.Duration | undefined {
  try {
    return isNonEmptyString(value) ? Temporal.Duration.from(value) : undefined
  } catch {
    return undefined
  }
}

function hasDays({ years, months, weeks, days }: Temporal.Duration): boolean {
  return Boolean(years || months || weeks || days)
}

/** Describes the reminders of an event or a task. Snoozing doesn't change them. */
export function reminderSummary({ alerts, useDefaultAlerts }: JsonObject): ReminderSummary {
  const active = Object.values(chosenAlerts(alerts)).filter((alert) => !(isObject(alert) && isNoReminder(alert)))
  const count = active.length
  if (useDefaultAlerts) return { mode: 'default', count, label: 'Calendar defaults' }
  if (count === 0) return { mode: 'none', count, label: 'No reminder' }
  const minutes = count === 1 ? minutesBefore(active[0]) : undefined
  if (minutes !== undefined) return { mode: 'before', minutes, count, label: beforeLabel(minutes) }
  const noun = count === 1 ? 'reminder' : 'reminders'
  return { mode: 'other', count, label: `${count} existing ${noun} from another calendar client` }
}

/** Other programs write a reminder at this time to say that there is none. */
const NO_REMINDER_TIME = '1976-04-01T00:55:45Z'

/** Says explicitly that there is no reminder. A missing one could also have been lost. */
export const NO_REMINDER: JsonObject = {
  none: { '@type': 'Alert', action: 'display', trigger: { '@type': 'AbsoluteTrigger', when: NO_REMINDER_TIME } },
}

/** Whether a reminder is displayed. Those that only play a sound come without an action, and are displayed, too. */
export function isDisplayAlert(alert: JsonObject): boolean {
  return (alert.action ?? 'display') === 'display' && !isNoReminder(alert)
}

/** Returns the reminders as the user set them, without the changes that dismissing and snoozing make. */
export function chosenAlerts(alerts: unknown): JsonObject {
  const chosen = Object.entries(objectOf(alerts)).flatMap(([id, alert]) => {
    if (!isObject(alert) || alert.relatedTo) return []
    const { acknowledged: _, ...settings } = alert
    return [[id, settings]]
  })
  return Object.fromEntries(chosen)
}

/** Whether a reminder only says that there is none, so that no default is added. */
export function isNoReminder(alert: JsonObject): boolean {
  if (isObject(alert.trigger) && alert.trigger.when === NO_REMINDER_TIME) return true
  return keptProperties(alert).some((row) => isProperty(row, 'action') && /^none$/i.test(String(row.at(-1))))
}

function minutesBefore(alert: unknown): number | undefined {
  if (!isObject(alert) || !isDisplayAlert(alert) || !isObject(alert.trigger)) return undefined
  const { offset, relativeTo } = alert.trigger
  const duration = parseDuration(offset)
  if (!duration || hasDays(duration) || (relativeTo && relativeTo !== 'start')) return undefined
  const minutes = -duration.total('minute') || 0
  return isWholeNumber(minutes, 0, MAX_MINUTES_BEFORE) ? minutes : undefined
}

function beforeLabel(minutes: number): string {
  if (minutes === 0) return 'At the start'
  if (minutes % 60 !== 0) return `${minutes} minutes before`
  return minutes === 60 ? '1 hour before' : `${minutes / 60} hours before`
}

export const defaultsUnavailable = () =>
  new Failure(
    400,
    'REMINDER_DEFAULTS_UNAVAILABLE',
    'This server stores individual reminders. Choose a time before the event instead.',
  )

export const remindersForbidden = () =>
  new Failure(403, 'REMINDER_PERMISSION', 'This calendar does not allow changing your reminders.')

export const defaultsForSeriesOnly = () =>
  new Failure(
    400,
    'REMINDER_SERIES_DEFAULTS',
    'Calendar defaults apply to the entire series. Change the series reminders before customizing one occurrence.',
  )
