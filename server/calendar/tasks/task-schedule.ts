/*
 * Checks the times and the repeat setting that the task editor sends, and turns them into the
 * members to change in the stored task. `taskTimes` has to run first, because `taskRepeat` uses
 * its result to adjust the rule and to find out whether stored exceptions still fit. Neither
 * stores anything: they return plain objects, or throw a `Failure` with status 400 for input that
 * they refuse.
 */
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskRepeat } from '../../../shared/calendar/tasks.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { FREQUENCIES } from '../events/event-fields.ts'
import { isZone, localTime, toZonedTime } from '../local-time.ts'
import { differInEndAlone, moveRule } from '../recurrence/move-rule.ts'

export interface TaskTimes {
  /**
   * Absent if the request had no start, so that spreading the times over the stored task keeps its
   * start. Null means that the task has none.
   */
  start?: string | null
  due: string | null
  timeZone: string | null
  showWithoutTime: boolean
}

/** Validates the start and due time from the editor. If it sends no start, the stored one is kept. */
export function taskTimes(action: JsonObject, stored: JsonObject): TaskTimes {
  const { due, allDay } = action
  const start = action.start === undefined ? (stored.start ?? null) : action.start
  const isDated = Boolean(start || due)
  // A task without dates gets no zone, and neither does an all-day task. An empty zone counts as
  // none as well, which makes the times floating.
  const timeZone = isDated && allDay !== true ? action.timeZone || null : null
  const before = stored.timeZone ?? null
  // The kept start is a local time, so in another zone the same 09:00 would be another instant.
  // This also refuses switching such a task to all-day if it has a zone.
  if (stored.start && action.start === undefined && timeZone !== before)
    throw new Failure(
      400,
      'TASK_START_ZONE',
      'This task also has a start time. Keep its time zone so that start time is preserved.',
    )
  const times = { start, due, timeZone, showWithoutTime: isDated && allDay === true }
  const { start: storedStart, due: storedDue, showWithoutTime } = stored
  const storedTimes = {
    start: storedStart,
    due: storedDue,
    timeZone: before,
    showWithoutTime: showWithoutTime === true,
  }
  if (!areExact(times, storedTimes))
    throw new Failure(
      400,
      'INVALID_TASK_TIME',
      'Choose valid start and due dates, with due at or after start. Repeated or skipped daylight-saving times need an exact UTC time instead.',
    )
  const { start: _, ...others } = times
  return action.start === undefined ? others : times
}

type Times<Value> = Record<'start' | 'due' | 'timeZone', Value>

/**
 * Stored times are accepted even if a clock change makes them ambiguous or skips them, or if another program has stored
 * a start after the due time. New times have to be exact.
 */
function areExact(
  times: Times<unknown> & { showWithoutTime: boolean },
  before: Times<unknown> & { showWithoutTime: boolean },
): times is TaskTimes & { start: string | null } {
  const { start, due, timeZone, showWithoutTime } = times
  if (timeZone !== null && !isZone(timeZone)) return false
  // A member that the stored task lacks equals a null in the request.
  const isUnchanged = (['start', 'due', 'timeZone'] as const).every((name) => times[name] === (before[name] ?? null))
  if (isUnchanged && showWithoutTime === before.showWithoutTime) return true
  const isExact = (name: 'start' | 'due') => {
    const value = times[name]
    if (value === null) return true
    const { year } = localTime(value)
    // An all-day date has to be written as midnight, such as `2032-07-05T00:00:00`.
    if (year < 1 || year > 9998 || (showWithoutTime && !String(value).endsWith('T00:00:00'))) return false
    // Another zone makes both times new, even if their text is the same: 02:30 can exist in one
    // zone and be skipped in another.
    const isNew = value !== before[name] || timeZone !== before.timeZone
    return !timeZone || !isNew || toZonedTime(value, String(timeZone), 'exact') !== undefined
  }
  try {
    // Both are local times in the same zone, so their text can be compared. Equal times are
    // allowed.
    return isExact('start') && isExact('due') && (start === null || due === null || String(start) <= String(due))
  } catch {
    // A value that cannot be parsed is refused like an inexact one, so the user gets the message
    // of `taskTimes`.
    return false
  }
}

/** Returns the changed members for the repeat setting of the editor. */
export function taskRepeat(action: JsonObject, stored: JsonObject, times: TaskTimes): JsonObject {
  const { clearOverrides } = action
  const repeat = action.repeat ?? { mode: 'keep' }
  const isValid =
    isObject(repeat) &&
    Object.keys(repeat).every((name) => ['mode', 'interval', 'count'].includes(name)) &&
    ['keep', 'none', ...FREQUENCIES].includes(String(repeat.mode))
  if (!isValid || (clearOverrides !== undefined && typeof clearOverrides !== 'boolean'))
    throw invalid('Choose a valid repeat schedule.')

  // The stored task is spread first, so `ruleMembers` also sees a start that the request did not
  // contain.
  const rule = repeat.mode === 'keep' ? movedRule(stored, times) : ruleMembers(repeat, stored, { ...stored, ...times })
  const task: JsonObject = { ...stored, ...times, ...rule }
  // With `keep`, an adjusted rule does not count as new, so a weekly series that moves from Monday
  // to Tuesday keeps its exceptions. A stored list of rules makes any chosen rule new, since only
  // `recurrenceRule` is compared here.
  const hasNewRule =
    repeat.mode !== 'keep' &&
    (hasRuleList(stored) || !differInEndAlone(plainRule(task.recurrenceRule), plainRule(stored.recurrenceRule)))
  const hasMoved = !same(anchorOf(task), anchorOf(stored))
  // Exceptions are kept if the series only gets another time or weekday, unless the user wants to remove them.
  const hasOtherOccurrences =
    hasNewRule || !same(recurrenceBasis(task), recurrenceBasis(stored)) || (hasMoved && clearOverrides === true)
  // Without stored exceptions nothing gets lost, so the user does not have to allow anything.
  const removesExceptions = Object.keys(overridesOf(stored)).length > 0 && hasOtherOccurrences
  if (removesExceptions && clearOverrides !== true)
    throw new Failure(
      400,
      'TASK_EXCEPTIONS',
      'Changing the repeating schedule would reset individual occurrences. Review and allow removing their changes before saving.',
    )
  const fields = removesExceptions ? { ...rule, recurrenceOverrides: null } : rule
  // This looks at the combined result, so removing both dates also fails if the request leaves the
  // rule alone.
  if (isSeries({ ...task, ...fields }) && !task.start && !task.due)
    throw noAnchor('A repeating task needs a start or due date.')
  return fields
}

/** The same rule, adjusted to the new weekday or day of the month. */
function movedRule(stored: JsonObject, times: TaskTimes): JsonObject {
  const [from, to] = [stored, { ...stored, ...times }].map(({ start, due }) => start ?? due)
  const { recurrenceRule: rule } = stored
  // The start counts before the due time. If a task has a start and only its due time changes,
  // `from` equals `to` and the rule stays.
  if (!isObject(rule) || !from || !to || from === to) return {}
  const adjusted = moveRule(rule, String(from), String(to))
  return same(adjusted, rule) ? {} : { recurrenceRule: adjusted }
}

function ruleMembers(repeat: JsonObject, stored: JsonObject, { start }: JsonObject): JsonObject {
  // If there is no list, this is `false`, and spreading that adds nothing.
  const withoutRuleList = hasRuleList(stored) && { recurrenceRules: null }
  if (repeat.mode === 'none') return { recurrenceRule: null, ...withoutRuleList }
  if (!isRepeatPattern(repeat))
    throw invalid('Choose an interval from 1 to 999 and up to 10,000 occurrences, or no end.')
  if (!start) throw noAnchor('Add a start date before choosing a repeating schedule.')
  const { mode: frequency, interval, count } = repeat
  // A `count` of null means no end and is left out, as in `{ frequency: 'daily', interval: 1 }`.
  return { recurrenceRule: { frequency, interval, ...(count !== null && { count }) }, ...withoutRuleList }
}

/**
 * Does not look at `mode`, which `taskRepeat` has checked before. A repeat without an end needs an
 * explicit null as its `count`.
 */
function isRepeatPattern(repeat: JsonObject): repeat is JsonObject & TaskRepeat {
  return isWholeNumber(repeat.interval, 1, 999) && (repeat.count === null || isWholeNumber(repeat.count, 1, 10_000))
}

/** Some programs store a list of rules. A new rule replaces it. */
const hasRuleList = ({ recurrenceRules }: JsonObject) => recurrenceRules !== undefined && recurrenceRules !== null

/** The values that determine the times of all occurrences. */
const anchorOf = ({ start, due, timeZone, showWithoutTime }: JsonObject) => [
  start ?? due ?? null,
  timeZone ?? null,
  showWithoutTime === true,
]

/** If one of these values changes, the series has other occurrences, and its exceptions no longer fit. */
const recurrenceBasis = ({ start, due, timeZone, showWithoutTime }: JsonObject) => [
  start ? 'start' : due ? 'due' : null,
  timeZone ?? null,
  showWithoutTime === true,
]

/**
 * Brings rules into one form for comparison: `{ frequency: 'daily' }` and `{ frequency: 'daily',
 * interval: 1, count: null }` give the same result. The type and the file form say nothing about
 * the dates, so they are dropped.
 */
function plainRule(rule: unknown): JsonObject | null {
  if (!isObject(rule)) return null
  const { '@type': _, iCalendar: __, ...members } = rule
  const filled = Object.entries(members).filter(([, value]) => value !== null)
  return { interval: 1, ...Object.fromEntries(filled) }
}

const invalid = (message: string) => new Failure(400, 'INVALID_TASK_REPEAT', message)
const noAnchor = (message: string) => new Failure(400, 'TASK_REPEAT_START', message)
