import { type OverridePatch, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { isLocalTime, toZonedTime } from '../local-time.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { isAddedDate, isLateReply, occurrenceAt, occurrencesAmong } from '../recurrence/series-occurrences.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { taskOccurrence, unverifiedOccurrence } from '../recurrence/task-occurrences.ts'
import { isAllDayEvent } from './event-changes.ts'
import { OccurrenceMatcher, sequenceOf } from './occurrence-matcher.ts'

interface ListedOccurrences {
  /** The events and occurrences that the mail server has listed. */
  rows: JsonObject[]
  /** The events and series to which the rows belong, by id. */
  seriesById: ReadonlyMap<string, JsonObject>
  /** The properties that were requested of both. */
  properties: readonly string[]
  /** The zone in which the rows were requested. */
  timeZone: string
  /** Decides what exceptions inherit from their series (`occurrenceAt`). */
  isStalwart: boolean
}

/**
 * Corrects the occurrences that a mail server has listed. It returns all-day ones with times, exceptions without what
 * they inherit, some occurrences twice, and some with a wrong recurrenceId.
 */
export async function correctOccurrences(listed: ListedOccurrences): Promise<JsonObject[]> {
  const list: JsonObject[] = []
  const matchers = new Map<JsonObject, OccurrenceMatcher>()
  const listedKeys = new Set<string>()
  for (const row of listed.rows) {
    // Lets other requests through, because an outsider's series can have thousands of occurrences.
    await yieldToEventLoop()
    const series = listed.seriesById.get(String(row.baseEventId))
    if (!series || row.baseEventId === row.id) {
      const { utcStart: _, ...entry } = row
      list.push(asSingleEvent(entry))
      continue
    }
    if (listed.isStalwart && !matchers.has(series)) {
      matchers.set(series, new OccurrenceMatcher(series, listed.rows, listed.properties))
      await yieldToEventLoop()
    }
    const match = matchers.get(series)?.match(row) ?? { row, isInOtherZone: false }
    const occurrence = correctOccurrence(match.row, series, listed, match.isInOtherZone)
    // An added occurrence that also follows from the rule is listed twice.
    const key = occurrence?.recurrenceId
      ? JSON.stringify([series.id, occurrence.recurrenceId, occurrence.start])
      : undefined
    if (occurrence && !(key && listedKeys.has(key))) list.push(occurrence)
    if (key) listedKeys.add(key)
  }
  return list
}

function correctOccurrence(
  row: JsonObject,
  series: JsonObject,
  listed: ListedOccurrences,
  isInOtherZone: boolean,
): JsonObject | undefined {
  if (series.recurrenceId && row.start === series.start)
    return { ...asSingleEvent(series), id: row.id, baseEventId: series.id }
  const patch = overrideAt(series, row.recurrenceId)
  // Stalwart lists the first occurrence of a series without a rule even if it is excluded.
  if (patch?.excluded === true || isOnExcludedDay(row, series)) return undefined
  if (listed.isStalwart && !patch && !isAllDayEvent(series) && isAfterEnd(row, series)) return undefined
  if (series['@type'] === 'Task') return correctTask(row, series, patch, listed)
  return correctEvent(row, series, patch, listed, isInOtherZone)
}

function correctTask(
  row: JsonObject,
  series: JsonObject,
  patch: OverridePatch | undefined,
  { isStalwart, timeZone }: ListedOccurrences,
): JsonObject {
  if (!row.recurrenceId && !isSeries(series)) return { ...series, id: row.id, baseEventId: series.id }
  const hasRule = series.recurrenceRule || isFilledList(series.recurrenceRules)
  if (!row.due && !row.recurrenceId && !hasRule) return withTimesOfSeries(row, series, patch, isStalwart)
  const converted = isStalwart && patch ? withConvertedException(row, series, patch) : series
  return taskOccurrence(converted, row, timeZone, isStalwart) ?? unverifiedOccurrence(series, row)
}

function correctEvent(
  row: JsonObject,
  series: JsonObject,
  patch: OverridePatch | undefined,
  { isStalwart, properties }: ListedOccurrences,
  isInOtherZone: boolean,
): JsonObject | undefined {
  if (isStalwart && patch && Object.keys(patch).length > 0) {
    // An exception with its start in another zone may have the same time as before in the zone of the series.
    const patchInZone = isInOtherZone ? { ...patch, start: row.start } : patch
    const isReplacedOccurrence = !isAddedDate(patch) && isReplaced(row, series, patchInZone, properties)
    return isReplacedOccurrence ? undefined : withException(row, series, patch)
  }
  // A reply to one day of an all-day series is an exception that Stalwart doesn't return with the series.
  if (isStalwart && row.title === undefined && series.title)
    return withException(row, series, row.participants ? { participants: row.participants } : {})
  if (!row.recurrenceId && !isSeries(series)) return { ...series, id: row.id, baseEventId: series.id }
  return withTimesOfSeries(row, series, patch, isStalwart)
}

function withTimesOfSeries(
  row: JsonObject,
  series: JsonObject,
  patch: OverridePatch | undefined,
  isStalwart: boolean,
): JsonObject {
  const zone = patch && 'timeZone' in patch ? patch.timeZone : series.timeZone
  return {
    ...row,
    // Stalwart returns a wrong duration if the event has no end, or one in another zone. All-day occurrences keep
    // theirs, because they can have an exception that the series lacks.
    ...(isStalwart && !isAllDayEvent(series) && { duration: series.duration }),
    showWithoutTime: patch?.showWithoutTime ?? series.showWithoutTime ?? false,
    timeZone: zone ?? null,
  }
}

/** Some programs exclude a day instead of a time. The series then has no occurrence at that midnight. */
function isOnExcludedDay({ recurrenceId }: JsonObject, series: JsonObject): boolean {
  const midnight = `${String(recurrenceId).slice(0, 10)}T00:00:00`
  return overrideAt(series, midnight)?.excluded === true && !occurrencesAmong(series, [midnight]).has(midnight)
}

/**
 * Whether an occurrence is after the end of its series. Stalwart compares the end in UTC with local times, so in
 * America it lists occurrences for some more hours.
 */
function isAfterEnd({ recurrenceId }: JsonObject, { recurrenceRule: rule }: JsonObject): boolean {
  return isObject(rule) && isLocalTime(rule.until) && isLocalTime(recurrenceId) && recurrenceId > rule.until
}

/**
 * Converts an exception of a task to the zone of its series. Only the listed occurrence has the zone of the exception.
 */
function withConvertedException(row: JsonObject, series: JsonObject, patch: OverridePatch): JsonObject {
  if (!series.start || !patch.start || !series.timeZone || row.timeZone === series.timeZone) return series
  const converted = inZoneOf(series, { ...patch, timeZone: row.timeZone })
  return { ...series, recurrenceOverrides: { ...overridesOf(series), [String(row.recurrenceId)]: converted } }
}

const isFilledList = (value: unknown) => Array.isArray(value) && value.length > 0

/** The members by which an exception is distinguished from the occurrence that it replaces. */
const COMPARED_MEMBERS = [
  'start',
  'title',
  'duration',
  'description',
  'descriptionContentType',
  'status',
  'showWithoutTime',
  'isDraft',
]

/**
 * Whether a row is an occurrence without the changes of its exception. Stalwart lists both. Of a late reply and its
 * occurrence, the occurrence is kept, if there still is one.
 */
function isReplaced(row: JsonObject, series: JsonObject, patch: OverridePatch, properties: readonly string[]): boolean {
  if (isLateReply(patch, series)) return sequenceOf(row) !== sequenceOf(series)
  if (sequenceOf(patch) !== sequenceOf(series)) return sequenceOf(row) === sequenceOf(series)
  // This row is the exception, even if both times are in UTC and it wasn't moved.
  if (row.start === patch.start && row.start !== row.recurrenceId) return false
  const inherited = { ...series, start: row.recurrenceId }
  const changedOccurrence = occurrenceAt(series, String(row.recurrenceId), patch, true)
  const changed = COMPARED_MEMBERS.filter((name) => name in patch && properties.includes(name)).flatMap((name) => {
    const [before, after, listedValue] = [inherited, changedOccurrence, row].map((event) => comparable(event, name))
    return before === undefined || after === undefined || before === after ? [] : [{ before, listedValue }]
  })
  return changed.length > 0 && changed.every(({ before, listedValue }) => before === listedValue)
}

function comparable(event: JsonObject, name: string): unknown {
  const { start, timeZone } = event
  const value = event[name]
  try {
    if (name === 'start') return timeZone ? toZonedTime(start, String(timeZone), 'exact').epochMilliseconds : start
    if (name !== 'duration') return ['showWithoutTime', 'isDraft'].includes(name) ? value === true : (value ?? '')
    return Temporal.Duration.from(String(value ?? 'PT0S')).total({ unit: 'second', relativeTo: String(start) })
  } catch {
    return undefined
  }
}

/** Returns an occurrence with its exception. Only the row has the zone of the exception. */
function withException(row: JsonObject, series: JsonObject, patch: OverridePatch): JsonObject {
  const occurrence = occurrenceAt(series, String(row.recurrenceId), patch, true)
  const hasZone = occurrence.showWithoutTime !== true && Boolean(series.timeZone && row.timeZone)
  return {
    ...occurrence,
    ...(hasZone && { start: row.start, timeZone: row.timeZone }),
    id: row.id,
    baseEventId: series.id,
    recurrenceId: row.recurrenceId,
  }
}
