import { applyOverride, overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../shared/calendar/recurrence.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { isForAllFollowing, isUnambiguous } from '../store/stored-event.ts'
import { isRepeatedOrSkipped, keptProperty } from './read-icalendar.ts'

/** A series has no more occurrences than this, however long it lasts. */
const MAX_OCCURRENCES = 3000
/** Tests don't look further ahead. A yearly series would last for thousands of years. */
const LAST_DATE = '2399-12-31T23:59:59'

/** An occurrence of an event, or the event itself if it doesn't recur. */
export interface Occurrence {
  /** Undefined if the event doesn't recur. */
  recurrenceId: string | undefined
  start: string
  /** Undefined for floating times. */
  timeZone: string | undefined
  /** The time zone of the series, which also applies to recurrence ids. */
  seriesTimeZone?: string
  duration: string
  /** The other members that a client can read. */
  members: JsonObject
}

interface Span {
  from: number
  to: number
  /** Whether it starts or ends at a local time that clocks skip. Stalwart doesn't list such an occurrence. */
  isSkipped: boolean
}

const occurrenceCache = new WeakMap<JsonObject, Occurrence[]>()
const spanCache = new WeakMap<Occurrence, Span>()

/**
 * Returns all occurrences of an event in the order of their ids. On Stalwart, exceptions come after the others, so one
 * change can give most occurrences the id of another one. The result is cached, because an event's content is never
 * modified.
 */
export function occurrencesOf(
  { content, dateExceptions = [] }: Pick<CalendarEvent, 'content' | 'dateExceptions'>,
  isStandard: boolean,
): Occurrence[] {
  const occurrences =
    occurrenceCache.get(content) ??
    (isStandard
      ? expandEvent(content, isStandard).sort(byStart)
      : withDateExceptions(expandEvent(content, isStandard), content, dateExceptions))
  occurrenceCache.set(content, occurrences)
  return occurrences
}

/**
 * Adds the exceptions whose RECURRENCE-ID is only a date. They replace an occurrence only if they have the same
 * `sequence` as the series.
 */
function withDateExceptions(
  occurrences: Occurrence[],
  content: JsonObject,
  dateExceptions: JsonObject[],
): Occurrence[] {
  const replacedIds = new Set(dateExceptions.filter((day) => day.sequence === content.sequence).map(recurrenceIdOfDay))
  const exceptions = dateExceptions.map(({ start, duration = 'P1D', ...members }): Occurrence => {
    const day = String(start)
    return { recurrenceId: day, start: day, timeZone: undefined, duration: String(duration), members }
  })
  return [...occurrences.filter(({ recurrenceId }) => !replacedIds.has(recurrenceId)), ...exceptions]
}

/** Returns the recurrence id of an exception whose file has only a date. */
export function recurrenceIdOfDay({ iCalendar }: JsonObject): string | undefined {
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? iCalendar.properties : []
  const property = rows.find((row) => Array.isArray(row) && row[0] === 'recurrence-id')
  return property && `${String(property[3]).replace(/(....)(..)(..)/, '$1-$2-$3')}T00:00:00`
}

const byStart = (a: Occurrence, b: Occurrence) => (a.start < b.start ? -1 : a.start > b.start ? 1 : 0)

function expandEvent(content: JsonObject, isStandard: boolean): Occurrence[] {
  const {
    start = content.due,
    timeZone,
    duration: explicitDuration,
    recurrenceRule,
    recurrenceOverrides,
    ...rest
  } = content
  if (typeof start !== 'string' || hasLostEnd(content)) return []
  // On Stalwart, an event without an end lasts until midnight.
  const hasOpenEnd = !isStandard && content['@type'] === 'Event' && !start.endsWith('T00:00:00')
  const duration = explicitDuration ?? (hasOpenEnd && !keptProperty(content, 'dtend') ? restOfDay(start) : 'PT0S')
  const isDueOnly = content.start === undefined
  const eventTimeZone = content.showWithoutTime === true ? undefined : (timeZone as string | undefined)
  const { due: _, ...withoutDue } = rest
  // Stalwart doesn't return when an occurrence is due, unless the task has no start.
  const members = isStandard || isDueOnly ? rest : withoutDue
  const { recurrenceId } = content
  const series: Occurrence = {
    // On Stalwart, an occurrence that is stored without its series has its start as the recurrence id.
    recurrenceId: recurrenceId ? String(isStandard ? recurrenceId : start) : undefined,
    start,
    timeZone: eventTimeZone,
    seriesTimeZone: eventTimeZone,
    duration: String(duration),
    members,
  }
  const occurrences = recurrenceRule || recurrenceOverrides ? expandSeries(content, series, isStandard) : [series]
  if (!isDueOnly) return occurrences
  return isStandard ? occurrences.map(withoutRedundantId) : occurrences.map(toUtc)
}

function expandSeries(content: JsonObject, series: Occurrence, isStandard: boolean): Occurrence[] {
  const overrides = overridesOf(content)
  const rule = isStandard ? content.recurrenceRule : withUtcEnd(content.recurrenceRule, series.timeZone)
  const starts = expandRule(rule, series.start, isStandard)
  const addedStarts = Object.keys(overrides).filter(
    (recurrenceId) => Object.keys(overrides[recurrenceId]!).length === 0,
  )
  // Without a rule, the start is an occurrence as well. An added occurrence that the rule already has is listed twice.
  const futureChange = isStandard ? undefined : findFutureChange(content)
  const isAfterChange = (start: string) => futureChange !== undefined && start > futureChange.from
  const isRegular = (start: string) =>
    !Object.hasOwn(overrides, start) || (!isStandard && (!rule || addedStarts.includes(start))) || isAfterChange(start)
  const hasRecurrenceIds = isStandard || rule || addedStarts.length > 0
  const regular = starts
    .filter(isRegular)
    .map((start) =>
      isAfterChange(start)
        ? toException(series, start, { ...futureChange!.patch, start: shiftTime(start, futureChange!.shift) })
        : toRegularOccurrence(isStandard || !rule ? series : withFloatingTime(series, start), start),
    )
    .map((occurrence) => (hasRecurrenceIds ? occurrence : { ...occurrence, recurrenceId: undefined }))
  const exceptions = Object.entries(overrides).flatMap(([recurrenceId, patch]) => {
    if (patch.excluded === true) return []
    // Stalwart doesn't return the duration of an added occurrence.
    const isAdded = Object.keys(patch).length === 0 || (!isStandard && Object.keys(patch).join() === 'duration')
    if (isAdded) return [toRegularOccurrence(series, recurrenceId)]
    if (isStandard) return [applyException(content, series, recurrenceId, patch)]
    if (hasLostEnd(patch)) return [toRegularOccurrence(series, recurrenceId)]
    const exception = toException(series, recurrenceId, patch)
    // If the exception has a different `sequence` than the series, it doesn't replace its occurrence.
    const isReplacement = patch.sequence === content.sequence || !starts.includes(recurrenceId)
    return isReplacement ? [exception] : [exception, toRegularOccurrence(series, recurrenceId)]
  })
  return [...regular, ...exceptions]
}

/** Whether clocks repeat or skip the end of an event or exception. Stalwart then ignores it. */
function hasLostEnd(content: JsonObject): boolean {
  const end = keptProperty(content, 'dtend')
  return end !== undefined && isRepeatedOrSkipped(end)
}

const shiftTime = (time: string, shift: Temporal.Duration) =>
  Temporal.PlainDateTime.from(time).add(shift).toString({ smallestUnit: 'second' })

/** Returns the exception that applies to all following occurrences, and by how much it moves them. */
function findFutureChange(content: JsonObject) {
  const isFutureChange = (patch: JsonObject) => isForAllFollowing(patch) && patch.sequence === content.sequence
  const [from, patch] = Object.entries(overridesOf(content)).find(([, each]) => isFutureChange(each)) ?? []
  if (!from || !patch) return undefined
  return { from, patch, shift: Temporal.PlainDateTime.from(from).until(String(patch.start ?? from)) }
}

/**
 * Stalwart lists the occurrences of a rule as floating times if they are in UTC, or if clocks repeat or skip their
 * start. Exceptions and added occurrences keep their time zone.
 */
function withFloatingTime(series: Occurrence, start: string): Occurrence {
  const { timeZone } = series
  const isFloating = isUtc(timeZone) || (timeZone !== undefined && !isUnambiguous(start, timeZone))
  return isFloating ? { ...series, timeZone: undefined } : series
}

export const isUtc = (timeZone: string | undefined) => timeZone === 'UTC' || timeZone === 'Etc/UTC'

/** Stalwart compares `until` in UTC with local times. */
function withUtcEnd(rule: unknown, timeZone: string | undefined): unknown {
  if (!isObject(rule) || typeof rule.until !== 'string' || !timeZone) return rule
  const until = Temporal.PlainDateTime.from(rule.until).toZonedDateTime(timeZone).withTimeZone('UTC').toPlainDateTime()
  return { ...rule, until: until.toString({ smallestUnit: 'second' }) }
}

/**
 * Returns the starts that a rule results in. Stalwart includes the first one only if it matches the rule. If the rule
 * is invalid, Stalwart has no occurrences, and a standard server only the first one.
 */
function expandRule(rule: unknown, start: string, isStandard: boolean): string[] {
  if (!isObject(rule)) return [start]
  try {
    return ruleStarts(rule, start, { to: LAST_DATE, limit: MAX_OCCURRENCES, excluding: !isStandard })
  } catch {
    return isStandard ? [start] : []
  }
}

/** A task without a start has no recurrence id if that is the same as the start of the occurrence. */
function withoutRedundantId(task: Occurrence): Occurrence {
  return task.recurrenceId === task.start ? { ...task, recurrenceId: undefined } : task
}

const toRegularOccurrence = (series: Occurrence, start: string): Occurrence => ({
  ...series,
  recurrenceId: start,
  start,
})

/** Applies an exception as the standard defines it: as a patch of the series. */
function applyException(content: JsonObject, series: Occurrence, recurrenceId: string, patch: JsonObject): Occurrence {
  const { recurrenceRule: _, recurrenceOverrides: __, ...base } = content
  const { start, timeZone, duration = 'PT0S', ...members } = applyOverride({ ...base, start: recurrenceId }, patch)
  const occurrenceTimeZone = members.showWithoutTime === true ? undefined : (timeZone as string | undefined)
  return {
    ...series,
    recurrenceId,
    start: String(start),
    timeZone: occurrenceTimeZone,
    duration: String(duration),
    members,
  }
}

/**
 * Returns an exception like Stalwart: with only its own members, and with its new start as the recurrence id. If it has
 * no duration, it lasts until midnight, or for a day if it has no start either.
 */
function toException(series: Occurrence, recurrenceId: string, patch: JsonObject): Occurrence {
  const { start = recurrenceId, timeZone, recurrenceIdTimeZone, duration, ...members } = patch
  const { '@type': type, uid } = series.members
  // Stalwart takes the start of an all-day exception as midnight in UTC, and converts it to the time zone of the
  // series.
  const isDay = members.showWithoutTime === true && series.timeZone !== undefined
  const listedZone = isDay ? series.timeZone : (recurrenceIdTimeZone as string | undefined)
  const zonedStart =
    listedZone &&
    toZonedTime(String(start), isDay ? 'UTC' : String(timeZone))
      .withTimeZone(listedZone)
      .toPlainDateTime()
  const visibleStart = zonedStart ? zonedStart.toString({ smallestUnit: 'second' }) : String(start)
  return {
    recurrenceId: visibleStart,
    start: visibleStart,
    timeZone: listedZone ?? (timeZone as string | undefined) ?? series.timeZone,
    duration: String(duration ?? ('start' in patch ? restOfDay(String(start)) : 'P1D')),
    members: { '@type': type, uid, ...members },
  }
}

export function restOfDay(start: string): string {
  const end = Temporal.PlainDateTime.from(`${start.slice(0, 10)}T23:59:59`)
  return Temporal.PlainDateTime.from(start).until(end, { largestUnit: 'hour' }).toString()
}

/** Stalwart returns tasks without a start at their due time in UTC. */
function toUtc(task: Occurrence): Occurrence {
  const toZonedUtc = (time: string) =>
    task.timeZone ? toZonedTime(time, task.timeZone).withTimeZone('UTC') : undefined
  const toUtcTime = (time: string) => toZonedUtc(time)?.toPlainDateTime().toString({ smallestUnit: 'second' }) ?? time
  const start = toUtcTime(task.start)
  const recurrenceId = task.recurrenceId && toUtcTime(task.recurrenceId)
  const members = { ...task.members, due: toUtcTime(String(task.members.due ?? task.start)) }
  return { ...task, start, recurrenceId, timeZone: 'Etc/UTC', members }
}

function isInGap(time: string, timeZone: string | undefined): boolean {
  return (
    timeZone !== undefined &&
    toZonedTime(time, timeZone).toPlainDateTime().toString({ smallestUnit: 'second' }) !== time
  )
}

export function toZonedTime(time: string, timeZone: string): Temporal.ZonedDateTime {
  return Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone)
}

/** Returns when an occurrence starts and ends, in milliseconds. Floating times are in the reader's time zone. */
export function spanOf(occurrence: Occurrence, readerTimeZone: string): Span {
  const { start, timeZone, duration } = occurrence
  const cached = timeZone === undefined ? undefined : spanCache.get(occurrence)
  if (cached) return cached
  const from = toZonedTime(start, timeZone ?? readerTimeZone)
  const end = Temporal.PlainDateTime.from(start).add(duration).toString({ smallestUnit: 'second' })
  const isSkipped = [start, end].some((time) => isInGap(time, timeZone ?? readerTimeZone))
  const span = { from: from.epochMilliseconds, to: from.add(duration).epochMilliseconds, isSkipped }
  if (timeZone !== undefined) spanCache.set(occurrence, span)
  return span
}
