/*
 * Works out when the alerts of an event go off. `remindersOf` expands the event into occurrences,
 * `toReminders` turns the alerts of each into times, and the result is cached for the event's
 * content.
 */
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { type Occurrence, occurrencesOf, spanOf } from './occurrences.ts'

/** An alert of an occurrence. `at` is in milliseconds. */
export interface Reminder {
  at: number
  recurrenceId: string | null
  alertId: string
}

/**
 * The key is the content object itself, so changing it in place would leave outdated reminders
 * here.
 */
const reminderCache = new WeakMap<JsonObject, Reminder[]>()

/**
 * Returns the alerts of an event. Stalwart sends only the earliest one of each occurrence, until the event is written
 * again.
 */
export function remindersOf(event: CalendarEvent, isStandard: boolean): Reminder[] {
  const updatedAt = Date.parse(String(event.content.updated))
  const reminders =
    reminderCache.get(event.content) ??
    occurrencesOf(event, isStandard).flatMap((occurrence) => {
      const all = toReminders(occurrence).sort((a, b) => a.at - b.at)
      // If `updated` can't be parsed, `updatedAt` is NaN and the negated comparison lets the
      // alerts through. `at > updatedAt` would drop them.
      return isStandard ? all : all.filter(({ at }) => !(at <= updatedAt)).slice(0, 1)
    })
  reminderCache.set(event.content, reminders)
  return reminders
}

function toReminders(occurrence: Occurrence): Reminder[] {
  const { alerts } = occurrence.members
  if (!isObject(alerts)) return []
  const { from, to } = spanOf(occurrence, 'Etc/UTC')
  return Object.entries(alerts).flatMap(([alertId, alert]) => {
    const trigger = objectOf(objectOf(alert).trigger)
    const at = typeof trigger.when === 'string' ? Date.parse(trigger.when) : triggerTime(trigger, from, to)
    // NaN marks a trigger without a usable time.
    return Number.isNaN(at) ? [] : [{ at, recurrenceId: occurrence.recurrenceId ?? null, alertId }]
  })
}

/**
 * The reference date lets offsets contain days or weeks: `P1D` is 86,400,000 and `-PT15M` is
 * -900,000.
 */
function triggerTime({ offset, relativeTo }: JsonObject, from: number, to: number): number {
  if (typeof offset !== 'string') return Number.NaN
  return (
    (relativeTo === 'end' ? to : from) +
    Temporal.Duration.from(offset).total({ unit: 'millisecond', relativeTo: '2000-01-01' })
  )
}
