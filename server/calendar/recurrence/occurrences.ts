import { applyOverride, type OverridePatch, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { formatLocalTime, localTime, toZonedTime } from '../local-time.ts'

/** One occurrence of an event or a task, with its times in milliseconds. */
export interface Occurrence {
  /** The entry with the changes for this occurrence. */
  object: JsonObject
  start: number
  end: number
  /** Its start according to the series. */
  recurrenceId: string
}

export interface OccurrenceWindow {
  from: number
  to: number
  /** For entries without a zone, which start at the same local time everywhere. */
  timeZone: string
  limit: number
}

/**
 * Returns the occurrences of a JSCalendar entry within a window, oldest first. One that would start in the hour skipped
 * in spring starts an hour later. Throws if the entry is invalid or its rule takes too long to evaluate.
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
  const localWindow = localWindowOf(entry, window)
  const regularOccurrences = regularStarts(entry, localWindow)
    .values()
    .filter((date) => !Object.hasOwn(overrides, date))
    .map((date) => occurrence({ ...single, start: date }, date, window.timeZone))
    .filter(overlaps)
    .take(limit)
  const exceptions = Object.entries(overrides)
    .values()
    .filter(([date, patch]) => patch.excluded !== true && mayOverlap(localWindow, date, patch))
    .map(([date, patch]) => occurrence(applyOverride({ ...single, start: date }, patch), date, window.timeZone))
    .filter(overlaps)
  return [...regularOccurrences, ...exceptions].sort((a, b) => a.start - b.start).slice(0, limit)
}

/** A quick check, because an outsider's invitation can have thousands of exceptions. */
function mayOverlap({ from, to }: LocalWindow, date: string, patch: OverridePatch): boolean {
  if (['duration', 'timeZone', 'showWithoutTime'].some((name) => name in patch)) return true
  const start = String(patch.start ?? date)
  return start >= from && start <= to
}

function occurrence(entry: JsonObject, recurrenceId: string, readerZone: string): Occurrence {
  const { start, duration = 'PT0S' } = entry
  const begin = toZonedTime(start, zoneOf(entry, readerZone))
  const end = begin.add(String(duration))
  return { object: entry, start: begin.epochMilliseconds, end: end.epochMilliseconds, recurrenceId }
}

/** A window in local time. */
interface LocalWindow {
  from: string
  to: string
}

/** Longer than any clock change. */
const MAX_CLOCK_CHANGE = { hours: 3 }

/** The window in the zone of an entry. It begins earlier by the duration, to include what has already started. */
function localWindowOf(entry: JsonObject, { from, to, timeZone }: OccurrenceWindow): LocalWindow {
  const toLocalTime = (time: number) =>
    Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(zoneOf(entry, timeZone)).toPlainDateTime()
  const earliestStart = toLocalTime(from).subtract(String(entry.duration ?? 'PT0S'))
  return {
    from: formatLocalTime(earliestStart.subtract(MAX_CLOCK_CHANGE)),
    to: formatLocalTime(toLocalTime(to).add(MAX_CLOCK_CHANGE)),
  }
}

/** The starts according to the rules. */
function regularStarts(entry: JsonObject, localWindow: LocalWindow): string[] {
  const start = formatLocalTime(localTime(entry.start ?? entry.due))
  const rules = asRules(entry.recurrenceRule ?? entry.recurrenceRules)
  if (rules.length === 0) return [start]
  const window = { ...localWindow, limit: Number.POSITIVE_INFINITY }
  const excluded = new Set(
    asRules(entry.excludedRecurrenceRules).flatMap((rule) => ruleStarts(rule, start, { ...window, excluding: true })),
  )
  const starts = new Set(rules.flatMap((rule) => ruleStarts(rule, start, window)))
  return [...starts.difference(excluded)].sort()
}

const zoneOf = ({ timeZone, showWithoutTime }: JsonObject, readerZone: string) =>
  showWithoutTime === true || !timeZone ? readerZone : String(timeZone)
const asRules = (value: unknown): JsonObject[] => [value].flat().filter(isObject)
