import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { changeZone, formatLocalTime, localTime, toZonedTime } from '../local-time.ts'
import { occurrenceAt } from './series-occurrences.ts'

const zoneOf = ({ showWithoutTime, timeZone }: JsonObject) =>
  showWithoutTime === true || !timeZone ? undefined : String(timeZone)

/**
 * Returns one occurrence of a repeating task, calculated from the series. What mail servers list lacks unchanged
 * members, or has the due date of the first occurrence. Undefined if it isn't certain which occurrence it is.
 */
export function taskOccurrence(
  series: JsonObject,
  listed: JsonObject,
  requestedZone: string | undefined,
  isStalwart: boolean,
): JsonObject | undefined {
  const isOccurrence = listed.baseEventId === series.id && listed.uid === series.uid && listed.id !== series.id
  if (!isSeries(series) || !isOccurrence) return undefined
  try {
    const recurrenceId = recurrenceIdOf(series, listed)
    if (recurrenceId === undefined) return undefined
    const patch = overrideAt(series, recurrenceId)
    if (patch?.excluded === true) return undefined

    const { due } = series
    const inherited = due ? { ...series, due: dueAt(series, recurrenceId) } : series
    const task = occurrenceAt(inherited, recurrenceId, patch, isStalwart)
    const taskZone = zoneOf(task)
    const listedZone = taskZone && (requestedZone ?? (listed.timeZone ? String(listed.timeZone) : taskZone))
    const convert = (time: unknown) => {
      if (time === undefined || time === null) return time
      return taskZone && listedZone && taskZone !== listedZone
        ? changeZone(time, taskZone, listedZone, 'exact')
        : formatLocalTime(localTime(time))
    }
    return {
      ...task,
      id: listed.id,
      baseEventId: series.id,
      recurrenceId,
      recurrenceIdTimeZone: zoneOf(series) ?? null,
      start: convert(task.start),
      due: convert(task.due),
      timeZone: listedZone ?? null,
      taskRecurrenceUnverified: false,
    }
  } catch {
    return undefined
  }
}

/** Returns the recurrenceId of a listed occurrence. Undefined if it could also be one that was moved there. */
function recurrenceIdOf(series: JsonObject, listed: JsonObject): string | undefined {
  const { recurrenceId } = listed
  const listedStart = recurrenceId ?? listed.start
  const listedZone = (recurrenceId ? listed.recurrenceIdTimeZone : undefined) ?? listed.timeZone
  const seriesZone = zoneOf(series)
  const differs = seriesZone && listedZone && seriesZone !== listedZone
  const key = differs
    ? changeZone(listedStart, String(listedZone), seriesZone, 'exact')
    : formatLocalTime(localTime(listedStart))
  if (recurrenceId) return key
  const isMovedHere = Object.entries(overridesOf(series)).some(([date, patch]) => date !== key && patch?.start === key)
  return isMovedHere ? undefined : key
}

/** Returns when an occurrence is due. The time between start and due date is the same for all of them. */
export function dueAt({ start, due }: JsonObject, date: string): string {
  const span = localTime(start ?? due).until(localTime(due), { largestUnit: 'day' })
  return formatLocalTime(localTime(date).add(span))
}

/**
 * Returns what to show if it isn't certain which occurrence it is. It is marked, so that nobody completes the wrong
 * one.
 */
export function unverifiedOccurrence(series: JsonObject, listed: JsonObject): JsonObject {
  const patch = overrideAt(series, listed.recurrenceId)
  const allDay = patch?.showWithoutTime ?? series.showWithoutTime ?? false
  return {
    ...listed,
    '@type': 'Task',
    taskRecurrenceUnverified: true,
    due: taskOccurrenceDue(series, listed, allDay === true),
    showWithoutTime: allDay,
    timeZone: allDay || !series.timeZone ? null : listed.timeZone,
    recurrenceRule: series.recurrenceRule,
    recurrenceRules: series.recurrenceRules,
    progress: listed.progress ?? series.progress,
  }
}

export function taskOccurrenceDue(series: JsonObject, listed: JsonObject, allDay: boolean): unknown {
  try {
    const due = Temporal.PlainDateTime.from(String(series.due))
    const first = Temporal.PlainDateTime.from(String(series.start ?? series.due))
    const timeToDue = first.until(due, { largestUnit: 'day' })
    if (allDay || !series.timeZone) {
      if (listed.due && listed.due !== series.due) return listed.due
      return formatLocalTime(Temporal.PlainDateTime.from(String(listed.start)).add(timeToDue))
    }
    const zone = String(series.timeZone)
    const listedZone = String(listed.timeZone ?? zone)
    const hasOwnDue =
      listed.due && !toZonedTime(listed.due, listedZone).toInstant().equals(toZonedTime(series.due, zone).toInstant())
    if (hasOwnDue) return listed.due
    return formatLocalTime(
      toZonedTime(listed.start, listedZone).withTimeZone(zone).add(timeToDue).withTimeZone(listedZone),
    )
  } catch {
    return 'unavailable'
  }
}
