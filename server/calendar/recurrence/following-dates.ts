import { type OverridePatch, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { isLocalTime, localTime, stamp } from '../local-time.ts'
import { changesAnything, dateOfSeries, datesAmong } from './series-dates.ts'

/** How a file says that an exception is for all dates that follow, too (RFC 5545, section 3.2.13). KDE writes it. */
const FOLLOWING = { recurrenceId: { parameters: { range: 'THISANDFUTURE' } } }

function isForFollowing({ iCalendar }: OverridePatch): boolean {
  const { convertedProperties } = object(iCalendar) ? iCalendar : {}
  const { recurrenceId } = object(convertedProperties) ? convertedProperties : {}
  return object(recurrenceId) && object(recurrenceId.parameters) && recurrenceId.parameters.range !== undefined
}

/** The parameters by which the name of an exception says so. */
export const rangeOf = (patch: OverridePatch) => (isForFollowing(patch) ? FOLLOWING.recurrenceId.parameters : {})

/**
 * The exceptions of a series as they have to be written for the main peer to keep that they are for all dates that follow.
 * `told` is the series with its file forms.
 */
export function keptForFollowing(overrides: JsonObject, told: JsonObject): JsonObject {
  const kept = Object.entries(overridesOf({ recurrenceOverrides: overrides })).map(([date, patch]) => {
    const before = overrideAt(told, date)
    const isLost = patch.excluded !== true && !isForFollowing(patch) && before !== undefined && isForFollowing(before)
    const { iCalendar } = patch
    const form = { name: 'vevent', ...(object(iCalendar) && iCalendar), convertedProperties: FOLLOWING }
    return [date, isLost ? { ...patch, iCalendar: form } : patch]
  })
  return Object.fromEntries(kept)
}

/** The same for a change that does not mention the exceptions. */
export function keepingFollowing(told: JsonObject): JsonObject {
  const dates = Object.entries(overridesOf(told)).filter(([, patch]) => isForFollowing(patch))
  const pathOf = (date: string) => `recurrenceOverrides/${pointer(date)}/iCalendar/convertedProperties/recurrenceId`
  return Object.fromEntries(dates.map(([date]) => [pathOf(date), FOLLOWING.recurrenceId]))
}

/** Whether a date of a series is changed together with others: an exception of its own would not do for other programs. */
export function isAmongFollowing(series: JsonObject, recurrenceId: string): boolean {
  return Object.entries(overridesOf(series)).some(([date, patch]) => date <= recurrenceId && isForFollowing(patch))
}

/**
 * The listed dates with changes that are for all that follow. The main peer makes them only where the exception has the
 * version of its series; then it names the dates by their new times, and lists those that were changed again twice.
 */
export async function withFollowingDates(
  dates: JsonObject[],
  sources: ReadonlyMap<string, JsonObject>,
): Promise<JsonObject[]> {
  const found = new Map<string, { changes: Change[]; days: Set<string> }>()
  for (const [id, rows] of Map.groupBy(dates, ({ baseEventId }) => String(baseEventId))) {
    await othersTurn()
    const series = sources.get(id) ?? {}
    const changes = changesOf(series)
    const names = changes.length > 0 && series.showWithoutTime === true ? rows.map((row) => row.recurrenceId) : []
    if (changes.length > 0) found.set(id, { changes, days: datesAmong(series, names.filter(isLocalTime)) })
  }
  return dates.flatMap((date) => {
    const { id, baseEventId, recurrenceId } = date
    const ofSeries = found.get(String(baseEventId))
    if (!ofSeries || !isLocalTime(recurrenceId)) return [date]
    const series = sources.get(String(baseEventId))!
    if (hasOwn(series, recurrenceId)) return [date]
    // Listed dates, and days that are named by a midnight in some zone, stay where they were.
    const isListed = overrideAt(series, recurrenceId) !== undefined
    const isLeft = isListed || ofSeries.days.has(recurrenceId)
    const hasMoved = ({ isMade }: Change) => isMade && !isLeft
    const change = ofSeries.changes.findLast((each) => recurrenceId > (hasMoved(each) ? each.to : each.from))
    if (!change) return [date]
    const name = hasMoved(change) ? stamp(localTime(recurrenceId).subtract(change.shift)) : recurrenceId
    if (hasOwn(series, name)) return []
    const start = stamp(localTime(name).add(change.shift))
    return [{ ...dateOfSeries(series, name, { ...change.patch, start }, true), id, baseEventId, recurrenceId: name }]
  })
}

/** Whether a date is changed by itself. What the series only lists beside its rule changes with the others. */
const hasOwn = (series: JsonObject, date: string) => changesAnything(overrideAt(series, date) ?? {})

interface Change {
  from: string
  to: string
  patch: OverridePatch
  shift: Temporal.Duration
  /** The mail server has made it. */
  isMade: boolean
}

function changesOf(series: JsonObject): Change[] {
  const found = Object.entries(overridesOf(series)).filter(
    ([date, patch]) => isLocalTime(date) && isForFollowing(patch),
  )
  return found
    .map(([from, { iCalendar: _, ...patch }]) => {
      const to = localTime(patch.start ?? from)
      const isMade = patch.sequence === series.sequence
      return { from, to: stamp(to), patch, isMade, shift: localTime(from).until(to) }
    })
    .sort((one, other) => (one.from < other.from ? -1 : 1))
}
