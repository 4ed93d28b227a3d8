import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { placed } from '../local-time.ts'

/** When a reminder is due, in milliseconds; nothing when that cannot be told. `zone` is for what has none of its own. */
export function alertInstant(event: JsonObject, alert: JsonObject, zone: string): number | undefined {
  const trigger = object(alert.trigger) ? alert.trigger : {}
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
  // Some servers count the reminders of a task that is only due from a start that it does not have.
  const time = isTask && (fromEnd || !start) ? due : start
  const reference = placed(time, timeZone ? String(timeZone) : zone)
  return fromEnd && !isTask ? reference.add(String(duration)) : reference
}
