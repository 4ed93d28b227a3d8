import { mergeOverride, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { same } from '../../lib/revision.ts'
import { isNone } from '../entries/calendar-alerts.ts'
import { isDone, participantsOf, repeats } from '../entries/calendar-records.ts'
import { isLocalTime, utcNow } from '../local-time.ts'
import { withNamedDates } from '../reading/changed-days.ts'
import { takesWholeDays } from '../reading/event-changes.ts'
import { zoneInFile } from '../reading/lost-zones.ts'
import { keepingFollowing, keptForFollowing, rangeOf } from '../recurrence/following-dates.ts'
import { listedRule } from '../recurrence/listed-end.ts'
import { dateOfSeries, datesAmong, isComplete } from '../recurrence/series-dates.ts'
import { wholeException } from '../recurrence/series-exceptions.ts'
import { dateOnOwnClock } from '../recurrence/single-dates.ts'
import { hasDeclined, tellingDeclined } from './declined-guests.ts'
import { inZoneOfFile } from './zone-of-file.ts'

/**
 * The main peer keeps entries as files and tells in `iCalendar`, to those who ask for members by name, how they stand there.
 * These patches keep it from mistakes when it writes the file anew.
 */
export const FILE_FORMS = ['alerts', 'recurrenceOverrides', 'iCalendar', 'timeZone']

/** A change with what it takes for the file, which the main peer writes anew, to say the same. */
export async function withFileForms(
  entry: JsonObject | undefined,
  wanted: JsonObject,
  isTelling: boolean,
  read: () => Promise<JsonObject>,
): Promise<JsonObject> {
  if (!entry) return mergeOverride(withPlaceNames(await read()), wanted)
  const heard = withSounds(wanted)
  const change = entry.isOrigin === false ? heard : withPlainNotes(heard, entry)
  const patch = withWholeAnswers(entry, { ...change, ...misunderstood(entry, change) })
  const after = { ...entry, ...patch }
  const isPassingOver = isTelling && entry.isOrigin === true && hasDeclined(after)
  const isRetimed = !isOnSameClock(entry, after)
  const isTicked = isDone(entry) !== isDone(after)
  const rows = [...hoursOfDays(after), ...listedDates(after), ...(isTicked && isDone(after) ? [completedRow()] : [])]
  const hasLostZone = zoneInFile(entry) !== undefined
  const isSimple = !isPassingOver && !isRetimed && !isTicked && !hasLostZone && rows.length === 0
  const isPlain = isSimple && !hasChangedDates(entry) && !leavesOutListed(entry)
  if (isPlain && !hasPointOnMap(entry)) return withNamedDays(entry, patch)
  const stored = await read()
  const forms = {
    ...withPlaceNames(stored),
    ...keepingFollowing(stored),
    ...withOneZone(stored),
    ...(isRetimed && withOwnTimes(stored, after)),
    ...withRows('', stored, { without: isTicked ? 'completed' : '', more: rows, name: componentOf(after) }),
    ...(hoursOfDays(after).length > 0 && { estimatedDuration: null }),
  }
  const wished = isPassingOver ? tellingDeclined(entry, patch, stored) : patch
  const whole = withNamedDays(entry, withFollowing(entry, withFinishedDates(wished, stored), stored))
  return mergeOverride(forms, hasLostZone ? inZoneOfFile(entry, whole, stored) : whole)
}

/** When a task was done, by which alone some programs tell that it is. The main peer keeps it as a line of the file. */
export const completedRow = () => ['completed', {}, 'unknown', utcNow().replace(/[-:]/g, '')]

function withFinishedDates(patch: JsonObject, stored: JsonObject): JsonObject {
  const dates = Object.entries(overridesOf(patch)).map(([date, exception]) => {
    if (!isDone(exception)) return [date, exception]
    const known = rowsOf(overrideAt(stored, date)).find((row) => isNamed(row, 'completed'))
    return [date, { ...exception, iCalendar: { name: 'vtodo', properties: [known ?? completedRow()] } }]
  })
  return dates.length > 0 ? { ...patch, recurrenceOverrides: Object.fromEntries(dates) } : patch
}

/**
 * A change that says of reminders with a sound that they are. The main peer tells no kind of them, and would write none: then
 * GNOME passes them over.
 */
function withSounds(change: JsonObject): JsonObject {
  const { alerts } = change
  const dates = Object.entries(overridesOf(change)).map(([date, exception]) => [date, withSounds(exception)])
  const heard = Object.entries(object(alerts) ? alerts : {}).map(([id, alert]) => {
    if (!object(alert) || alert.action !== undefined || alert.iCalendar !== undefined) return [id, alert]
    const properties = [['action', {}, 'unknown', isNone(alert) ? 'NONE' : 'AUDIO']]
    return [id, { ...alert, iCalendar: { name: 'valarm', properties } }]
  })
  return {
    ...change,
    ...(heard.length > 0 && { alerts: Object.fromEntries(heard) }),
    ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }),
  }
}

/** A change of exceptions which keeps those for all dates that follow. */
function withFollowing(entry: JsonObject, patch: JsonObject, stored: JsonObject): JsonObject {
  const { recurrenceOverrides } = patch
  const told = withNamedDates({ ...entry, recurrenceOverrides: stored.recurrenceOverrides })
  // Changed days are always written anew (`withNamedDays`).
  const isUntold = recurrenceOverrides === undefined && takesWholeDays({ ...entry, ...patch })
  const written = isUntold ? entry.recurrenceOverrides : recurrenceOverrides
  return object(written) ? { ...patch, recurrenceOverrides: keptForFollowing(written, told) } : patch
}

/**
 * An entry, or a change of one, that does not say that its notes are plain text, which they are anyway. Where that is said,
 * the main peer keeps them in a line of the file that phones and guests' programs do not read, and tells nobody of a change.
 */
export function withPlainNotes(entry: JsonObject, before: JsonObject = {}): JsonObject {
  const { descriptionContentType: kind } = { ...before, ...entry }
  if (kind && kind !== PLAIN) return entry
  const { descriptionContentType: _, ...change } = entry
  const dates = Object.entries(overridesOf(entry)).map(([date, exception]) => [date, withPlainNotes(exception)])
  return {
    ...change,
    ...(before.descriptionContentType !== undefined && { descriptionContentType: null }),
    ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }),
  }
}
const PLAIN = 'text/plain'

const compact = (time: string) => time.replace(/[-:]/g, '')
const isChanged = (exception: JsonObject) => exception.excluded !== true && Object.keys(exception).length > 0

/**
 * A change of a meeting whose guests have answered for single dates. The main peer notes such an answer without the time and the
 * name of the date, which Thunderbird then leaves out, also in the calendars of the guests.
 */
function withWholeAnswers(entry: JsonObject, patch: JsonObject): JsonObject {
  const after = { ...entry, ...patch }
  const overrides = Object.entries(overridesOf(after))
  const isBare = (exception: JsonObject) => isChanged(exception) && !(exception.start && isComplete(exception))
  if (entry.isOrigin !== true || !overrides.some(([, exception]) => isBare(exception) && exception.participants))
    return patch
  const whole = overrides.map(([date, exception]) => [
    date,
    isBare(exception) ? wholeException(after, dateOfSeries(after, date, exception, true)) : exception,
  ])
  return { ...patch, recurrenceOverrides: Object.fromEntries(whole) }
}

/**
 * A change of a series in which single days were changed, or somebody has answered for them, or a date takes the whole day. The
 * main peer names these by their date and cannot read that again: it would show one of them in place of the series, and
 * change nothing else from then on. By its time it finds them.
 */
function withNamedDays(entry: JsonObject, patch: JsonObject): JsonObject {
  const after = { ...entry, ...patch }
  const isDay = (exception: JsonObject) => isChanged(exception) && takesWholeDays({ ...after, ...exception })
  const overrides = Object.entries(overridesOf(after))
  if (!overrides.some(([, exception]) => isDay(exception))) return patch
  const zone = takesWholeDays(after) ? undefined : writtenZone(after)
  const named = overrides.map(([date, exception]) => {
    const { convertedProperties, ...form } = fileForm(exception)
    const iCalendar = {
      ...{ name: 'vevent', ...form },
      convertedProperties: {
        ...(object(convertedProperties) && convertedProperties),
        ...(exception.duration !== undefined && { duration: END_OF_DAYS }),
        recurrenceId: { name: 'x-day' },
      },
      properties: [
        ['recurrence-id', { ...(zone ? { tzid: zone } : {}), ...rangeOf(exception) }, 'date-time', compact(date)],
      ],
    }
    return [date, isDay(exception) ? { ...exception, iCalendar } : exception]
  })
  return { ...patch, recurrenceOverrides: Object.fromEntries(named) }
}

/** The zone in which the dates of a series are written (`inZoneOfFile`). */
function writtenZone(series: JsonObject): unknown {
  const inFile = zoneInFile(series)
  return (participantsOf(series).length > 0 && inFile) || series.timeZone || inFile
}

/**
 * The changed ones among the dates that a series lists beside its rule. The main peer would take them off that list, without
 * which KDE does not show them.
 */
function listedDates(series: JsonObject): unknown[] {
  const { recurrenceRule: rule } = series
  if (series['@type'] === 'Task' || !repeats(series) || takesWholeDays(series)) return []
  const isBehindEnd = (date: string) => object(rule) && isLocalTime(rule.until) && date > rule.until
  const changed = Object.entries(overridesOf(series)).flatMap(([date, exception]) =>
    isChanged(exception) && isLocalTime(date) && !isBehindEnd(date) ? [date] : [],
  )
  const regular = datesAmong(series, changed)
  const zone = writtenZone(series)
  const isUtc = zone === 'Etc/UTC'
  return changed
    .filter((date) => !regular.has(date))
    .map((date) => ['rdate', zone && !isUtc ? { tzid: zone } : {}, 'date-time', `${compact(date)}${isUtc ? 'Z' : ''}`])
}

const hasChangedDates = (entry: JsonObject) => Object.values(overridesOf(entry)).some(isChanged)

function isOnSameClock(before: JsonObject, after: JsonObject): boolean {
  const isSameKind = (before.showWithoutTime === true) === (after.showWithoutTime === true)
  return isSameKind && same(before.timeZone, after.timeZone)
}

/** What the main peer would take for something else after a change, such as the end of a rule (`listedRule`). */
function misunderstood(entry: JsonObject, change: JsonObject): JsonObject {
  const after = { ...entry, ...change }
  const recurrenceRule = listedRule(after)
  const hasZone = Boolean(after.timeZone) && !takesWholeDays(after)
  return {
    // A flight that became a day, or follows the clock wherever one is, would begin in the zone where it ended.
    ...(Boolean(after.endTimeZone) && !hasZone && { endTimeZone: null }),
    ...(!same(recurrenceRule, after.recurrenceRule) && { recurrenceRule }),
    ...(takesWholeDays(after) && Boolean(after.timeZone) && { timeZone: null }),
    ...dateOnOwnClock(after),
  }
}

/** Takes away the uids that phones give to reminders. */
export function withoutReminderUids(entry: JsonObject): JsonObject {
  const reminders = partsOf(entry).flatMap(([path, { alerts }]) =>
    Object.entries(object(alerts) ? alerts : {}).map(([id, alert]) => [`${path}alerts/${pointer(id)}`, alert] as const),
  )
  return Object.assign({}, ...reminders.map(([path, alert]) => withRows(`${path}/`, alert, { without: 'uid' })))
}

/** An event of whole days tells in its file when it ends: where it tells how long it is, KDE adds a day to it. */
const END_OF_DAYS = { name: 'dtend', parameters: { value: 'DATE' } }

/** A new event or task of whole days as `END_OF_DAYS` and `hoursOfDays` have it. */
export function withDayForms(entry: JsonObject): JsonObject {
  const form = fileForm(entry)
  if (takesWholeDays(entry) && entry.duration) {
    return { ...entry, iCalendar: { name: 'vevent', ...form, convertedProperties: { duration: END_OF_DAYS } } }
  }
  const hours = hoursOfDays(entry)
  if (hours.length === 0) return entry
  const { estimatedDuration: _, ...task } = entry
  return { ...task, iCalendar: { name: 'vtodo', ...form, properties: [...rowsOf(entry), ...hours] } }
}

/**
 * How long a task of whole days is said to take, as a line of the file. Told in any other way, hours make the main peer take
 * its days for midnights.
 */
function hoursOfDays({ showWithoutTime, estimatedDuration }: JsonObject): unknown[] {
  const hasHours = showWithoutTime === true && String(estimatedDuration ?? '').includes('T')
  return hasHours ? [['estimated-duration', {}, 'unknown', estimatedDuration]] : []
}

/** Changes the lines of the file that the mail server only keeps, such as the one that tells when a task was done. */
function withRows(path: string, part: unknown, { without = '', more = [] as unknown[], name = 'vtodo' }): JsonObject {
  const rows = rowsOf(part)
  const kept = rows.filter((row) => !isNamed(row, without))
  if (kept.length === rows.length && more.length === 0) return {}
  const properties = [...kept, ...more]
  // A pointer into a form that is not there would be refused.
  const hasForm = object(part) && object(part.iCalendar)
  return hasForm ? { [`${path}iCalendar/properties`]: properties } : { iCalendar: { name, properties } }
}

/** Keeps the names of places that also stand on the map: they would be written over the point there. */
function withPlaceNames(entry: JsonObject): JsonObject {
  return Object.fromEntries(
    partsOf(entry).flatMap(([path, part]) => {
      const { convertedProperties } = fileForm(part)
      const points = Object.keys(object(convertedProperties) ? convertedProperties : {}).filter((name) =>
        /^locations\/.*\/coordinates$/.test(name),
      )
      return points.map((name) => [`${path}iCalendar/convertedProperties/${pointer(name)}`, null])
    }),
  )
}

/** Whether a series leaves out a date that its rule does not have, but the file lists. */
function leavesOutListed(series: JsonObject): boolean {
  const left = Object.entries(overridesOf(series)).flatMap(([date, { excluded }]) => (excluded === true ? [date] : []))
  return left.length > 0 && datesAmong(series, left).size < new Set(left).size
}

/** Such a date would come with the zones of both lines in one, which no other program can read. */
function withOneZone(entry: JsonObject): JsonObject {
  const { convertedProperties } = fileForm(entry)
  const forms = Object.entries(object(convertedProperties) ? convertedProperties : {})
  const doubled = forms.flatMap(([name, form]) => {
    const parameters = object(form) && object(form.parameters) ? form.parameters : {}
    if (!name.startsWith('recurrenceOverrides/') || !Object.values(parameters).some(Array.isArray)) return []
    const single = Object.entries(parameters).map(([key, value]) => [key, Array.isArray(value) ? value[0] : value])
    return [[pathOf(pointer(name)), { ...(form as JsonObject), parameters: Object.fromEntries(single) }]]
  })
  return Object.fromEntries(doubled)
}

/** The times of an entry whose zone changes, or that takes whole days no longer: its file would go on to tell them as before. */
function withOwnTimes(entry: JsonObject, after: JsonObject): JsonObject {
  const { convertedProperties } = fileForm(entry)
  const duration = takesWholeDays(after) ? END_OF_DAYS : null
  if (!object(convertedProperties))
    return duration ? { iCalendar: { name: 'vevent', ...fileForm(entry), convertedProperties: { duration } } } : {}
  const known = TIMES.filter((name) => name in convertedProperties).map((name) => [pathOf(name), null])
  return { ...Object.fromEntries(known), ...(duration && { [pathOf('duration')]: duration }) }
}
const pathOf = (name: string) => `iCalendar/convertedProperties/${name}`
const TIMES = ['start', 'due', 'duration']

function hasPointOnMap(entry: JsonObject): boolean {
  const places = partsOf(entry).flatMap(([, { locations }]) => (object(locations) ? Object.values(locations) : []))
  return places.some((place) => object(place) && place.coordinates !== undefined)
}

/** The entry itself and its exceptions, each with the path to its members. */
function partsOf(entry: JsonObject): [path: string, part: JsonObject][] {
  const dates = Object.entries(overridesOf(entry))
  return [
    ['', entry],
    ...dates.map(([date, patch]) => [`recurrenceOverrides/${pointer(date)}/`, patch] as [string, JsonObject]),
  ]
}

const componentOf = (entry: JsonObject) => (entry['@type'] === 'Task' ? 'vtodo' : 'vevent')

const isNamed = (row: unknown, name: string) => Array.isArray(row) && String(row[0]).toLowerCase() === name

function rowsOf(part: unknown): unknown[] {
  const { properties } = fileForm(part)
  return Array.isArray(properties) ? properties : []
}

function fileForm(part: unknown): JsonObject {
  return object(part) && object(part.iCalendar) ? part.iCalendar : {}
}
