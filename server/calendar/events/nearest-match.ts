import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/lib/json.ts'
import { foundObjects } from '../../jmap/answers.ts'
import { fromAnswer } from '../../jmap/joint-reads.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { isLocalTime, localTime, stamp } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { mayBeFrequent } from '../recurrence/frequent-dates.ts'

const PROPERTIES = ['id', 'start', 'due', 'calendarIds', 'recurrenceRule']
/** In years, for what has been often. */
const LOOKS_BACK = 2

/** The day nearest to some others on which something is that a search finds, in a calendar that is shown. */
export async function nearestMatch(
  calendars: CalendarsJmap,
  filter: JsonObject,
  { after, before }: { after: string; before: string },
): Promise<string | undefined> {
  const query = calendars.call('CalendarEvent/query', { filter, limit: mostObjects(calendars.connection) })
  const get = calendars.call('CalendarEvent/get', { ids: fromAnswer(query, '/ids'), properties: PROPERTIES })
  const [read, { items }] = await Promise.all([get, calendars.calendars()])
  const shown = new Set(
    items.filter((each) => filter.inCalendar || (each.isSubscribed && each.isVisible)).map(({ id }) => id),
  )
  const distance = (time: string) =>
    Math.max(Date.parse(after) - Date.parse(time), Date.parse(time) - Date.parse(before))
  let nearest: string | undefined
  for (const event of foundObjects(read, 'Event details could not load.')) {
    if (!trueKeys(event.calendarIds).some((id) => shown.has(id))) continue
    // Others may have written a rule that takes its time.
    await othersTurn()
    for (const time of timesAround(event, after, before))
      if (nearest === undefined || distance(time) < distance(nearest)) nearest = time
  }
  return nearest?.slice(0, 10)
}

/** The last time before some days and the first one after them. */
function timesAround(event: JsonObject, after: string, before: string): string[] {
  const { start = event.due, recurrenceRule: rule } = event
  if (!isLocalTime(start)) return []
  if (!object(rule) || mayBeFrequent(event)) return [start]
  try {
    const from = stamp(localTime(after).subtract({ years: LOOKS_BACK }))
    const earlier = ruleStarts(rule, start, { from, to: after, limit: Number.POSITIVE_INFINITY })
    return [start, ...earlier.slice(-1), ...ruleStarts(rule, start, { from: before, limit: 1 })]
  } catch {
    return [start]
  }
}
