import { overrideAt, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { parametersOf, withoutConvertedProperties } from '../entries/file-form.ts'
import { withoutMainLocation } from '../entries/main-location.ts'
import { withoutEarlierReplies } from '../entries/series-guests.ts'
import { changeZone, isLocalTime, isZone } from '../local-time.ts'
import { mayHaveElapsedDays, withElapsedDuration } from './elapsed-duration.ts'
import { zoneByName } from './file-zones.ts'
import { withLostTimes } from './lost-times.ts'

/**
 * Whether the mail server has lost the zone of an entry. In place of a zone that it doesn't know, it returns the one of
 * some occurrence of the series.
 */
function hasLostZone(entry: JsonObject): boolean {
  if (!entry.timeZone) return true
  const { tzid } = parametersOf(entry, 'start')
  return typeof tzid === 'string' && zoneByName(tzid) !== entry.timeZone
}

/** Whether the mail server may have read the times of an entry wrongly (`withFileTimes`). */
export function mayHaveWrongTimes(entry: JsonObject): boolean {
  const hasNoZone = hasLostZone(entry) && entry.showWithoutTime !== true
  if (hasNoZone || mayHaveElapsedDays(entry) || withLostTimes(entry) !== entry) return true
  return Object.values(overridesOf(entry)).some(({ start, excluded }) => start !== undefined || excluded)
}

/**
 * Corrects times that the mail server has read wrongly from a calendar file. `parsed` are the entries as Tavro reads
 * the same file, as far as that was possible. Stalwart makes four mistakes:
 * - It loses a zone that only the file defines, and one that only an exception has. It then takes local times as they
 *   are, also in the keys of exceptions.
 * - It doesn't exclude an occurrence of which the file only gives the day.
 * - It returns wrong durations if clocks change during an event (`withElapsedDuration`).
 * - It loses times that clocks repeat or skip (`withLostTimes`).
 */
export function withFileTimes(entries: JsonObject[], parsed: JsonObject[] = []): JsonObject[] {
  const keyOf = (uid: unknown, recurrenceId?: unknown) => JSON.stringify([uid, recurrenceId])
  // Also by uid alone, because the mail server returns no recurrenceId if the file only gives a day.
  const keysOf = ({ uid, recurrenceId }: JsonObject) => [keyOf(uid), keyOf(uid, recurrenceId)]
  const parsedByKey = new Map(parsed.toReversed().flatMap((each) => keysOf(each).map((key) => [key, each])))
  return entries
    .map((entry) => withElapsedDuration(withLostTimes(withoutNestedRules(entry))))
    .map((original) => {
      const { uid, recurrenceId } = original
      const source =
        parsedByKey.get(keyOf(uid, recurrenceId)) ?? parsedByKey.get(keyOf(uid, recurrenceIdInFile(original)))
      if (!source) return original
      // With all its rules, so that the entry is rejected when it is checked.
      const entry = hasSeveralRules(source) ? { ...original, recurrenceRules: allRulesOf(source) } : original
      if (!mayHaveWrongTimes(entry)) return entry
      if (entry.showWithoutTime === true) return withParsedDays(entry, source)
      const isLost = hasLostZone(entry) && Boolean(source.timeZone)
      if (entry.recurrenceId)
        return isLost ? { ...entry, ...timesIn(entry, source), ...recurrenceIdInZone(source) } : entry
      const serverZone = String(entry.timeZone || 'UTC')
      const corrected = isLost ? { ...entry, ...timesIn(entry, source) } : entry
      if (!entry.recurrenceOverrides) return corrected
      return { ...corrected, recurrenceOverrides: overridesWithFileTimes(corrected, source, isLost && serverZone) }
    })
}

/** Removes the rules that some programs repeat in exceptions. */
function withoutNestedRules(entry: JsonObject): JsonObject {
  return withOverrides(entry, ({ recurrenceRule: _, recurrenceRules: __, recurrenceOverrides: ___, ...own }) => own)
}

/** Whether an entry has several rules. The mail server only keeps the last one, and no excluding rules. */
export function hasSeveralRules(entry: JsonObject): boolean {
  return new Set(allRulesOf(entry).map(canonicalJson)).size > 1
}

const allRulesOf = ({ recurrenceRules, excludedRecurrenceRules }: JsonObject) =>
  [recurrenceRules, excludedRecurrenceRules].flat().filter(isObject)

/** Restores the days in the keys of exceptions. The mail server converts a midnight in some zone to UTC. */
function withParsedDays(entry: JsonObject, source: JsonObject): JsonObject {
  const [keys, parsedKeys] = [entry, source].map((each) => Object.keys(overridesOf(each)).sort()) as [
    string[],
    string[],
  ]
  const missingDays = parsedKeys.filter((date) => !overrideAt(entry, date))
  const unknownKeys = keys.filter((date) => !overrideAt(source, date))
  if (unknownKeys.length !== missingDays.length) return entry
  const dayByKey = new Map(unknownKeys.map((key, index) => [key, missingDays[index]]))
  const dates = Object.entries(overridesOf(entry)).map(([date, patch]) => [dayByKey.get(date) ?? date, patch])
  return { ...entry, ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }) }
}

function timesIn({ recurrenceRule }: JsonObject, source: JsonObject): JsonObject {
  const names = ['timeZone', 'start', 'due', 'duration'].filter((name) => source[name] !== undefined)
  const [rule] = Array.isArray(source.recurrenceRules) ? source.recurrenceRules : []
  const hasEnd = isObject(recurrenceRule) && isObject(rule) && rule.until !== undefined
  return {
    ...Object.fromEntries(names.map((name) => [name, source[name]])),
    ...(hasEnd && { recurrenceRule: { ...recurrenceRule, until: rule.until } }),
  }
}

/** The recurrenceId as in the file. Stalwart converts it to the zone that it assumes for the occurrence. */
function recurrenceIdInFile({ recurrenceId, recurrenceIdTimeZone: fileZone, timeZone }: JsonObject): unknown {
  const isMoved = isLocalTime(recurrenceId) && isZone(fileZone) && isZone(timeZone)
  return isMoved ? changeZone(recurrenceId, timeZone, fileZone) : recurrenceId
}

/** The recurrenceId in the zone of the occurrence. A file may have it in another one. */
function recurrenceIdInZone({ recurrenceId, recurrenceIdTimeZone: fileZone, timeZone }: JsonObject): JsonObject {
  const isOtherZone = fileZone && fileZone !== timeZone
  const converted = isOtherZone ? changeZone(recurrenceId, String(fileZone), String(timeZone)) : recurrenceId
  return { recurrenceId: converted, recurrenceIdTimeZone: timeZone }
}

/**
 * Returns the exceptions of an entry with the keys and starts that they have in the file. `serverZone` is the zone in
 * which the mail server has their keys if it has lost that of the entry.
 */
function overridesWithFileTimes(entry: JsonObject, source: JsonObject, serverZone: string | false): JsonObject {
  const seriesZone = entry.timeZone ? String(entry.timeZone) : undefined
  const dates: JsonObject = { ...overridesOf(entry) }
  for (const [date, patch] of Object.entries(overridesOf(source))) {
    const { start = date, timeZone, excluded } = patch
    const exceptionZone = timeZone && seriesZone ? String(timeZone) : undefined
    // An added occurrence that was also changed can have two exceptions. The empty one doesn't match.
    const isMatch = (key: string) => {
      const exception = overrideAt(entry, key)
      return exception && (Object.keys(exception).length > 0 || Object.keys(patch).length === 0)
    }
    // Nearly always the case. An outsider's file can have thousands of exceptions.
    if (!exceptionZone && isMatch(date)) continue
    const candidates = [
      date,
      ...(exceptionZone ? [changeZone(date, seriesZone!, exceptionZone)] : []),
      ...(serverZone ? [changeZone(date, seriesZone!, serverZone)] : []),
      ...(serverZone && exceptionZone ? [changeZone(date, exceptionZone, serverZone)] : []),
      ...(excluded ? [`${date.slice(0, 10)}T00:00:00`] : []),
    ]
    const name = candidates.find(isMatch)
    if (!name) continue
    delete dates[name]
    dates[date] = {
      ...overrideAt(entry, name),
      ...(exceptionZone && { start: changeZone(start, exceptionZone, seriesZone!) }),
    }
  }
  return dates
}

/**
 * Prepares an entry of a file for a calendar. An all-day entry gets no zone, or Stalwart would let it start at
 * midnight. An all-day event without an end lasts one day.
 */
export function asNewEntry(original: JsonObject): JsonObject {
  const entry = withoutMainLocation(withoutConvertedProperties(withoutEarlierReplies(original)))
  if (entry.showWithoutTime !== true) return entry
  const { timeZone: _, ...days } = entry
  return entry['@type'] === 'Event' ? { ...days, duration: entry.duration ?? 'P1D' } : days
}
