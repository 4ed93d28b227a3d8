import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import type { CalendarActions, Snapshot } from '../writing/calendar-actions.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'
import { completedProperty } from '../writing/with-file-forms.ts'
import { TAKES_NO_TIME } from './task-fields.ts'

/** What the series says, or the mail server, and reminders of what is done. */
const NOT_OF_DAY = [
  'id',
  'baseEventId',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
  'taskRecurrenceUnverified',
  'isOrigin',
  'alerts',
  'useDefaultAlerts',
  'iCalendar',
  'created',
  'updated',
  'sequence',
]

/** Always the same for a day, so that nobody gets it twice. */
const uidOfDay = (series: JsonObject, recurrenceId: string) => `${series.uid}-${recurrenceId.slice(0, 10)}`

/**
 * Stalwart keeps no changed day of an all-day series. One that is done goes out of the series and stays as a task of
 * its own, which comes first: should an answer be lost in between, the day is there twice until it is done again.
 */
export async function setAsideFinishedDay(
  actions: CalendarActions,
  series: JsonObject,
  date: JsonObject,
  snapshot: Snapshot,
  words: WriteFailures,
): Promise<void> {
  const recurrenceId = String(date.recurrenceId)
  const uid = uidOfDay(series, recurrenceId)
  const copies = await readStoredCopies(actions, uid, 1, words.changed)
  const members = Object.entries(date).filter(
    ([name, value]) => !NOT_OF_DAY.includes(name) && value !== null && value !== undefined,
  )
  const iCalendar = { name: 'vtodo', properties: [completedProperty()] }
  const day = asNewEntry({ ...Object.fromEntries(members), uid, progress: 'completed', ...TAKES_NO_TIME, iCalendar })
  const options = { sendSchedulingMessages: false }
  const [kept] = copies.list
  if (kept) await actions.update(actions.written(copies, options), String(kept.id), { progress: 'completed' }, words)
  else await actions.create(day, options, words)
  const recurrenceOverrides = { ...overridesOf(series), [recurrenceId]: { excluded: true } }
  await actions.update(actions.written(snapshot, options), String(series.id), { recurrenceOverrides }, words)
}

/** Whether a day has been done like that before; the calendar lists it under the series no more. */
export async function isSetAside(
  actions: CalendarActions,
  seriesId: string,
  recurrenceId: unknown,
  changed: WriteFailures['changed'],
): Promise<boolean> {
  const [series] = (await actions.snapshot(seriesId)).list
  if (!series || typeof recurrenceId !== 'string' || overrideAt(series, recurrenceId)?.excluded !== true) return false
  const [day] = (await readStoredCopies(actions, uidOfDay(series, recurrenceId), 1, changed)).list
  return day?.progress === 'completed'
}
