import { applyOverride, type OverridePatch, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { localTime, placed, stamp } from '../local-time.ts'

/** One date of an event or task, in milliseconds. */
export interface Occurrence {
  /** The entry as it is on this date. */
  object: JsonObject
  start: number
  end: number
  /** The start that the series gives it. */
  recurrenceId: string
}

export interface OccurrenceWindow {
  from: number
  to: number
  /** For what follows the clock wherever one is. */
  timeZone: string
  limit: number
}

/**
 * The dates of a JSCalendar entry that overlap a window, oldest first. A time that the clock skips on its day moves on by
 * the missing hour. Throws for an entry that cannot be read and for a rule that takes too long to follow.
 */
export function occurrences(entry: JsonObject, window: OccurrenceWindow): Occurrence[] {
  const { from, to, limit } = window
  const {
    recurrenceRule: _,
    recurrenceRules: __,
    excludedRecurrenceRules: ___,
    recurrenceOverrides: ____,
    ...single
  } = entry
  const overrides = overridesOf(entry)
  const overlaps = ({ start, end }: Occurrence) => start < to && (end > from || (start === end && start >= from))
  const around = clockAround(entry, window)
  const regular = regularStarts(entry, around)
    .values()
    .filter((date) => !Object.hasOwn(overrides, date))
    .map((date) => occurrence({ ...single, start: date }, date, window.timeZone))
    .filter(overlaps)
    .take(limit)
  const changed = Object.entries(overrides)
    .values()
    .filter(([date, patch]) => patch.excluded !== true && mayBeWithin(around, date, patch))
    .map(([date, patch]) => occurrence(applyOverride({ ...single, start: date }, patch), date, window.timeZone))
    .filter(overlaps)
  return [...regular, ...changed].sort((a, b) => a.start - b.start).slice(0, limit)
}

/** A cheap test first: a stranger's invitation can have thousands of exceptions. */
function mayBeWithin({ from, to }: Clock, date: string, patch: OverridePatch): boolean {
  if (['duration', 'timeZone', 'showWithoutTime'].some((name) => name in patch)) return true
  const start = String(patch.start ?? date)
  return start >= from && start <= to
}

function occurrence(entry: JsonObject, recurrenceId: string, reader: string): Occurrence {
  const { start, duration = 'PT0S' } = entry
  const begin = placed(start, zoneOf(entry, reader))
  const end = begin.add(String(duration))
  return { object: entry, start: begin.epochMilliseconds, end: end.epochMilliseconds, recurrenceId }
}

/** From one time on a clock to another. */
interface Clock {
  from: string
  to: string
}

/** More than a clock is ever put forward or back. */
const CLOCK_CHANGE = { hours: 3 }

/** The window on the clock of an entry, with what has begun before it. */
function clockAround(entry: JsonObject, { from, to, timeZone }: OccurrenceWindow): Clock {
  const clock = (time: number) =>
    Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(zoneOf(entry, timeZone)).toPlainDateTime()
  const begun = clock(from).subtract(String(entry.duration ?? 'PT0S'))
  return { from: stamp(begun.subtract(CLOCK_CHANGE)), to: stamp(clock(to).add(CLOCK_CHANGE)) }
}

/** The starts that the rules give. */
function regularStarts(entry: JsonObject, clock: Clock): string[] {
  const start = stamp(localTime(entry.start ?? entry.due))
  const rules = rulesOf(entry.recurrenceRule ?? entry.recurrenceRules)
  if (rules.length === 0) return [start]
  const window = { ...clock, limit: Number.POSITIVE_INFINITY }
  const excluded = new Set(
    rulesOf(entry.excludedRecurrenceRules).flatMap((rule) => ruleStarts(rule, start, { ...window, excluding: true })),
  )
  const found = new Set(rules.flatMap((rule) => ruleStarts(rule, start, window)))
  return [...found.difference(excluded)].sort()
}

const zoneOf = ({ timeZone, showWithoutTime }: JsonObject, reader: string) =>
  showWithoutTime === true || !timeZone ? reader : String(timeZone)
const rulesOf = (value: unknown): JsonObject[] => [value].flat().filter(object)
