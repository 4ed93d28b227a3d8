import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskRepeat } from '../../../shared/calendar/tasks.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isSameJson } from '../../lib/revision.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { FREQUENCIES } from '../events/event-fields.ts'
import { isZone, localTime, toZonedTime } from '../local-time.ts'
import { differInEndAlone, moveRule } from '../recurrence/move-rule.ts'

export interface TaskTimes {
  start?: string | null
  due: string | null
  timeZone: string | null
  showWithoutTime: boolean
}

/** When a task starts and is due, as the editor wants it. A start that the editor does not send stays as it is. */
export function taskTimes(action: JsonObject, stored: JsonObject): TaskTimes {
  const { due, allDay } = action
  const start = action.start === undefined ? (stored.start ?? null) : action.start
  const isDated = Boolean(start || due)
  const timeZone = isDated && allDay !== true ? action.timeZone || null : null
  const before = stored.timeZone ?? null
  if (stored.start && action.start === undefined && timeZone !== before)
    throw new Failure(
      400,
      'TASK_START_ZONE',
      'This task also has a start time. Keep its time zone so that start time is preserved.',
    )
  const times = { start, due, timeZone, showWithoutTime: isDated && allDay === true }
  if (!areExact(times, { start: stored.start, due: stored.due, timeZone: before }))
    throw new Failure(
      400,
      'INVALID_TASK_TIME',
      'Choose valid start and due dates, with due at or after start. Repeated or skipped daylight-saving times need an exact UTC time instead.',
    )
  const { start: _, ...others } = times
  return action.start === undefined ? others : times
}

type Times<Value> = Record<'start' | 'due' | 'timeZone', Value>

/** A time that is stored already is kept, even where the clock has it twice or not at all; a new one has to be exact. */
function areExact(
  times: Times<unknown> & { showWithoutTime: boolean },
  before: Times<unknown>,
): times is TaskTimes & { start: string | null } {
  const { start, due, timeZone, showWithoutTime } = times
  if (timeZone !== null && !isZone(timeZone)) return false
  const isExact = (name: 'start' | 'due') => {
    const value = times[name]
    if (value === null) return true
    const { year } = localTime(value)
    if (year < 1 || year > 9998 || (showWithoutTime && !String(value).endsWith('T00:00:00'))) return false
    const isNew = value !== before[name] || timeZone !== before.timeZone
    return !timeZone || !isNew || toZonedTime(value, String(timeZone), 'exact') !== undefined
  }
  try {
    return isExact('start') && isExact('due') && (start === null || due === null || String(start) <= String(due))
  } catch {
    return false
  }
}

/** The members that hold how a task repeats, as far as they have to be written. */
export function taskRepeat(action: JsonObject, stored: JsonObject, times: TaskTimes): JsonObject {
  const { clearOverrides } = action
  const repeat = action.repeat ?? { mode: 'keep' }
  const isKnown =
    isObject(repeat) &&
    Object.keys(repeat).every((name) => ['mode', 'interval', 'count'].includes(name)) &&
    ['keep', 'none', ...FREQUENCIES].includes(String(repeat.mode))
  if (!isKnown || (clearOverrides !== undefined && typeof clearOverrides !== 'boolean'))
    throw invalid('Choose a valid repeat schedule.')

  const rule = repeat.mode === 'keep' ? keptRule(stored, times) : ruleMembers(repeat, stored, { ...stored, ...times })
  const task: JsonObject = { ...stored, ...times, ...rule }
  const hasNewRule =
    repeat.mode !== 'keep' &&
    (hasOldRules(stored) || !differInEndAlone(plainRule(task.recurrenceRule), plainRule(stored.recurrenceRule)))
  const hasNewClock = !isSameJson(clockOf(task), clockOf(stored))
  // Exceptions go along to another time or weekday, unless their changes are to go.
  const isOther = hasNewRule || !isSameJson(kindOf(task), kindOf(stored)) || (hasNewClock && clearOverrides === true)
  const isReset = Object.keys(overridesOf(stored)).length > 0 && isOther
  if (isReset && clearOverrides !== true)
    throw new Failure(
      400,
      'TASK_EXCEPTIONS',
      'Changing the repeating schedule would reset individual occurrences. Review and allow removing their changes before saving.',
    )
  const fields = isReset ? { ...rule, recurrenceOverrides: null } : rule
  if (isSeries({ ...task, ...fields }) && !task.start && !task.due)
    throw noAnchor('A repeating task needs a start or due date.')
  return fields
}

/** The same rule, about the days on which the series now is. */
function keptRule(stored: JsonObject, times: TaskTimes): JsonObject {
  const [from, to] = [stored, { ...stored, ...times }].map(({ start, due }) => start ?? due)
  const { recurrenceRule: rule } = stored
  if (!isObject(rule) || !from || !to || from === to) return {}
  const moved = moveRule(rule, String(from), String(to))
  return isSameJson(moved, rule) ? {} : { recurrenceRule: moved }
}

function ruleMembers(repeat: JsonObject, stored: JsonObject, { start }: JsonObject): JsonObject {
  const cleared = hasOldRules(stored) && { recurrenceRules: null }
  if (repeat.mode === 'none') return { recurrenceRule: null, ...cleared }
  if (!isRepeat(repeat)) throw invalid('Choose an interval from 1 to 999 and up to 10,000 occurrences, or no end.')
  if (!start) throw noAnchor('Add a start date before choosing a repeating schedule.')
  const { mode: frequency, interval, count } = repeat
  return { recurrenceRule: { frequency, interval, ...(count !== null && { count }) }, ...cleared }
}

function isRepeat(repeat: JsonObject): repeat is JsonObject & TaskRepeat {
  return isWholeNumber(repeat.interval, 1, 999) && (repeat.count === null || isWholeNumber(repeat.count, 1, 10_000))
}

/** Some programs write a list of rules, which one rule then replaces. */
const hasOldRules = ({ recurrenceRules }: JsonObject) => recurrenceRules !== undefined && recurrenceRules !== null

/** What the dates of a series are counted from. */
const clockOf = ({ start, due, timeZone, showWithoutTime }: JsonObject) => [
  start ?? due ?? null,
  timeZone ?? null,
  showWithoutTime === true,
]

/** What makes dates of a series others than before: another zone, or that they are counted from another end. */
const kindOf = ({ start, due, timeZone, showWithoutTime }: JsonObject) => [
  start ? 'start' : due ? 'due' : null,
  timeZone ?? null,
  showWithoutTime === true,
]

function plainRule(rule: unknown): JsonObject | null {
  if (!isObject(rule)) return null
  const { '@type': _, iCalendar: __, ...members } = rule
  const filled = Object.entries(members).filter(([, value]) => value !== null)
  return { interval: 1, ...Object.fromEntries(filled) }
}

const invalid = (message: string) => new Failure(400, 'INVALID_TASK_REPEAT', message)
const noAnchor = (message: string) => new Failure(400, 'TASK_REPEAT_START', message)
