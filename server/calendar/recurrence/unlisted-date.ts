import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object, text } from '../../../shared/lib/json.ts'
import { inZone } from '../local-time.ts'
import { listedRule } from './listed-end.ts'

/** Ends the id of a date to which the mail server gives none. */
const UNLISTED = '.last'

export function isUnlistedId(id: unknown): id is string {
  return text(id) && id.endsWith(UNLISTED)
}

export function seriesOfId(id: unknown): unknown {
  return isUnlistedId(id) ? id.slice(0, -UNLISTED.length) : id
}

/**
 * The last date of a series, if the main peer leaves it out (`listedRule`). Phones and other programs write such series,
 * which are right: nobody has to change them for that.
 */
export function unlistedDates(series: JsonObject): JsonObject[] {
  const { recurrenceRule: rule, recurrenceOverrides, start, timeZone, ...single } = series
  if (listedRule(series) === rule || !object(rule) || rule.count) return []
  try {
    const told = inZone(rule.until, String(timeZone), 'UTC')
    const [date] = ruleStarts(rule, String(start), { from: told, limit: 2 }).filter((each) => each > told)
    if (date === undefined || overrideAt({ recurrenceOverrides }, date)) return []
    const place = { id: `${series.id}${UNLISTED}`, baseEventId: series.id }
    return [{ ...single, ...place, start: date, timeZone, recurrenceId: date, recurrenceIdTimeZone: timeZone }]
  } catch {
    // Nobody can follow such a rule.
    return []
  }
}
