import {
  type OverridePatch,
  overrideAt,
  overridesOf,
  withOverrides,
} from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { convertedPath, fileFormOf, parametersOf } from '../entries/file-form.ts'
import { formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import { changesAnything, occurrenceAt, occurrencesAmong } from './series-occurrences.ts'

/**
 * The file form of an exception that also applies to all future occurrences (RFC 5545, section 3.2.13), as KDE writes
 * it.
 */
const THIS_AND_FUTURE = { recurrenceId: { parameters: { range: 'THISANDFUTURE' } } }

const isThisAndFuture = (exception: OverridePatch) => parametersOf(exception, 'recurrenceId').range !== undefined

/** The parameters of RECURRENCE-ID that say whether an exception also applies to all future occurrences. */
export const rangeParameters = (exception: OverridePatch) =>
  isThisAndFuture(exception) ? THIS_AND_FUTURE.recurrenceId.parameters : {}

/**
 * Prepares exceptions for writing, so that those for this and all future occurrences keep their range, which Stalwart
 * would lose. `stored` is the series with its file forms.
 */
export function withKeptRanges(overrides: JsonObject, stored: JsonObject): JsonObject {
  const kept = withOverrides({ recurrenceOverrides: overrides }, (patch, recurrenceId) => {
    const before = overrideAt(stored, recurrenceId)
    const isLost = patch.excluded !== true && !isThisAndFuture(patch) && before !== undefined && isThisAndFuture(before)
    const form = { name: 'vevent', ...fileFormOf(patch), convertedProperties: THIS_AND_FUTURE }
    return isLost ? { ...patch, iCalendar: form } : patch
  })
  return overridesOf(kept)
}

/** Returns a patch that keeps the ranges when a change doesn't contain the exceptions. */
export function rangePatch(stored: JsonObject): Record<string, typeof THIS_AND_FUTURE.recurrenceId> {
  const dates = Object.entries(overridesOf(stored)).filter(([, patch]) => isThisAndFuture(patch))
  const pathTo = (date: string) => `recurrenceOverrides/${escapePointer(date)}/${convertedPath('recurrenceId')}`
  return Object.fromEntries(dates.map(([date]) => [pathTo(date), THIS_AND_FUTURE.recurrenceId]))
}

/**
 * Whether an exception for this and all future occurrences applies to an occurrence. Other programs wouldn't understand
 * another exception for that one alone.
 */
export function isInRange(series: JsonObject, recurrenceId: string): boolean {
  return Object.entries(overridesOf(series)).some(([date, patch]) => date <= recurrenceId && isThisAndFuture(patch))
}

/**
 * Applies exceptions for this and all future occurrences to the listed occurrences. Stalwart does so only if the
 * exception has the same `sequence` as its series. In that case it returns the new times as `recurrenceId`, and lists
 * occurrences twice that have an exception of their own.
 */
export async function withRangeChanges(
  occurrences: JsonObject[],
  seriesById: ReadonlyMap<string, JsonObject>,
): Promise<JsonObject[]> {
  const rangesById = new Map<string, { ranges: ThisAndFutureChange[]; regularDays: Set<string> }>()
  for (const [id, rowsOfSeries] of Map.groupBy(occurrences, ({ baseEventId }) => String(baseEventId))) {
    await yieldToEventLoop()
    const series = seriesById.get(id) ?? {}
    const ranges = rangesOf(series)
    if (ranges.length === 0) continue
    const days = series.showWithoutTime === true ? rowsOfSeries.map((row) => row.recurrenceId) : []
    rangesById.set(id, { ranges, regularDays: occurrencesAmong(series, days.filter(isLocalTime)) })
  }
  return occurrences.flatMap((occurrence) => {
    const { id, baseEventId, recurrenceId } = occurrence
    const inSeries = rangesById.get(String(baseEventId))
    if (!inSeries || !isLocalTime(recurrenceId)) return [occurrence]
    const series = seriesById.get(String(baseEventId))!
    if (isChangedItself(series, recurrenceId)) return [occurrence]
    // Stalwart doesn't move occurrences that the file lists, nor days given as a midnight in some zone.
    const isException = overrideAt(series, recurrenceId) !== undefined
    const isUnmoved = isException || inSeries.regularDays.has(recurrenceId)
    const isListedMoved = ({ isApplied }: ThisAndFutureChange) => isApplied && !isUnmoved
    const range = inSeries.ranges.findLast((each) => recurrenceId > (isListedMoved(each) ? each.to : each.from))
    if (!range) return [occurrence]
    const originalStart = isListedMoved(range)
      ? formatLocalTime(localTime(recurrenceId).subtract(range.shift))
      : recurrenceId
    if (isChangedItself(series, originalStart)) return []
    const start = formatLocalTime(localTime(originalStart).add(range.shift))
    return [
      {
        ...occurrenceAt(series, originalStart, { ...range.patch, start }, true),
        id,
        baseEventId,
        recurrenceId: originalStart,
      },
    ]
  })
}

/** Whether an occurrence has changes of its own. One that the file only adds to the rule has none. */
const isChangedItself = (series: JsonObject, recurrenceId: string) =>
  changesAnything(overrideAt(series, recurrenceId) ?? {})

interface ThisAndFutureChange {
  from: string
  to: string
  patch: OverridePatch
  shift: Temporal.Duration
  /** Whether the mail server has applied it to the listed occurrences. */
  isApplied: boolean
}

function rangesOf(series: JsonObject): ThisAndFutureChange[] {
  const exceptions = Object.entries(overridesOf(series)).filter(
    ([date, patch]) => isLocalTime(date) && isThisAndFuture(patch),
  )
  return exceptions
    .map(([from, { iCalendar: _, ...patch }]) => {
      const newStart = localTime(patch.start ?? from)
      const isApplied = patch.sequence === series.sequence
      return { from, to: formatLocalTime(newStart), patch, isApplied, shift: localTime(from).until(newStart) }
    })
    .sort((one, other) => (one.from < other.from ? -1 : 1))
}
