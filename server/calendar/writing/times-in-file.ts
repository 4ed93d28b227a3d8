import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { convertedPath, convertedProperties, fileFormOf, hasLostTimes, keptProperties } from '../entries/file-form.ts'
import { isRepeatedOrSkipped } from '../local-time.ts'
import { isAllDayEvent } from '../reading/event-changes.ts'
import { ruleForStalwart } from '../recurrence/rule-for-stalwart.ts'
import { recurrenceIdInOwnZone } from '../recurrence/single-event.ts'

/** All-day events are written with their end. KDE adds a day to those with a DURATION. */
export const ALL_DAY_END = { name: 'dtend', parameters: { value: 'DATE' } }

/** Writes a time as in calendar files, such as 20310303T100000. */
export const compact = (time: string) => time.replace(/[-:]/g, '')

/** Adds the start to the file form of an event or exception if Stalwart would lose it (`startProperty`). */
export function withStartInFile(event: JsonObject, timeZone = event.timeZone): JsonObject {
  const start = startProperty({ ...event, timeZone })
  if (start.length === 0) return event
  const properties = [...keptProperties(event), ...start]
  return { ...event, iCalendar: { name: 'vevent', ...fileFormOf(event), properties } }
}

/** The start of an event as a property of its file, if clocks repeat or skip it. Stalwart would lose the member. */
export function startProperty(event: JsonObject): unknown[] {
  const { start, timeZone } = event
  const isLost = event['@type'] !== 'Task' && !isAllDayEvent(event) && isRepeatedOrSkipped(start, timeZone)
  return isLost ? [['dtstart', { tzid: timeZone }, 'date-time', compact(String(start))]] : []
}

export function hasSameZone(before: JsonObject, after: JsonObject): boolean {
  const isSameKind = (before.showWithoutTime === true) === (after.showWithoutTime === true)
  return isSameKind && same(before.timeZone, after.timeZone)
}

/** The members that Stalwart would misunderstand after a change, such as the end of the rule (`ruleForStalwart`). */
export function adjustedTimes(entry: JsonObject, change: JsonObject): JsonObject {
  const after = { ...entry, ...change }
  const recurrenceRule = ruleForStalwart(after)
  const hasZone = Boolean(after.timeZone) && !isAllDayEvent(after)
  return {
    // Without a zone of its own, the start of a flight would get that of its end.
    ...(Boolean(after.endTimeZone) && !hasZone && { endTimeZone: null }),
    ...(!same(recurrenceRule, after.recurrenceRule) && { recurrenceRule }),
    ...(isAllDayEvent(after) && Boolean(after.timeZone) && { timeZone: null }),
    ...recurrenceIdInOwnZone(after),
  }
}

export const timesOf = ({ start, timeZone, duration }: JsonObject) => ({ start, timeZone, duration })

/**
 * Whether Stalwart would write old times beside those of a change. It keeps the properties that it can't convert, such
 * as an end that is the same as the start.
 */
export function keepsOldTimes(entry: JsonObject, change: JsonObject): boolean {
  const isMoved = entry['@type'] !== 'Task' && ('start' in change || 'duration' in change)
  return isMoved && (hasLostTimes(entry) || !entry.duration)
}

/** Removes the file form of times after their zone or kind has changed. They would be written as before. */
export function withoutOldTimes(entry: JsonObject, after: JsonObject): JsonObject {
  const form = fileFormOf(entry)
  const duration = isAllDayEvent(after) ? ALL_DAY_END : null
  if (!isObject(form.convertedProperties)) {
    if (!duration) return {}
    // `patchKeptProperties` may change another part of an existing form.
    return entry.iCalendar
      ? { 'iCalendar/convertedProperties': { duration } }
      : { iCalendar: { name: 'vevent', convertedProperties: { duration } } }
  }
  const old = TIMES.filter((name) => name in convertedProperties(entry)).map((name) => [convertedPath(name), null])
  return { ...Object.fromEntries(old), ...(duration && { [convertedPath('duration')]: duration }) }
}
const TIMES = ['start', 'due', 'duration']
