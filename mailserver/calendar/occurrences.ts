import { applyOverride, overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../shared/calendar/recurrence.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { isForFollowing } from '../store/stored-event.ts'

/** A series has no more dates than these, however long it goes on. */
const MOST_DATES = 3000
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
  endsNever: boolean
}

const known = new WeakMap<JsonObject, Occurrence[]>()
const spans = new WeakMap<Occurrence, Span>()

/**
 * All dates of an event in the order in which their ids count them. On Stalwart those with an exception come after the
 * others, so that one change gives most dates the id of another. An event's content is never changed in place, so they are
 * found once.
 */
export function occurrencesOf(
  { content, days = [] }: Pick<CalendarEvent, 'content' | 'days'>,
  standard: boolean,
): Occurrence[] {
  const found =
    known.get(content) ??
    (standard ? expanded(content, standard).sort(byClock) : withChangedDays(expanded(content, standard), content, days))
  known.set(content, found)
  return found
}

/** A changed day stands in place of the one that it names only if both have the same count of versions. */
function withChangedDays(dates: Occurrence[], content: JsonObject, days: JsonObject[]): Occurrence[] {
  const replaced = new Set(days.filter((day) => day.sequence === content.sequence).map(dayNamed))
  const changed = days.map(({ start, duration = 'P1D', ...members }): Occurrence => {
    const day = String(start)
    return { recurrenceId: day, start: day, zone: undefined, duration: String(duration), members }
  })
  return [...dates.filter(({ recurrenceId }) => !replaced.has(recurrenceId)), ...changed]
}

/** The day of its series that an entry stands for, as its file has it. */
export function dayNamed({ iCalendar }: JsonObject): string | undefined {
  const rows = isObject(iCalendar) && Array.isArray(iCalendar.properties) ? iCalendar.properties : []
  const name = rows.find((row) => Array.isArray(row) && row[0] === 'recurrence-id')
  return name && `${String(name[3]).replace(/(....)(..)(..)/, '$1-$2-$3')}T00:00:00`
}

const byClock = (a: Occurrence, b: Occurrence) => (a.start < b.start ? -1 : a.start > b.start ? 1 : 0)

function expanded(content: JsonObject, standard: boolean): Occurrence[] {
  const { start = content.due, timeZone, duration: told, recurrenceRule, recurrenceOverrides, ...rest } = content
  if (typeof start !== 'string') return []
  // An event without an end goes on until midnight here.
  const isOpen = !standard && content['@type'] === 'Event' && !start.endsWith('T00:00:00')
  const duration = told ?? (isOpen ? restOfDay(start) : 'PT0S')
  const isDueOnly = content.start === undefined
  const zone = content.showWithoutTime === true ? undefined : (timeZone as string | undefined)
  const { due: _, ...withoutDue } = rest
  // The time that a task is due is lost here, unless nothing else says when it is.
  const members = standard || isDueOnly ? rest : withoutDue
  const { recurrenceId } = content
  const series: Occurrence = {
    // A date that is kept without its series is named by its start as well.
    recurrenceId: recurrenceId ? String(standard ? recurrenceId : start) : undefined,
    start,
    zone,
    seriesZone: zone,
    duration: String(duration),
    members,
  }
  const dates = recurrenceRule || recurrenceOverrides ? seriesDates(content, series, standard) : [series]
  if (!isDueOnly) return dates
  return standard ? dates.map(withoutOwnId) : dates.map(inUtc)
}

function seriesDates(content: JsonObject, series: Occurrence, standard: boolean): Occurrence[] {
  const overrides = overridesOf(content)
  const rule = standard ? content.recurrenceRule : endedInUtc(content.recurrenceRule, series.zone)
  const dates = startsOf(rule, series.start, standard)
  const added = Object.keys(overrides).filter((date) => Object.keys(overrides[date]!).length === 0)
  // What has no rule begins at its start all the same, and an added date that the series has anyway comes twice.
  const change = standard ? undefined : changeForFollowing(content)
  const isFollowing = (date: string) => change !== undefined && date > change.from
  const isRegular = (date: string) =>
    !Object.hasOwn(overrides, date) || (!standard && (!rule || added.includes(date))) || isFollowing(date)
  const isNamed = standard || rule || added.length > 0
  const regular = dates
    .filter(isRegular)
    .filter((date) => standard || !isSkipped(date, series.zone))
    .map((date) =>
      isFollowing(date)
        ? thinDate(series, date, { ...change!.patch, start: later(date, change!.shift) })
        : regularDate(standard || !rule ? series : withReadersClock(series), date),
    )
    .map((date) => (isNamed ? date : { ...date, recurrenceId: undefined }))
  const changed = Object.entries(overrides).flatMap(([date, patch]) => {
    if (patch.excluded === true) return []
    // Its own length is not told of an added date.
    const isAdded = Object.keys(patch).length === 0 || (!standard && Object.keys(patch).join() === 'duration')
    if (isAdded) return [regularDate(series, date)]
    if (standard) return [effectiveDate(content, series, date, patch)]
    const exception = thinDate(series, date, patch)
    // Each has a count of its versions; where they differ, the exception does not replace its date.
    const isReplacing = patch.sequence === content.sequence || !dates.includes(date)
    return isReplacing ? [exception] : [exception, regularDate(series, date)]
  })
  return [...regular, ...changed]
}

const later = (date: string, shift: Temporal.Duration) =>
  Temporal.PlainDateTime.from(date).add(shift).toString({ smallestUnit: 'second' })

/** An exception that is for all dates that follow, which are then looked for at their new times, too. */
function changeForFollowing(content: JsonObject) {
  const isMeant = (patch: JsonObject) => isForFollowing(patch) && patch.sequence === content.sequence
  const [from, patch] = Object.entries(overridesOf(content)).find(([, each]) => isMeant(each)) ?? []
  if (!from || !patch) return undefined
  return { from, patch, shift: Temporal.PlainDateTime.from(from).until(String(patch.start ?? from)) }
}

/** The dates that a rule gives in UTC stand at that time on the clock of whoever reads them; changed and added ones do not. */
function withReadersClock(series: Occurrence): Occurrence {
  return isUtc(series.zone) ? { ...series, zone: undefined } : series
}

export const isUtc = (zone: string | undefined) => zone === 'UTC' || zone === 'Etc/UTC'

/** Stalwart compares the end of a rule in UTC with dates on their own clock. */
function endedInUtc(rule: unknown, zone: string | undefined): unknown {
  if (!isObject(rule) || typeof rule.until !== 'string' || !zone) return rule
  const until = Temporal.PlainDateTime.from(rule.until).toZonedDateTime(zone).withTimeZone('UTC').toPlainDateTime()
  return { ...rule, until: until.toString({ smallestUnit: 'second' }) }
}

/** Stalwart lists the first date only where it fits the rule; one that nobody can follow leaves it at most. */
function startsOf(rule: unknown, start: string, standard: boolean): string[] {
  if (!isObject(rule)) return [start]
  try {
    return ruleStarts(rule, start, { to: LAST_DATE, limit: MOST_DATES, excluding: !standard })
  } catch {
    return standard ? [start] : []
  }
}

/** The date of a task that is only due is told by its start alone. */
function withoutOwnId(task: Occurrence): Occurrence {
  return task.recurrenceId === task.start ? { ...task, recurrenceId: undefined } : task
}

const regularDate = (series: Occurrence, date: string): Occurrence => ({ ...series, recurrenceId: date, start: date })

/** An exception as the standard has it: the series with a patch. */
function effectiveDate(content: JsonObject, series: Occurrence, date: string, patch: JsonObject): Occurrence {
  const { recurrenceRule: _, recurrenceOverrides: __, ...base } = content
  const { start, timeZone, duration = 'PT0S', ...members } = applyOverride({ ...base, start: date }, patch)
  const zone = members.showWithoutTime === true ? undefined : (timeZone as string | undefined)
  return { ...series, recurrenceId: date, start: String(start), zone, duration: String(duration), members }
}

/**
 * An exception as this server has it: only what it holds itself, under its new start, and without a length of its own
 * as long as its day.
 */
function thinDate(series: Occurrence, date: string, patch: JsonObject): Occurrence {
  const { start = date, timeZone, duration, ...own } = patch
  const { '@type': type, uid } = series.members
  // A day begins at midnight in UTC there, and is told on the clock of its series.
  const isDay = own.showWithoutTime === true && series.zone !== undefined
  const begin = isDay ? placed(String(start), 'UTC').withTimeZone(series.zone!).toPlainDateTime() : undefined
  const shown = begin?.toString({ smallestUnit: 'second' }) ?? String(start)
  return {
    recurrenceId: shown,
    start: shown,
    zone: (timeZone as string | undefined) ?? series.zone,
    duration: String(duration ?? ('start' in patch ? restOfDay(String(start)) : 'P1D')),
    members: { '@type': type, uid, ...own },
  }
}

export function restOfDay(start: string): string {
  const end = Temporal.PlainDateTime.from(`${start.slice(0, 10)}T23:59:59`)
  return Temporal.PlainDateTime.from(start).until(end, { largestUnit: 'hour' }).toString()
}

/** What is only due is listed by that time in UTC. */
function inUtc(task: Occurrence): Occurrence {
  const utc = (time: string) => (task.zone ? placed(time, task.zone).withTimeZone('UTC') : undefined)
  const clock = (time: string) => utc(time)?.toPlainDateTime().toString({ smallestUnit: 'second' }) ?? time
  const start = clock(task.start)
  const recurrenceId = task.recurrenceId && clock(task.recurrenceId)
  const members = { ...task.members, due: clock(String(task.members.due ?? task.start)) }
  return { ...task, start, recurrenceId, zone: 'Etc/UTC', members }
}

function isSkipped(time: string, zone: string | undefined): boolean {
  return zone !== undefined && placed(time, zone).toPlainDateTime().toString({ smallestUnit: 'second' }) !== time
}

function placed(time: string, zone: string): Temporal.ZonedDateTime {
  return Temporal.PlainDateTime.from(time).toZonedDateTime(zone)
}

/** When it happens, in milliseconds; what has no zone of its own is read in the zone given. */
export function spanOf(occurrence: Occurrence, reader: string): Span {
  const { start, zone, duration } = occurrence
  const found = zone === undefined ? undefined : spans.get(occurrence)
  if (found) return found
  const from = placed(start, zone ?? reader)
  const end = Temporal.PlainDateTime.from(start).add(duration).toString({ smallestUnit: 'second' })
  const endsNever = isSkipped(end, zone ?? reader)
  const span = { from: from.epochMilliseconds, to: from.add(duration).epochMilliseconds, endsNever }
  if (zone !== undefined) spans.set(occurrence, span)
  return span
}
