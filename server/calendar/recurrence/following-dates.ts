import { type OverridePatch, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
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
export function withFollowingDates(dates: JsonObject[], sources: ReadonlyMap<string, JsonObject>): JsonObject[] {
  const changes = new Map([...sources].map(([id, series]) => [id, changesOf(series)]))
  return dates.flatMap((date) => {
    const { id, baseEventId, recurrenceId } = date
    const ofSeries = changes.get(String(baseEventId)) ?? []
    if (ofSeries.length === 0 || !isLocalTime(recurrenceId)) return [date]
    const series = sources.get(String(baseEventId))!
    if (hasOwn(series, recurrenceId)) return [date]
    // Listed dates, and days that are named by a midnight in some zone, stay where they were.
    const isListed = overrideAt(series, recurrenceId) !== undefined
    const isLeft = isListed || (series.showWithoutTime === true && datesAmong(series, [recurrenceId]).size > 0)
    const nameIn = ({ shift, isMade }: Change) =>
      isMade && !isLeft ? stamp(localTime(recurrenceId).subtract(shift)) : recurrenceId
    const change = ofSeries.findLast((each) => nameIn(each) > each.from)
    if (!change) return [date]
    const name = nameIn(change)
    if (hasOwn(series, name)) return []
    const start = stamp(localTime(name).add(change.shift))
    return [{ ...dateOfSeries(series, name, { ...change.patch, start }, true), id, baseEventId, recurrenceId: name }]
  })
}

/** Whether a date is changed by itself. What the series only lists beside its rule changes with the others. */
const hasOwn = (series: JsonObject, date: string) => changesAnything(overrideAt(series, date) ?? {})

interface Change {
  from: string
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
    .map(([from, { iCalendar: _, ...patch }]) => ({
      ...{ from, patch, isMade: patch.sequence === series.sequence },
      shift: localTime(from).until(localTime(patch.start ?? from)),
    }))
    .sort((one, other) => (one.from < other.from ? -1 : 1))
}
