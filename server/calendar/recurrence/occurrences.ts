import { applyOverride, overridesOf } from '../../../shared/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/json.ts'
import { ruleStarts } from '../../../shared/recurrence.ts'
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
  const overlaps = ({ start, end }: Occurrence) => start < to && (end > from || (start === end && start >= from))
  const { duration, timeZone, showWithoutTime } = entry
  const times = { duration, timeZone, showWithoutTime }
  const regular = regularStarts(entry, window)
    .values()
    .filter((date) => !Object.hasOwn(overrides, date))
    // Without the rest of the entry, which may be large: a dense rule has many more dates around the window than in it.
    .filter((date) => overlaps(occurrence({ ...times, start: date }, date, window.timeZone)))
    .take(limit)
  const changed = Object.entries(overrides).filter(([, patch]) => patch.excluded !== true)
  const dates = [...regular.map((date) => ({ date, patch: {} })), ...changed.map(([date, patch]) => ({ date, patch }))]
  return dates
    .map(({ date, patch }) => occurrence(applyOverride({ ...single, start: date }, patch), date, window.timeZone))
    .filter(overlaps)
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
function regularStarts(entry: JsonObject, { from, to }: OccurrenceWindow): string[] {
  const start = stamp(localTime(entry.start ?? entry.due))
  const rules = rulesOf(entry.recurrenceRule ?? entry.recurrenceRules)
  if (rules.length === 0) return [start]
  const clock = (time: number) =>
    Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO('UTC').toPlainDateTime()
  const around = {
    from: stamp(
      clock(from)
        .subtract(String(entry.duration ?? 'PT0S'))
        .subtract({ days: 1 }),
    ),
    to: stamp(clock(to).add({ days: 1 })),
    limit: Number.POSITIVE_INFINITY,
  }
  const excluded = new Set(
    rulesOf(entry.excludedRecurrenceRules).flatMap((rule) => ruleStarts(rule, start, { ...around, excluding: true })),
  )
  const found = new Set(rules.flatMap((rule) => ruleStarts(rule, start, around)))
  return [...found.difference(excluded)].sort()
}

const rulesOf = (value: unknown): JsonObject[] => [value].flat().filter(object)
