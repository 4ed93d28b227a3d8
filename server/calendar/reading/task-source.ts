import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isZone, localTime } from '../local-time.ts'
import { icalendarTime, recurrenceFromText, type SeriesTime } from '../recurrence/recurrence-text.ts'

const MOST_ROWS = 1000
const RULE = /^[A-Za-z0-9;=,+-]{1,8192}$/
const LONGEST_DATES = 8192

/** What is left of a task's iCalendar form once its rule and its excluded dates are taken out. Never sent to the page. */
export const taskSourceCalendar = Symbol('taskSourceCalendar')

/** What a write has to put in the place of that form, so that the old rule does not come back. */
export function keptSource(task: JsonObject): JsonObject | undefined {
  return Reflect.get(task, taskSourceCalendar)
}

/** A task that is only due: some servers tell the rule of such a one in its iCalendar form alone. */
export function needsTaskSource(task: JsonObject): boolean {
  const { id, baseEventId, start, due, recurrenceRule, recurrenceRules } = task
  const hasRules = recurrenceRule || (Array.isArray(recurrenceRules) && recurrenceRules.length > 0)
  return task['@type'] === 'Task' && !start && Boolean(due) && !hasRules && (!baseEventId || baseEventId === id)
}

type Row = [name: string, parameters: JsonObject, type: unknown, value: string]

/** The task with the rule and the excluded dates that its iCalendar form holds. */
export function restoreTaskSource(task: JsonObject, preserved: unknown): JsonObject {
  if (!needsTaskSource(task) || preserved === undefined || preserved === null) return task
  try {
    return restored(task, preserved)
  } catch {
    throw new Failure(
      422,
      'TASK_REPEAT_UNREADABLE',
      'The server preserved a task repeat rule that cannot be read safely. Its schedule has not been changed.',
    )
  }
}

function restored(task: JsonObject, preserved: unknown): JsonObject {
  const properties = rowsOf(preserved)
  const named = (name: string) => properties.filter((row) => Array.isArray(row) && isNamed(row, name))
  const rules = named('rrule')
  if (rules.length === 0) return task
  const [rule] = rules
  if (rules.length > 1 || !isRow(rule) || Object.keys(rule[1]).length > 0 || !RULE.test(rule[3]))
    throw new RangeError('Not one plain rule.')
  if (named('rdate').length > 0 || named('exrule').length > 0) throw new RangeError('More than a rule.')

  const series = timeOf(task)
  const recurrenceRule = recurrenceFromText(rule[3], series)
  const exclusions = named('exdate')
  const excluded = exclusions.flatMap((row) => excludedDates(row, series))
  const overrides = { ...overridesOf(task), ...Object.fromEntries(excluded.map((date) => [date, { excluded: true }])) }
  const remaining = properties.filter((row) => row !== rule && !exclusions.includes(row))
  const reduced = { ...(preserved as JsonObject), properties: remaining }
  return {
    ...task,
    [taskSourceCalendar]: reduced,
    recurrenceRule,
    ...(Object.keys(overrides).length > 0 && { recurrenceOverrides: overrides }),
    ...(Boolean(remaining.length > 0 || (preserved as JsonObject).components) && { iCalendar: reduced }),
  }
}

function rowsOf(preserved: unknown): unknown[] {
  const { name, properties = [] } = object(preserved) ? preserved : {}
  if (String(name).toLowerCase() !== 'vtodo' || !Array.isArray(properties) || properties.length > MOST_ROWS)
    throw new RangeError('Not a task.')
  return properties
}

const isNamed = ([name]: unknown[], wanted: string) => String(name).toLowerCase() === wanted

function isRow(row: unknown): row is Row {
  return Array.isArray(row) && row.length === 4 && object(row[1]) && typeof row[3] === 'string'
}

function timeOf({ due, showWithoutTime, timeZone }: JsonObject): SeriesTime {
  const allDay = showWithoutTime === true
  const time = localTime(due)
  if (allDay && time.toPlainTime().toString() !== '00:00:00') throw new RangeError('Due within an all-day task.')
  if (timeZone && !isZone(timeZone)) throw new RangeError('Unknown zone.')
  return { allDay, ...(timeZone ? { timeZone: String(timeZone) } : {}) }
}

function excludedDates(row: unknown, series: SeriesTime): string[] {
  if (!isRow(row) || row[3].length > LONGEST_DATES) throw new RangeError('Not a list of dates.')
  const parameters = new Map(Object.entries(row[1]).map(([name, value]) => [name.toLowerCase(), value]))
  const { allDay } = series
  const zone = parameters.get('tzid')
  const type = parameters.get('value') ?? (allDay ? 'date' : 'date-time')
  const isKnown = [...parameters].every(
    ([name, value]) => ['tzid', 'value'].includes(name) && typeof value === 'string',
  )
  const fits = String(type).toLowerCase() === (allDay ? 'date' : 'date-time')
  if (!isKnown || !fits || (allDay && zone)) throw new RangeError('Dates of another kind.')
  return row[3].split(',').map((date) => {
    if (allDay && date.includes('T')) throw new RangeError('A time in a list of days.')
    return icalendarTime(date, series, zone as string | undefined)
  })
}
