import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { inZone, isLocalTime, isZone } from '../local-time.ts'
import { knownZone } from './file-zones.ts'

/**
 * Whether the mail server has lost the zone of an entry. In place of one that it does not know, it names the zone in which
 * some date of the series is told.
 */
function lacksZone({ timeZone, iCalendar }: JsonObject): boolean {
  if (!timeZone) return true
  const converted = object(iCalendar) && object(iCalendar.convertedProperties) ? iCalendar.convertedProperties : {}
  const parameters = object(converted.start) ? converted.start.parameters : undefined
  return object(parameters) && typeof parameters.tzid === 'string' && knownZone(parameters.tzid) !== timeZone
}

/** Whether the mail server may have read the times of an entry wrongly (`withFileTimes`). */
export function hasDoubtfulTimes(entry: JsonObject): boolean {
  const hasNoZone = lacksZone(entry) && entry.showWithoutTime !== true
  return hasNoZone || Object.values(overridesOf(entry)).some(({ start, excluded }) => start !== undefined || excluded)
}

/**
 * The main peer forgets a zone that only the file itself defines, and the one that a changed date has for itself: it reads
 * the times as they stand, and names dates by them. A day that is taken out of a series with times stays there. Takes all
 * this from the file itself, as far as that could be read.
 */
export function withFileTimes(entries: JsonObject[], written: JsonObject[] = []): JsonObject[] {
  const nameOf = (uid: unknown, date?: unknown) => JSON.stringify([uid, date])
  // A date that the file names by its day comes without a name.
  const namesOf = ({ uid, recurrenceId }: JsonObject) => [nameOf(uid), nameOf(uid, recurrenceId)]
  const sources = new Map(written.toReversed().flatMap((source) => namesOf(source).map((name) => [name, source])))
  return entries.map(withPlainDates).map((given) => {
    const { uid, recurrenceId } = given
    const source = sources.get(nameOf(uid, recurrenceId)) ?? sources.get(nameOf(uid, nameInFile(given)))
    if (!source) return given
    // With all its rules, it is refused where it is checked.
    const entry = hasSeveralRules(source) ? { ...given, recurrenceRules: rulesOf(source) } : given
    if (!hasDoubtfulTimes(entry)) return entry
    if (entry.showWithoutTime === true) return withDaysOf(entry, source)
    const isLost = lacksZone(entry) && Boolean(source.timeZone)
    if (entry.recurrenceId) return isLost ? { ...entry, ...timesOf(entry, source), ...dateIn(source) } : entry
    const told = String(entry.timeZone || 'UTC')
    const timed = isLost ? { ...entry, ...timesOf(entry, source) } : entry
    return entry.recurrenceOverrides ? { ...timed, recurrenceOverrides: datesOf(timed, source, isLost && told) } : timed
  })
}

/** Some programs repeat in a changed date how its series repeats. */
function withPlainDates(entry: JsonObject): JsonObject {
  if (!entry.recurrenceOverrides) return entry
  const dates = Object.entries(overridesOf(entry)).map(([date, patch]) => {
    const { recurrenceRule: _, recurrenceRules: __, recurrenceOverrides: ___, ...own } = patch
    return [date, own]
  })
  return { ...entry, recurrenceOverrides: Object.fromEntries(dates) }
}

/** Whether the dates of an entry follow from several rules. The mail server keeps the last, and none that leaves out dates. */
export function hasSeveralRules(entry: JsonObject): boolean {
  return new Set(rulesOf(entry).map(canonicalJson)).size > 1
}

const rulesOf = ({ recurrenceRules, excludedRecurrenceRules }: JsonObject) =>
  [recurrenceRules, excludedRecurrenceRules].flat().filter(object)

/** A changed day that the file names by midnight in some zone comes under that moment in UTC: it goes back to its day. */
function withDaysOf(entry: JsonObject, source: JsonObject): JsonObject {
  const [told, wanted] = [entry, source].map((each) => Object.keys(overridesOf(each)).sort()) as [string[], string[]]
  const days = wanted.filter((date) => !overrideAt(entry, date))
  const moments = told.filter((date) => !overrideAt(source, date))
  if (moments.length !== days.length) return entry
  const dayOf = new Map(moments.map((moment, index) => [moment, days[index]]))
  const dates = Object.entries(overridesOf(entry)).map(([date, patch]) => [dayOf.get(date) ?? date, patch])
  return { ...entry, ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }) }
}

function timesOf({ recurrenceRule }: JsonObject, source: JsonObject): JsonObject {
  const times = ['timeZone', 'start', 'due', 'duration'].filter((name) => source[name] !== undefined)
  const [rule] = Array.isArray(source.recurrenceRules) ? source.recurrenceRules : []
  const hasEnd = object(recurrenceRule) && object(rule) && rule.until !== undefined
  return {
    ...Object.fromEntries(times.map((name) => [name, source[name]])),
    ...(hasEnd && { recurrenceRule: { ...recurrenceRule, until: rule.until } }),
  }
}

/** The name of a single date as its file tells it. The main peer puts it on the clock that it takes for that of the date. */
function nameInFile({ recurrenceId, recurrenceIdTimeZone: told, timeZone }: JsonObject): unknown {
  const isMoved = isLocalTime(recurrenceId) && isZone(told) && isZone(timeZone)
  return isMoved ? inZone(recurrenceId, timeZone, told) : recurrenceId
}

/** The name of a single date on the clock of its own zone, which a file may tell in another one. */
function dateIn({ recurrenceId, recurrenceIdTimeZone: told, timeZone }: JsonObject): JsonObject {
  const isElsewhere = told && told !== timeZone
  const name = isElsewhere ? inZone(recurrenceId, String(told), String(timeZone)) : recurrenceId
  return { recurrenceId: name, recurrenceIdTimeZone: timeZone }
}

/**
 * The exceptions of an entry under the names and with the starts that they have in the file; `told` is the zone in which the
 * mail server names them when it has lost that of the entry.
 */
function datesOf(entry: JsonObject, source: JsonObject, told: string | false): JsonObject {
  const zone = entry.timeZone ? String(entry.timeZone) : undefined
  const dates: JsonObject = { ...overridesOf(entry) }
  for (const [date, patch] of Object.entries(overridesOf(source))) {
    const { start = date, timeZone, excluded } = patch
    const own = timeZone && zone ? String(timeZone) : undefined
    // A date that the series lists, and that was changed, can have come apart into two.
    const isMeant = (name: string) => {
      const found = overrideAt(entry, name)
      return found && (Object.keys(found).length > 0 || Object.keys(patch).length === 0)
    }
    // Almost always, and a stranger's file can have thousands.
    if (!own && isMeant(date)) continue
    const names = [
      date,
      ...(own ? [inZone(date, zone!, own)] : []),
      ...(told ? [inZone(date, zone!, told)] : []),
      ...(told && own ? [inZone(date, own, told)] : []),
      ...(excluded ? [`${date.slice(0, 10)}T00:00:00`] : []),
    ]
    const name = names.find(isMeant)
    if (!name) continue
    delete dates[name]
    dates[date] = { ...overrideAt(entry, name), ...(own && { start: inZone(start, own, zone!) }) }
  }
  return dates
}

/**
 * An entry of a file as it goes into a calendar. One of whole days has no zone, with which the main peer would begin it at
 * midnight, and an event that tells no end takes its day.
 */
export function asKept(given: JsonObject): JsonObject {
  const entry = withoutFileForm(given)
  if (entry.showWithoutTime !== true) return entry
  const { timeZone: _, ...days } = entry
  return entry['@type'] === 'Event' ? { ...days, duration: entry.duration ?? 'P1D' } : days
}

/** Without how its members stood in the file: the main peer would go by that, and not by what they say. */
export function withoutFileForm(entry: JsonObject): JsonObject {
  if (!object(entry.iCalendar)) return entry
  const { convertedProperties: _, ...iCalendar } = entry.iCalendar
  return { ...entry, iCalendar }
}
