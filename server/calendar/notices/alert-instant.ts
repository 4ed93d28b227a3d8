import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { toZonedTime } from '../local-time.ts'

/** Returns when a reminder is due, in milliseconds, or undefined if that is unclear. `zone` is for floating events. */
export function alertInstant(event: JsonObject, alert: JsonObject, zone: string): number | undefined {
  const trigger = objectOf(alert.trigger)
  try {
    if (trigger['@type'] === 'AbsoluteTrigger') return Temporal.Instant.from(String(trigger.when)).epochMilliseconds
    if (trigger['@type'] !== 'OffsetTrigger') return undefined
    const reference = referenceOf(event, trigger.relativeTo === 'end', zone)
    return reference.add(String(trigger.offset)).epochMilliseconds
  } catch {
    return undefined
  }
}

function referenceOf(event: JsonObject, fromEnd: boolean, zone: string): Temporal.ZonedDateTime {
  const { start, due, duration = 'PT0S', timeZone } = event
  const isTask = event['@type'] === 'Task'
  // Some servers relate the reminders of a task to its start even if it only has a due time.
  const time = isTask && (fromEnd || !start) ? due : start
  const reference = toZonedTime(time, timeZone ? String(timeZone) : zone)
  return fromEnd && !isTask ? reference.add(String(duration)) : reference
}
