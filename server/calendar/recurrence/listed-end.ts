import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { isLocalTime, isZone, stamp } from '../local-time.ts'

const OF_DAYS = ['daily', 'weekly', 'monthly', 'yearly']

/**
 * The rule of a series, ending where the main peer lists all its dates and no more. That compares the end in UTC with
 * dates on their own clock: most programs end a series with its last start, and in Berlin that date would be missing.
 */
export function listedRule({ recurrenceRule: rule, start, timeZone, showWithoutTime }: JsonObject): unknown {
  if (!object(rule) || !isLocalTime(rule.until) || !isLocalTime(start)) return rule
  const isOfDays = OF_DAYS.includes(String(rule.frequency)) && !rule.byHour && !rule.byMinute && !rule.bySecond
  if (!isOfDays || showWithoutTime === true || !isZone(timeZone) || rule.until < start) return rule
  const end = Temporal.PlainDateTime.from(rule.until)
  const time = Temporal.PlainTime.from(start)
  const last = lastStart(end, time)
  if (last.equals(lastStart(end.toZonedDateTime(timeZone).withTimeZone('UTC').toPlainDateTime(), time))) return rule
  const compared = last.toZonedDateTime('UTC').withTimeZone(timeZone).toPlainDateTime()
  return { ...rule, until: stamp(Temporal.PlainDateTime.compare(compared, last) > 0 ? compared : last) }
}

/** The last time before an end, or at it, at which something of each day can start. */
function lastStart(end: Temporal.PlainDateTime, time: Temporal.PlainTime): Temporal.PlainDateTime {
  const sameDay = end.withPlainTime(time)
  return Temporal.PlainDateTime.compare(sameDay, end) > 0 ? sameDay.subtract({ days: 1 }) : sameDay
}
