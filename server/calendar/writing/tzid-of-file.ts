import { isChangedDate, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isSeries, participantsOf } from '../entries/calendar-records.ts'
import { convertedPath, convertedProperties, parametersOf, tzidOf } from '../entries/file-form.ts'
import { changeZone, isLocalTime } from '../local-time.ts'
import { serverZone } from '../reading/lost-zones.ts'
import { rangePatch } from '../recurrence/this-and-future.ts'

/**
 * Returns a change to an entry whose zone the mail server doesn't know, since the file has another name for it (TZID).
 * Usually the entry changes to the zone that was found, so that its reminders come in time. It keeps the TZID of the
 * file in two cases:
 * - A series with guests, because its organizer refers to single occurrences by that TZID. All its times are then
 *   written with it.
 * - A meeting that somebody else organizes. The mail server compares new times with those that it has, and would take
 *   an earlier hour for the same one.
 *
 * `stored` is the entry as the mail server has it, with its file form.
 */
export function withTzidOfFile(entry: JsonObject, change: JsonObject, stored: JsonObject): JsonObject {
  const after = { ...entry, ...change }
  const { timeZone = null, recurrenceRule, recurrenceOverrides } = after
  const isZoneChanged = timeZone !== (entry.timeZone ?? null) || after.showWithoutTime === true
  const isShared = isSeries(after) ? participantsOf(after).length > 0 : after.isOrigin === false
  const isZoneFound = timeZone !== (stored.timeZone ?? null)
  if (!isZoneChanged && (isShared || !isZoneFound)) {
    const { timeZone: _, ...rest } = change
    return isSeries(after) ? keepTzid(entry, change, stored) : rest
  }
  // If the zone changes, `withFileForms` has already removed the form of the entry's own times.
  const properties = withoutTzids(stored).filter(
    ([member]) => !isZoneChanged || member.startsWith('recurrenceOverrides/'),
  )
  return {
    ...{ ...change, ...patchConverted(properties), timeZone },
    ...(recurrenceRule !== undefined && { recurrenceRule }),
    ...(recurrenceOverrides !== undefined && { recurrenceOverrides }),
  }
}

function keepTzid(entry: JsonObject, change: JsonObject, stored: JsonObject): JsonObject {
  const tzid = { tzid: tzidOf(entry) }
  const withTzid = (exception: JsonObject) => {
    const recurrenceId = { parameters: { ...parametersOf(exception, 'recurrenceId'), ...tzid } }
    const times = { start: { parameters: tzid }, recurrenceId }
    const { duration: end, ...others } = convertedProperties(exception)
    const properties = { ...others, ...times, ...(isObject(end) && { duration: { ...end, parameters: tzid } }) }
    const form = isObject(exception.iCalendar) ? exception.iCalendar : { name: 'vevent' }
    return { ...exception, iCalendar: { ...form, convertedProperties: properties } }
  }
  const { timeZone: _, recurrenceRule: rule, recurrenceOverrides, ...rest } = change
  const after = { ...entry, ...change }
  const unchangedDates = Object.entries(overridesOf(after)).filter(([, exception]) => !isChangedDate(exception))
  const written = withOverrides(after, (exception) =>
    isChangedDate(exception) && exception.showWithoutTime !== true ? withTzid(exception) : exception,
  )
  const hasEnd = isObject(rule) && isLocalTime(rule.until)
  const until = hasEnd && { until: changeZone(rule.until, serverZone(entry), serverZone(stored)) }
  const ranges = Object.entries(rangePatch(stored)).map(([path, { parameters }]) => [
    path,
    { parameters: { ...parameters, ...tzid } },
  ])
  return {
    ...rest,
    ...(rule !== undefined && { recurrenceRule: isObject(rule) ? { ...rule, ...until } : rule }),
    ...(recurrenceOverrides === undefined ? Object.fromEntries(ranges) : { recurrenceOverrides: overridesOf(written) }),
    ...patchConverted(unchangedDates.map(([date]) => [`recurrenceOverrides/${date}`, { parameters: tzid }])),
  }
}

/**
 * Removes the TZID from the file form of each member that has one. Keeps the names of the properties: otherwise,
 * guests' programs would get a DURATION instead of an end.
 */
function withoutTzids(stored: JsonObject): [member: string, property: unknown][] {
  return Object.entries(convertedProperties(stored)).flatMap(([member, property]) => {
    if (!isObject(property) || !('tzid' in parametersOf(stored, member))) return []
    const { parameters: _, ...rest } = property
    return [[member, rest.name ? rest : null]]
  })
}

const patchConverted = (properties: [member: string, property: unknown][]) =>
  Object.fromEntries(properties.map(([member, property]) => [convertedPath(member), property]))
