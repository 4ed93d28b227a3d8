import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { formatLocalTime, isLocalTime, isZone } from '../local-time.ts'
import { lastDay } from './last-day.ts'

const MIDNIGHT = 'T00:00:00'
const DAY_FREQUENCIES = ['daily', 'weekly', 'monthly', 'yearly']

/**
 * Returns the rule of a series with an end for which Stalwart lists exactly the right occurrences. It compares the end
 * in UTC with local starts. Most programs end a series with its last start, so that one would be missing in Berlin. The
 * days of an all-day series would become midnights if it ended at any other time.
 */
export function ruleForStalwart({ recurrenceRule: rule, start, timeZone, showWithoutTime }: JsonObject): unknown {
  if (!isObject(rule) || !isLocalTime(rule.until) || !isLocalTime(start)) return rule
  if (showWithoutTime === true) return rule.until.endsWith(MIDNIGHT) ? rule : { ...rule, until: lastDay(rule.until) }
  const hasDailyStart =
    DAY_FREQUENCIES.includes(String(rule.frequency)) && !rule.byHour && !rule.byMinute && !rule.bySecond
  if (!hasDailyStart || !isZone(timeZone) || rule.until < start) return rule
  const end = Temporal.PlainDateTime.from(rule.until)
  const time = Temporal.PlainTime.from(start)
  const last = lastStart(end, time)
  if (last.equals(lastStart(end.toZonedDateTime(timeZone).withTimeZone('UTC').toPlainDateTime(), time))) return rule
  const adjusted = last.toZonedDateTime('UTC').withTimeZone(timeZone).toPlainDateTime()
  return { ...rule, until: formatLocalTime(Temporal.PlainDateTime.compare(adjusted, last) > 0 ? adjusted : last) }
}

/** The last daily start that isn't after the end. */
function lastStart(end: Temporal.PlainDateTime, time: Temporal.PlainTime): Temporal.PlainDateTime {
  const sameDay = end.withPlainTime(time)
  return Temporal.PlainDateTime.compare(sameDay, end) > 0 ? sameDay.subtract({ days: 1 }) : sameDay
}
