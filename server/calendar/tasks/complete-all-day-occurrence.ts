/*
 * Completes one day of an all-day series in two writes, and recognizes a day that was completed
 * this way. The day is first stored as a separate task and then excluded from the series, so a
 * failure in between leaves it listed twice instead of losing it. The check reads the series again
 * and looks for the separate task.
 */
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import type { CalendarActions, Snapshot } from '../writing/calendar-actions.ts'
import { readSeparateDay, separateDay, storeSeparateDay } from '../writing/separate-day.ts'
import { completedProperty } from '../writing/with-file-forms.ts'
import { statusMembers, TAKES_NO_TIME } from './task-fields.ts'

/** Completes one day of an all-day series on Stalwart, as a separate task. It doesn't need reminders. */
export async function completeAllDayOccurrence(
  actions: CalendarActions,
  series: JsonObject,
  occurrence: JsonObject,
  snapshot: Snapshot,
  failures: WriteFailures,
): Promise<void> {
  const status = statusMembers(true)
  const iCalendar = { name: 'vtodo', properties: [completedProperty()] }
  // The status comes after the members of the day, so it replaces any progress copied from the
  // series.
  const day = { ...separateDay(series, { ...occurrence, alerts: null }), ...status, ...TAKES_NO_TIME, iCalendar }
  await storeSeparateDay(actions, day, status, failures)
  // The map is replaced as a whole, so the existing overrides have to be copied into it.
  const recurrenceOverrides = { ...overridesOf(series), [String(occurrence.recurrenceId)]: { excluded: true } }
  const writeTarget = actions.writeTarget(snapshot, { sendSchedulingMessages: false })
  await actions.update(writeTarget, String(series.id), { recurrenceOverrides }, failures)
}

/** Whether a day has already been completed like this. */
export async function isAllDayOccurrenceCompleted(
  actions: CalendarActions,
  seriesId: string,
  recurrenceId: unknown,
  changed: WriteFailures['changed'],
): Promise<boolean> {
  const [series] = (await actions.snapshot(seriesId)).list
  // Without the series there is no day to look up, and the answer is false.
  const day = series && (await readSeparateDay(actions, series, recurrenceId, changed))
  return day?.progress === 'completed'
}
