import { applyOverride, overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../shared/calendar/recurrence.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { isForAllFollowing } from '../store/stored-event.ts'

/** A series has no more dates than these, however long it goes on. */
const MAX_OCCURRENCES = 3000
/** Nobody looks further ahead here; a yearly series would go on for thousands of years. */
const LAST_DATE = '2399-12-31T23:59:59'

/** One date of an event, or the only one. */
export interface Occurrence {
  /** What the server lists it under; nothing for what happens once. */
  recurrenceId: string | undefined
  start: string
  /** Nothing for what follows the clock wherever one is. */
  zone: string | undefined
  /** The zone of the series, in which its dates are named. */
  seriesZone?: string
  duration: string
  /** What a client reads of it, apart from the times. */
  members: JsonObject
}

interface Span {
  from: number
  to: number
  /** The clock skips the time at which it ends: Stalwart lists no such date. */
  endsInGap: boolean
}

const occurrenceCache = new WeakMap<JsonObject, Occurrence[]>()
const spanCache = new WeakMap<Occurrence, Span>()

/**
 * All dates of an event in the order in which their ids count them. On Stalwart those with an exception come after the
 * others, so that one change gives most dates the id of another. An event's content is never changed in place, so they are
 * found once.
 */
export function occurrencesOf(
  { content, dateExceptions: dateExceptions = [] }: Pick<CalendarEvent, 'content' | 'dateExceptions'>,
  isStandard: boolean,
): Occurrence[] {
  const occurrences =
    occurrenceCache.get(content) ??
    (isStandard ? expandEvent(content, isStandard).sort(byStart) : withDateExceptions(expandEvent(content, isStandard), content, dateExceptions))
  occurrenceCache.set(content, occurrences)
  return occurrences
}

/** A changed day stands in place of the one that it names only if both have the same count of versions. */
function withDateExceptions(occurrences: Occurrence[], content: JsonObject, dateExceptions: JsonObject[]): Occurrence[] {
  const replacedIds = new Set(dateExceptions.filter((day) => day.sequence === content.sequence).map(recurrenceIdOfDay))
  const exceptions = dateExceptions.map(({ start, duration = 'P1D', ...members }): Occurrence => {
    const day = String(start)
    return { recurrenceId: day, start: day, zone: undefined, duration: String(duration), members }
  })
  return [...occurrences.filter(({ recurrenceId }) => !replacedIds.has(recurrenceId)), ...exceptions]
}

/** The day of its series that an entry stands for, as its file has it. */
export function recurrenceIdOfDay({ iCalendar }: JsonObject): string | undefined {
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? iCalendar.properties : []
  const property = rows.find((row) => Array.isArray(row) && row[0] === 'recurrence-id')
  return property && `${String(property[3]).replace(/(....)(..)(..)/, '$1-$2-$3')}T00:00:00`
}

const byStart = (a: Occurrence, b: Occurrence) => (a.start < b.start ? -1 : a.start > b.start ? 1 : 0)

function expandEvent(content: JsonObject, isStandard: boolean): Occurrence[] {
  const { start = content.due, timeZone, duration: explicitDuration, recurrenceRule, recurrenceOverrides, ...rest } = content
  if (typeof start !== 'string') return []
  // An event without an end goes on until midnight here.
  const hasOpenEnd = !isStandard && content['@type'] === 'Event' && !start.endsWith('T00:00:00')
  const duration = explicitDuration ?? (hasOpenEnd ? restOfDay(start) : 'PT0S')
  const isDueOnly = content.start === undefined
  const zone = content.showWithoutTime === true ? undefined : (timeZone as string | undefined)
  const { due: _, ...withoutDue } = rest
  // The time that a task is due is lost here, unless nothing else says when it is.
  const members = isStandard || isDueOnly ? rest : withoutDue
  const { recurrenceId } = content
  const series: Occurrence = {
    // A date that is kept without its series is named by its start as well.
    recurrenceId: recurrenceId ? String(isStandard ? recurrenceId : start) : undefined,
    start,
    zone,
    seriesZone: zone,
    duration: String(duration),
    members,
  }
  const occurrences = recurrenceRule || recurrenceOverrides ? expandSeries(content, series, isStandard) : [series]
  if (!isDueOnly) return occurrences
  return isStandard ? occurrences.map(withoutRedundantId) : occurrences.map(toUtc)
}

function expandSeries(content: JsonObject, series: Occurrence, isStandard: boolean): Occurrence[] {
  const overrides = overridesOf(content)
  const rule = isStandard ? content.recurrenceRule : withUtcEnd(content.recurrenceRule, series.zone)
  const starts = expandRule(rule, series.start, isStandard)
  const addedStarts = Object.keys(overrides).filter((date) => Object.keys(overrides[date]!).length === 0)
  // What has no rule begins at its start all the same, and an added date that the series has anyway comes twice.
  const futureChange = isStandard ? undefined : findFutureChange(content)
  const isAfterChange = (date: string) => futureChange !== undefined && date > futureChange.from
  const isRegular = (date: string) =>
    !Object.hasOwn(overrides, date) || (!isStandard && (!rule || addedStarts.includes(date))) || isAfterChange(date)
  const hasRecurrenceIds = isStandard || rule || addedStarts.length > 0
  const regular = starts
    .filter(isRegular)
    .filter((date) => isStandard || !isInGap(date, series.zone))
    .map((date) =>
      isAfterChange(date)
        ? toException(series, date, { ...futureChange!.patch, start: shiftTime(date, futureChange!.shift) })
        : toRegularOccurrence(isStandard || !rule ? series : withFloatingUtc(series), date),
    )
    .map((date) => (hasRecurrenceIds ? date : { ...date, recurrenceId: undefined }))
  const exceptions = Object.entries(overrides).flatMap(([date, patch]) => {
    if (patch.excluded === true) return []
    // Its own length is not told of an added date.
    const isAdded = Object.keys(patch).length === 0 || (!isStandard && Object.keys(patch).join() === 'duration')
    if (isAdded) return [toRegularOccurrence(series, date)]
    if (isStandard) return [applyException(content, series, date, patch)]
    const exception = toException(series, date, patch)
    // Each has a count of its versions; where they differ, the exception does not replace its date.
    const isReplacement = patch.sequence === content.sequence || !starts.includes(date)
    return isReplacement ? [exception] : [exception, toRegularOccurrence(series, date)]
  })
  return [...regular, ...exceptions]
}

const shiftTime = (date: string, shift: Temporal.Duration) =>
  Temporal.PlainDateTime.from(date).add(shift).toString({ smallestUnit: 'second' })

/** An exception that is for all dates that follow, which are then looked for at their new times, too. */
function findFutureChange(content: JsonObject) {
  const isFutureChange = (patch: JsonObject) => isForAllFollowing(patch) && patch.sequence === content.sequence
  const [from, patch] = Object.entries(overridesOf(content)).find(([, each]) => isFutureChange(each)) ?? []
  if (!from || !patch) return undefined
  return { from, patch, shift: Temporal.PlainDateTime.from(from).until(String(patch.start ?? from)) }
}

/** The dates that a rule gives in UTC stand at that time on the clock of whoever reads them; changed and added ones do not. */
function withFloatingUtc(series: Occurrence): Occurrence {
  return isUtc(series.zone) ? { ...series, zone: undefined } : series
}

export const isUtc = (zone: string | undefined) => zone === 'UTC' || zone === 'Etc/UTC'

/** Stalwart compares the end of a rule in UTC with dates on their own clock. */
function withUtcEnd(rule: unknown, zone: string | undefined): unknown {
  if (!isObject(rule) || typeof rule.until !== 'string' || !zone) return rule
  const until = Temporal.PlainDateTime.from(rule.until).toZonedDateTime(zone).withTimeZone('UTC').toPlainDateTime()
  return { ...rule, until: until.toString({ smallestUnit: 'second' }) }
}

/** Stalwart lists the first date only where it fits the rule; one that nobody can follow leaves it at most. */
function expandRule(rule: unknown, start: string, isStandard: boolean): string[] {
  if (!isObject(rule)) return [start]
  try {
    return ruleStarts(rule, start, { to: LAST_DATE, limit: MAX_OCCURRENCES, excluding: !isStandard })
  } catch {
    return isStandard ? [start] : []
  }
}

/** The date of a task that is only due is told by its start alone. */
function withoutRedundantId(task: Occurrence): Occurrence {
  return task.recurrenceId === task.start ? { ...task, recurrenceId: undefined } : task
}

const toRegularOccurrence = (series: Occurrence, date: string): Occurrence => ({ ...series, recurrenceId: date, start: date })

/** An exception as the standard has it: the series with a patch. */
function applyException(content: JsonObject, series: Occurrence, date: string, patch: JsonObject): Occurrence {
  const { recurrenceRule: _, recurrenceOverrides: __, ...base } = content
  const { start, timeZone, duration = 'PT0S', ...members } = applyOverride({ ...base, start: date }, patch)
  const zone = members.showWithoutTime === true ? undefined : (timeZone as string | undefined)
  return { ...series, recurrenceId: date, start: String(start), zone, duration: String(duration), members }
}

/**
 * An exception as this server has it: only what it holds itself, under its new start, and without a length of its own
 * as long as its day.
 */
function toException(series: Occurrence, date: string, patch: JsonObject): Occurrence {
  const { start = date, timeZone, duration, ...members } = patch
  const { '@type': type, uid } = series.members
  // A day begins at midnight in UTC there, and is told on the clock of its series.
  const isDay = members.showWithoutTime === true && series.zone !== undefined
  const zonedStart = isDay ? toZonedTime(String(start), 'UTC').withTimeZone(series.zone!).toPlainDateTime() : undefined
  const visibleStart = zonedStart?.toString({ smallestUnit: 'second' }) ?? String(start)
  return {
    recurrenceId: visibleStart,
    start: visibleStart,
    zone: (timeZone as string | undefined) ?? series.zone,
    duration: String(duration ?? ('start' in patch ? restOfDay(String(start)) : 'P1D')),
    members: { '@type': type, uid, ...members },
  }
}

export function restOfDay(start: string): string {
  const end = Temporal.PlainDateTime.from(`${start.slice(0, 10)}T23:59:59`)
  return Temporal.PlainDateTime.from(start).until(end, { largestUnit: 'hour' }).toString()
}

/** What is only due is listed by that time in UTC. */
function toUtc(task: Occurrence): Occurrence {
  const toZonedUtc = (time: string) => (task.zone ? toZonedTime(time, task.zone).withTimeZone('UTC') : undefined)
  const toUtcTime = (time: string) => toZonedUtc(time)?.toPlainDateTime().toString({ smallestUnit: 'second' }) ?? time
  const start = toUtcTime(task.start)
  const recurrenceId = task.recurrenceId && toUtcTime(task.recurrenceId)
  const members = { ...task.members, due: toUtcTime(String(task.members.due ?? task.start)) }
  return { ...task, start, recurrenceId, zone: 'Etc/UTC', members }
}

function isInGap(time: string, zone: string | undefined): boolean {
  return zone !== undefined && toZonedTime(time, zone).toPlainDateTime().toString({ smallestUnit: 'second' }) !== time
}

function toZonedTime(time: string, zone: string): Temporal.ZonedDateTime {
  return Temporal.PlainDateTime.from(time).toZonedDateTime(zone)
}

/** When it happens, in milliseconds; what has no zone of its own is read in the zone given. */
export function spanOf(occurrence: Occurrence, readerZone: string): Span {
  const { start, zone, duration } = occurrence
  const cached = zone === undefined ? undefined : spanCache.get(occurrence)
  if (cached) return cached
  const from = toZonedTime(start, zone ?? readerZone)
  const end = Temporal.PlainDateTime.from(start).add(duration).toString({ smallestUnit: 'second' })
  const endsInGap = isInGap(end, zone ?? readerZone)
  const span = { from: from.epochMilliseconds, to: from.add(duration).epochMilliseconds, endsInGap }
  if (zone !== undefined) spanCache.set(occurrence, span)
  return span
}
