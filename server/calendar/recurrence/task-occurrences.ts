import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { repeats } from '../entries/calendar-records.ts'
import { inZone, localTime, placed, stamp } from '../local-time.ts'
import { dateOfSeries } from './series-dates.ts'

const zoneOf = ({ showWithoutTime, timeZone }: JsonObject) =>
  showWithoutTime === true || !timeZone ? undefined : String(timeZone)

/**
 * One date of a repeating task, worked out from the series: what mail servers list for it lacks what was not changed,
 * or has the day on which the first one was due. Gives nothing when it cannot be sure which date it is.
 */
export function taskOccurrence(
  series: JsonObject,
  listed: JsonObject,
  requestedZone: string | undefined,
  standsAlone: boolean,
): JsonObject | undefined {
  const isDate = listed.baseEventId === series.id && listed.uid === series.uid && listed.id !== series.id
  if (!repeats(series) || !isDate) return undefined
  try {
    const recurrenceId = dateKey(series, listed)
    if (recurrenceId === undefined) return undefined
    const patch = overrideAt(series, recurrenceId)
    if (patch?.excluded === true) return undefined

    const { due } = series
    const inherited = due ? { ...series, due: dueAt(series, recurrenceId) } : series
    const task = dateOfSeries(inherited, recurrenceId, patch, standsAlone)
    const own = zoneOf(task)
    const shown = own && (requestedZone ?? (listed.timeZone ? String(listed.timeZone) : own))
    const project = (time: unknown) => {
      if (time === undefined || time === null) return time
      return own && shown && own !== shown ? inZone(time, own, shown, 'exact') : stamp(localTime(time))
    }
    return {
      ...task,
      id: listed.id,
      baseEventId: series.id,
      recurrenceId,
      recurrenceIdTimeZone: zoneOf(series) ?? null,
      start: project(task.start),
      due: project(task.due),
      timeZone: shown ?? null,
      taskRecurrenceUnverified: false,
    }
  } catch {
    return undefined
  }
}

/** Under which date the series has what the server lists; nothing when it may be a moved date as well. */
function dateKey(series: JsonObject, listed: JsonObject): string | undefined {
  const { recurrenceId } = listed
  const anchor = recurrenceId ?? listed.start
  const anchorZone = (recurrenceId ? listed.recurrenceIdTimeZone : undefined) ?? listed.timeZone
  const zone = zoneOf(series)
  const differs = zone && anchorZone && zone !== anchorZone
  const key = differs ? inZone(anchor, String(anchorZone), zone, 'exact') : stamp(localTime(anchor))
  if (recurrenceId) return key
  const isMovedHere = Object.entries(overridesOf(series)).some(([date, patch]) => date !== key && patch?.start === key)
  return isMovedHere ? undefined : key
}

/** As long after this date as the first one was due after its start, on the clock. */
export function dueAt({ start, due }: JsonObject, date: string): string {
  const span = localTime(start ?? due).until(localTime(due), { largestUnit: 'day' })
  return stamp(localTime(date).add(span))
}

/** What to show of a date that cannot be told for sure. It is marked, so that nobody completes the wrong one. */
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
    const gap = first.until(due, { largestUnit: 'day' })
    if (allDay || !series.timeZone) {
      if (listed.due && listed.due !== series.due) return listed.due
      return stamp(Temporal.PlainDateTime.from(String(listed.start)).add(gap))
    }
    const zone = String(series.timeZone)
    const shown = String(listed.timeZone ?? zone)
    const isOwn = listed.due && !placed(listed.due, shown).toInstant().equals(placed(series.due, zone).toInstant())
    if (isOwn) return listed.due
    return stamp(placed(listed.start, shown).withTimeZone(zone).add(gap).withTimeZone(shown))
  } catch {
    return 'unavailable'
  }
}
