import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object, text } from '../../../shared/lib/json.ts'
import { repeats } from '../entries/calendar-records.ts'
import { inZone, localTime, skippedTimes, stamp } from '../local-time.ts'
import { listedRule } from './listed-end.ts'
import { dateOfSeries } from './series-dates.ts'

/** The id of a date to which the mail server gives none: that of its series, and its name there. */
const UNLISTED = /^(.+)\.(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)$/

/** What lasts longer is no party. A stranger's event can go on for thousands of years, each of which skips an hour. */
const LONGEST = { years: 1 }

export function isUnlistedId(id: unknown): id is string {
  return text(id) && UNLISTED.test(id)
}

export function seriesOfId(id: unknown): unknown {
  return isUnlistedId(id) ? UNLISTED.exec(id)![1] : id
}

/** The date with such an id, if the main peer still leaves it out. */
export function unlistedDate(series: JsonObject, id: string): JsonObject[] {
  const date = UNLISTED.exec(id)![2]!
  return unlistedDates(series, date, date).filter((each) => each.id === id)
}

/**
 * The dates of an event that the main peer leaves out: those between two times that end when the clock skips that, and,
 * whenever they are, the first one of a series that does not fit its rule, and the last one (`listedRule`). Phones and
 * other programs write such events, which are right: nobody has to change them for that. `told` is the event with the zone that
 * it has there: one that the main peer does not know skips nothing.
 */
export function unlistedDates(event: JsonObject, from: string, to: string, told = event): JsonObject[] {
  try {
    const ofSkipped = datesEndingNever({ ...event, timeZone: told.timeZone }, from, to)
    const dates = new Set([...firstDate(event), ...lastDate(event), ...ofSkipped])
    if (!repeats(event)) return dates.size > 0 ? [event] : []
    const { recurrenceRule: _, recurrenceRules: __, recurrenceOverrides: ___, ...single } = event
    return [...dates].map((date) => ({
      ...dateOfSeries(single, date, overrideAt(event, date), true),
      ...{ id: `${event.id}.${date}`, baseEventId: event.id, recurrenceId: date, recurrenceIdTimeZone: event.timeZone },
    }))
  } catch {
    // Nobody can follow such a rule.
    return []
  }
}

function firstDate({ '@type': type, start, recurrenceRule: rule, recurrenceOverrides }: JsonObject): string[] {
  if (type !== 'Event' || !object(rule)) return []
  const date = String(start)
  const fits = ruleStarts(rule, date, { from: date, to: date, limit: 1, excluding: true }).length > 0
  return fits || overrideAt({ recurrenceOverrides }, date) ? [] : [date]
}

function lastDate(series: JsonObject): string[] {
  const { recurrenceRule: rule, start, timeZone } = series
  if (listedRule(series) === rule || !object(rule) || rule.count) return []
  const told = inZone(rule.until, String(timeZone), 'UTC')
  const [date] = ruleStarts(rule, String(start), { from: told, limit: 2 }).filter((each) => each > told)
  return date === undefined || overrideAt(series, date) ? [] : [date]
}

/** A party until two o'clock, when that is three o'clock already. */
function datesEndingNever(event: JsonObject, from: string, to: string): string[] {
  const { '@type': type, start, timeZone, duration, showWithoutTime, recurrenceRule: rule } = event
  if (type !== 'Event' || !timeZone || !duration || showWithoutTime === true) return []
  const latest = localTime(to).add(String(duration))
  if (Temporal.PlainDateTime.compare(latest, localTime(to).add(LONGEST)) > 0) return []
  const skipped = skippedTimes(String(timeZone), from, stamp(latest))
  if (skipped.length === 0) return []

  const endsNever = (date: JsonObject) => {
    const end = stamp(localTime(date.start).add(String(date.duration)))
    return skipped.some((gap) => end >= gap.from && end < gap.to)
  }
  const startsOf = (gap: { from: string; to: string }) => {
    const [first, last] = [gap.from, gap.to].map((time) => stamp(localTime(time).subtract(String(duration))))
    return object(rule) ? ruleStarts(rule, String(start), { from: first, to: last, limit: 100 }) : [String(start)]
  }
  const times = { start, duration }
  const changed = Object.entries(overridesOf(event)).filter(([, patch]) => patch.excluded !== true)
  return [
    ...skipped.flatMap(startsOf).filter((date) => !overrideAt(event, date) && endsNever({ ...times, start: date })),
    ...changed.filter(([date, patch]) => endsNever({ ...times, start: date, ...patch })).map(([date]) => date),
  ]
}
