import { applyOverride, overridesOf } from '../../shared/calendar-overrides.ts'
import { type JsonObject, object } from '../../shared/json.ts'
import { ruleStarts } from '../../shared/recurrence.ts'
import { localTime, placed, stamp } from './local-time.ts'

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
 * the missing hour. Throws for an entry that cannot be read and for a
 * rule with too many dates to look through.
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
  const regular = regularStarts(entry, window, limit + Object.keys(overrides).length)
  const changed = Object.entries(overrides).filter(([, patch]) => patch.excluded !== true)
  const dates = [
    ...regular.filter((date) => !Object.hasOwn(overrides, date)).map((date) => ({ date, patch: {} })),
    ...changed.map(([date, patch]) => ({ date, patch })),
  ]
  return dates
    .map(({ date, patch }) => occurrence(applyOverride({ ...single, start: date }, patch), date, window.timeZone))
    .filter(({ start, end }) => start < to && (end > from || (start === end && start >= from)))
    .sort((a, b) => a.start - b.start)
    .slice(0, limit)
}

function occurrence(entry: JsonObject, recurrenceId: string, reader: string): Occurrence {
  const { start, duration = 'PT0S', timeZone, showWithoutTime } = entry
  const zone = showWithoutTime === true || !timeZone ? reader : String(timeZone)
  const begin = placed(start, zone)
  const end = begin.add(String(duration))
  return { object: entry, start: begin.epochMilliseconds, end: end.epochMilliseconds, recurrenceId }
}

/** The starts that the rules give, around the window: a date may have begun before it, or count in another zone. */
function regularStarts(entry: JsonObject, { from, to }: OccurrenceWindow, limit: number): string[] {
  const start = stamp(localTime(entry.start ?? entry.due))
  const rules = rulesOf(entry.recurrenceRule ?? entry.recurrenceRules)
  if (rules.length === 0) return [start]
  const clock = (time: number) =>
    Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO('UTC').toPlainDateTime()
  const near = {
    from: stamp(
      clock(from)
        .subtract(String(entry.duration ?? 'PT0S'))
        .subtract({ days: 1 }),
    ),
    to: stamp(clock(to).add({ days: 1 })),
  }
  // Some of those around the window do not overlap it.
  const around = { ...near, limit: limit + 100 }
  const excluded = new Set(rulesOf(entry.excludedRecurrenceRules).flatMap((rule) => ruleStarts(rule, start, around)))
  const found = new Set(rules.flatMap((rule) => ruleStarts(rule, start, around)))
  return [...found.difference(excluded)].sort()
}

const rulesOf = (value: unknown): JsonObject[] => [value].flat().filter(object)
