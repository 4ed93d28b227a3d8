import type { ReminderChoice, ReminderSummary } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, object, text, whole } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

const LONGEST = 7 * 24 * 60
const MODES = ['keep', 'default', 'none', 'before']

/** The members of an event that hold its reminders, as a choice wants them; none when it changes nothing. */
export function reminderFields(choice: unknown): { useDefaultAlerts?: boolean; alerts?: JsonObject | null } {
  if (choice === undefined) return {}
  if (!isChoice(choice)) throw invalid('Choose a reminder setting.')
  if (choice.mode === 'keep') return {}
  if (choice.mode !== 'before') return { useDefaultAlerts: choice.mode === 'default', alerts: null }
  const { minutes } = choice
  if (!whole(minutes, 0, LONGEST)) throw invalid('Choose a reminder between the event start and seven days before it.')
  const offset = minutes === 0 ? 'PT0S' : `-PT${minutes}M`
  const trigger = { '@type': 'OffsetTrigger', offset, relativeTo: 'start' }
  return { useDefaultAlerts: false, alerts: { 1: { '@type': 'Alert', action: 'display', trigger } } }
}

function isChoice(value: unknown): value is ReminderChoice {
  const isKnown = (name: string) => name === 'mode' || name === 'minutes'
  return object(value) && MODES.includes(value.mode as string) && Object.keys(value).every(isKnown)
}

const invalid = (message: string) => new Failure(400, 'INVALID_REMINDER', message)

/** Reminders in one form, whatever program wrote them, so that they can be compared. */
export function normalizeAlerts(alerts: unknown): JsonObject | null {
  if (!object(alerts) || Object.keys(alerts).length === 0) return null
  return Object.fromEntries(Object.entries(alerts).map(([id, alert]) => [id, normalAlert(alert)]))
}

function normalAlert(alert: unknown): unknown {
  if (!object(alert) || !object(alert.trigger)) return alert
  const trigger = withoutOrigin(alert.trigger)
  if ('offset' in trigger) {
    trigger.relativeTo ||= 'start'
    trigger.offset = normalOffset(trigger.offset)
  }
  const { relatedTo } = alert
  const related = object(relatedTo) && {
    relatedTo: Object.fromEntries(
      Object.entries(relatedTo).map(([id, relation]) => [id, object(relation) ? withoutOrigin(relation) : relation]),
    ),
  }
  const members = Object.entries(withoutOrigin({ ...alert, trigger, ...related }))
  return Object.fromEntries(members.filter(([, value]) => value !== null && value !== undefined))
}

function withoutOrigin({ '@type': _, iCalendar: __, ...rest }: JsonObject): JsonObject {
  return rest
}

/** Days stay days: they follow the clock when it is changed. Hours and less are elapsed time. */
function normalOffset(offset: unknown): unknown {
  const duration = readDuration(offset)
  if (!duration) return offset
  return hasDays(duration) ? duration.toString() : `seconds:${duration.total('second') || 0}`
}

function readDuration(value: unknown): Temporal.Duration | undefined {
  try {
    return text(value) ? Temporal.Duration.from(value) : undefined
  } catch {
    return undefined
  }
}

function hasDays({ years, months, weeks, days }: Temporal.Duration): boolean {
  return Boolean(years || months || weeks || days)
}

/** What to say of an item's reminders. One that was put off is still the same. */
export function reminderSummary({ alerts, useDefaultAlerts }: JsonObject): ReminderSummary {
  const all = Object.values(chosenAlerts(alerts)).filter((alert) => !(object(alert) && isNone(alert)))
  const count = all.length
  if (useDefaultAlerts) return { mode: 'default', count, label: 'Calendar defaults' }
  if (count === 0) return { mode: 'none', count, label: 'No reminder' }
  const minutes = count === 1 ? minutesBefore(all[0]) : undefined
  if (minutes !== undefined) return { mode: 'before', minutes, count, label: beforeLabel(minutes) }
  const noun = count === 1 ? 'reminder' : 'reminders'
  return { mode: 'other', count, label: `${count} existing ${noun} from another calendar client` }
}

/** The time of reminders that other programs write to say that there is none. */
const NEVER = '1976-04-01T00:55:45Z'

/** Says that there is to be no reminder, where an absent one could be one that got lost. */
export const NO_REMINDER: JsonObject = {
  none: { '@type': 'Alert', action: 'display', trigger: { '@type': 'AbsoluteTrigger', when: NEVER } },
}

/** Files also know reminders that only sound, which come without an action. */
export function isShownAlert(alert: JsonObject): boolean {
  return (alert.action ?? 'display') === 'display' && !isNone(alert)
}

/** What somebody has chosen: that a reminder was seen or put off meanwhile makes it no other choice. */
export function chosenAlerts(alerts: unknown): JsonObject {
  const chosen = Object.entries(object(alerts) ? alerts : {}).flatMap(([id, alert]) => {
    if (!object(alert) || alert.relatedTo) return []
    const { acknowledged: _, ...own } = alert
    return [[id, own]]
  })
  return Object.fromEntries(chosen)
}

/** Whether a reminder is only there to keep others away. */
export function isNone({ iCalendar, trigger }: JsonObject): boolean {
  if (object(trigger) && trigger.when === NEVER) return true
  const { properties } = object(iCalendar) ? iCalendar : {}
  const saysSo = (row: unknown) =>
    Array.isArray(row) && /^action$/i.test(String(row[0])) && /^none$/i.test(String(row.at(-1)))
  return Array.isArray(properties) && properties.some(saysSo)
}

function minutesBefore(alert: unknown): number | undefined {
  if (!object(alert) || !isShownAlert(alert) || !object(alert.trigger)) return undefined
  const { offset, relativeTo } = alert.trigger
  const duration = readDuration(offset)
  if (!duration || hasDays(duration) || (relativeTo && relativeTo !== 'start')) return undefined
  const minutes = -duration.total('minute') || 0
  return whole(minutes, 0, LONGEST) ? minutes : undefined
}

function beforeLabel(minutes: number): string {
  if (minutes === 0) return 'At the start'
  if (minutes % 60 !== 0) return `${minutes} minutes before`
  return minutes === 60 ? '1 hour before' : `${minutes / 60} hours before`
}

export const noDefaults = () =>
  new Failure(
    400,
    'REMINDER_DEFAULTS_UNAVAILABLE',
    'This server stores individual reminders. Choose a time before the event instead.',
  )

export const noReminders = () =>
  new Failure(403, 'REMINDER_PERMISSION', 'This calendar does not allow changing your reminders.')

export const seriesDefaults = () =>
  new Failure(
    400,
    'REMINDER_SERIES_DEFAULTS',
    'Calendar defaults apply to the entire series. Change the series reminders before customizing one occurrence.',
  )
