/*
 * Gives back to tasks with only a due date the repeat rule and the excluded dates that stand in
 * their file form. `restoreTaskRules` picks those tasks, reads their file forms in one call and
 * checks that nothing changed in between; `restoreTaskSource` then converts each form, or fails
 * with a 422 if the rule cannot be read in full. A restored task also carries, under a symbol, its
 * file form without the converted rows, which `reducedSource` hands out when the task is written.
 */
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { mapWithYields } from '../../lib/yield-to-event-loop.ts'
import { isProperty } from '../entries/file-form.ts'
import { isZone, localTime } from '../local-time.ts'
import { icalendarTime, recurrenceFromText, type SeriesTime } from '../recurrence/recurrence-text.ts'
import type { CalendarsJmap } from './calendars.ts'
import { eventsChanged, readFileForms } from './read-file-forms.ts'

const MAX_PROPERTIES = 1000
/**
 * A rule with a space, a colon, a quote or a line break does not match, and neither does an empty
 * one.
 */
const RULE = /^[A-Za-z0-9;=,+-]{1,8192}$/
const MAX_DATES_LENGTH = 8192

/** The file form of a task without its rule and excluded dates. A symbol, so that it is never sent to the page. */
export const taskSourceCalendar = Symbol('taskSourceCalendar')

/** Returns the file form to write with a change to the task. Otherwise the old rule would apply again. */
export function reducedSource(task: JsonObject): JsonObject | undefined {
  // Undefined for a task that was not restored. The symbol survives object spread, but
  // `JSON.stringify` skips it.
  return Reflect.get(task, taskSourceCalendar)
}

/** Whether a task has only a due date. Some servers return the rule of such a task only in its file form. */
export function needsTaskSource(task: JsonObject): boolean {
  // An occurrence, whose `baseEventId` differs from its `id`, is left out, and an empty list of
  // rules counts as no rule.
  const { id, baseEventId, start, due, recurrenceRule, recurrenceRules } = task
  const hasRules = recurrenceRule || (Array.isArray(recurrenceRules) && recurrenceRules.length > 0)
  return task['@type'] === 'Task' && !start && Boolean(due) && !hasRules && (!baseEventId || baseEventId === id)
}

type TextProperty = [name: string, parameters: JsonObject, type: unknown, value: string]

/** Adds the rules that some servers only return in the file forms of tasks. */
export async function restoreTaskRules(
  calendars: CalendarsJmap,
  { state, list }: { state: string; list: JsonObject[] },
): Promise<JsonObject[]> {
  // The set holds the task objects themselves, so the lookup below works by identity and needs the
  // same `list`.
  const incomplete = new Set(list.filter(needsTaskSource))
  if (incomplete.size === 0) return list
  const forms = await readFileForms(calendars, [...incomplete])
  const ids = Array.from(incomplete, ({ id }) => String(id))
  // The rule may have changed since the tasks were read.
  if (!(await calendars.areSame(ids, state, forms.state))) throw eventsChanged()
  return mapWithYields(list, (task) => {
    if (!incomplete.has(task)) return task
    // An entry that is gone gives an empty form, so its `uid` is undefined and differs from that
    // of the task.
    const { uid, iCalendar } = forms.formOf(task)
    if (uid !== task.uid) throw eventsChanged()
    return restoreTaskSource(task, iCalendar)
  })
}

/** Returns the task with the rule and the excluded dates that its file form has. */
export function restoreTaskSource(task: JsonObject, iCalendar: unknown): JsonObject {
  if (!needsTaskSource(task) || iCalendar === undefined || iCalendar === null) return task
  // Whatever fails while the rule is converted ends as the same 422, so a task is never returned
  // with half of its schedule.
  try {
    return withRule(task, iCalendar)
  } catch {
    throw new Failure(
      422,
      'TASK_REPEAT_UNREADABLE',
      'The server preserved a task repeat rule that cannot be read safely. Its schedule has not been changed.',
    )
  }
}

function withRule(task: JsonObject, iCalendar: unknown): JsonObject {
  const properties = taskProperties(iCalendar)
  const propertiesNamed = (name: string) => properties.filter((row) => isProperty(row, name))
  const rules = propertiesNamed('rrule')
  // Without a rule the task stays as it is, even if its file form has excluded dates.
  if (rules.length === 0) return task
  const [rule] = rules
  if (rules.length > 1 || !isTextProperty(rule) || Object.keys(rule[1]).length > 0 || !RULE.test(rule[3]))
    throw new RangeError('There is more than one rule, or it has parameters.')
  // Such rows add or remove dates in ways the result cannot hold, so leaving them out silently
  // would show a wrong schedule.
  if (propertiesNamed('rdate').length > 0 || propertiesNamed('exrule').length > 0)
    throw new RangeError('Only rules and excluded dates are supported.')

  const series = seriesTimeOf(task)
  const recurrenceRule = recurrenceFromText(rule[3], series)
  const exclusions: unknown[] = propertiesNamed('exdate')
  const excluded = exclusions.flatMap((row) => excludedDates(row, series))
  // An excluded date replaces an exception that the task already has for it, because the later
  // spread wins.
  const overrides = { ...overridesOf(task), ...Object.fromEntries(excluded.map((date) => [date, { excluded: true }])) }
  // Only the converted rows go, compared by identity; all others are kept for writing.
  const remaining = properties.filter((row) => row !== rule && !exclusions.includes(row))
  const reduced = { ...(iCalendar as JsonObject), properties: remaining }
  return {
    ...task,
    [taskSourceCalendar]: reduced,
    recurrenceRule,
    ...(Object.keys(overrides).length > 0 && { recurrenceOverrides: overrides }),
    ...(Boolean(remaining.length > 0 || (iCalendar as JsonObject).components) && { iCalendar: reduced }),
  }
}

function taskProperties(iCalendar: unknown): unknown[] {
  // Missing properties count as an empty list, but null is refused, as the default applies only to
  // undefined.
  const { name, properties = [] } = objectOf(iCalendar)
  if (String(name).toLowerCase() !== 'vtodo' || !Array.isArray(properties) || properties.length > MAX_PROPERTIES)
    throw new RangeError('Not a task.')
  return properties
}

function isTextProperty(row: unknown): row is TextProperty {
  return Array.isArray(row) && row.length === 4 && isObject(row[1]) && typeof row[3] === 'string'
}

/**
 * These tasks have no start, so the due time stands in for it; an all-day task has to be due at
 * midnight.
 */
function seriesTimeOf({ due, showWithoutTime, timeZone }: JsonObject): SeriesTime {
  const allDay = showWithoutTime === true
  const time = localTime(due)
  if (allDay && time.toPlainTime().toString() !== '00:00:00') throw new RangeError('An all-day task is due at a time.')
  if (timeZone && !isZone(timeZone)) throw new RangeError('Unknown zone.')
  return { allDay, ...(timeZone ? { timeZone: String(timeZone) } : {}) }
}

function excludedDates(row: unknown, series: SeriesTime): string[] {
  if (!isTextProperty(row) || row[3].length > MAX_DATES_LENGTH) throw new RangeError('Not a list of dates.')
  const parameters = new Map(Object.entries(row[1]).map(([name, value]) => [name.toLowerCase(), value]))
  const { allDay } = series
  const tzid = parameters.get('tzid')
  // Dates without a stated type take the one that suits the series: days if it is all-day,
  // otherwise times.
  const type = parameters.get('value') ?? (allDay ? 'date' : 'date-time')
  const hasKnownParameters = [...parameters].every(
    ([name, value]) => ['tzid', 'value'].includes(name) && typeof value === 'string',
  )
  const isExpectedType = String(type).toLowerCase() === (allDay ? 'date' : 'date-time')
  if (!hasKnownParameters || !isExpectedType || (allDay && tzid))
    throw new RangeError('The dates have an unexpected type.')
  // One text can hold several dates: `20310310,20310317` gives two. A single bad one fails the
  // whole task.
  return row[3].split(',').map((date) => {
    if (allDay && date.includes('T')) throw new RangeError('A list of days contains a time.')
    return icalendarTime(date, series, tzid as string | undefined)
  })
}
